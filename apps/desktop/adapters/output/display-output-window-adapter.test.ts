import { expect, test } from 'vitest'
import { createOutputCoordinator } from '#application/output/output-coordinator.ts'
import type { Display, Page, StudioWindow } from '#platform/shell.ts'
import type { NativeProgramPresenter } from '../program-view/native-program-presenter.ts'
import { createDisplayOutputWindowAdapter } from './display-output-window-adapter.ts'

const size = { width: 1920, height: 1080 }
const bounds = { x: 1920, y: 0, ...size }
const hall: Partial<Display> = { id: 2, label: 'Hall', size, bounds, scaleFactor: 1, primary: false }

/** An output on one display. Its pages load as they are told, one after the other. */
function openOutput(loads: (() => Promise<void>)[]) {
  const standing = new Set<object>()
  function createWindow(): StudioWindow {
    let end: (why: Error) => void = () => {}
    const gone = new Promise<never>((_, reject) => (end = reject))
    const load = () => Promise.race([loads.shift()?.(), gone])
    const window: Partial<StudioWindow> = {
      page: { load, send() {}, on: () => () => {} } as Partial<Page> as Page,
      on: () => () => {},
      bounds: () => bounds,
      isVisible: () => true,
      isDestroyed: () => !standing.has(window),
      destroy() {
        standing.delete(window)
        end(new Error('The window was closed'))
      },
    }
    standing.add(window)
    return window as StudioWindow
  }
  const adapter = createDisplayOutputWindowAdapter({
    displays: { all: () => [hall as Display] },
    channels: { on: () => () => {} },
    createWindow,
    attachNative: () => () => {},
    createPresenter: () =>
      ({ consume() {}, dispose: async () => {} }) as Partial<NativeProgramPresenter> as NativeProgramPresenter,
  })
  return { output: createOutputCoordinator({ adapter, strictTarget: true }), windows: () => standing.size }
}

test('a window whose page does not load leaves the display to the next one', async () => {
  const { output, windows } = openOutput([() => Promise.reject(new Error('The page ended'))])
  expect([await output.attach('2'), windows()]).toMatchObject([{ state: 'lost' }, 0])
  expect([await output.attach('2'), windows()]).toMatchObject([{ state: 'ready' }, 1])
  expect([await output.detach(), windows()]).toMatchObject([{ state: 'detached' }, 0])
})

test('whoever goes off air while the window still loads waits for nothing', async () => {
  const { output, windows } = openOutput([() => new Promise(() => {})])
  const attached = output.attach('2')
  await expect.poll(windows).toBe(1)
  expect([await output.detach(), windows()]).toMatchObject([{ state: 'detached' }, 0])
  await attached
  expect([await output.attach('2'), windows()]).toMatchObject([{ state: 'ready' }, 1])
})
