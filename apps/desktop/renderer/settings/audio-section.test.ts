// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { initialAudioGraph } from '#domain/audio/initial-audio-graph.ts'
import { createAudioSection } from './audio-section.ts'
import type { SettingsControl } from './settings-section.ts'

test('an output that can not be had says why, while the one in use is shown again', async () => {
  const { section } = createAudioSection({
    document,
    place: {
      isActive: () => true,
      isShown: () => true,
      isDisposed: () => false,
      run: async (act, fail) => {
        try {
          await act()
        } catch (error) {
          fail?.(error)
        }
      },
    },
    graph: {
      snapshot: initialAudioGraph,
      subscribe: () => () => {},
      listOutputDevices: async () => [{ id: 'usb', label: 'USB' }],
      selectOutputDevice: () => Promise.reject(new Error('Занято.')),
    } as never,
    materialSolo: undefined,
    outputEvents: { subscribe: () => () => {} },
  })
  document.body.replaceChildren(...section.page)
  const air = { status: 'ready', requestedDeviceId: 'default' }
  document.dispatchEvent(new CustomEvent('lyr-audio-output-state', { detail: { air } }))
  section.activate?.()
  const select = document.querySelector('select')!
  await vi.waitFor(() => expect(select.options).toHaveLength(2))
  select.value = 'usb'
  section.changes?.['data-primary-audio-device']?.(select as SettingsControl, true)
  await vi.waitFor(() => expect(select.value).toBe('default'))
  expect(document.querySelector('[data-primary-audio-status]')?.textContent).toBe('Не удалось выбрать выход: Занято.')
})
