// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import type { ClickerDevice, ClickerInputEvent } from '#contracts/clicker/clicker-device.ts'
import { createClickerDeviceOwner } from '#application/clicker/clicker-device-owner.ts'
import { createClickerRequests } from '#application/clicker/clicker-requests.ts'
import { createClickerController } from './clicker-controller.ts'

const DEVICE: ClickerDevice = { id: 'a', name: 'Presenter', vendorId: 1133, productId: 50_496, transport: 'USB', builtIn: false }

test('a clicker whose new buttons were refused steps with its old ones once the dialog is closed', async () => {
  document.body.innerHTML = '<button id="clickerBtn"></button>'
  let hear: (event: ClickerInputEvent) => void = () => {}
  let tell: (event: unknown) => void = () => {}
  const steps: string[] = []
  const owner = createClickerDeviceOwner({
    input: {
      devices: () => [DEVICE],
      permission: async () => 'granted',
      start(_device, listener) {
        hear = listener
        return { active: true, connectedCount: 1 }
      },
      stop() {},
    },
    onAction: (action) => steps.push(action),
    onEvent: (event) => tell(event),
  })
  const { configure } = createClickerRequests({ owner, stepStudio: () => true })
  const controller = createClickerController({
    document,
    storage: localStorage,
    clicker: {
      configure: async <Answer>(request: unknown) => (await configure(request)) as Answer,
      setContext: async () => undefined,
      subscribe(listener) {
        tell = listener
        return () => {}
      },
    },
    sceneEvents: { subscribe: () => () => {} },
  })
  const click = (selector: string) => document.querySelector<HTMLElement>(selector)?.click()
  const press = (usage: number) => {
    for (const value of [1, 0]) hear({ type: 'input', deviceId: 'a', usagePage: 7, usage, value })
  }
  await vi.waitFor(() => expect(owner.snapshot().held).toBe(true))
  click('#clickerBtn')
  await vi.waitFor(() => expect(owner.snapshot().learning).toBe(true))
  click('[aria-label="Назначить: Вперёд"]')
  press(75)
  click('[aria-label="Закрыть"]')
  await vi.waitFor(() => expect(owner.snapshot().learning).toBe(false))
  press(78)
  press(75)
  expect(steps).toEqual(['next', 'previous'])
  await controller.dispose()
})
