import { expect, test, vi } from 'vitest'
import type { Rectangle } from '../shell.ts'
import { createHostedWindow, type WindowHome } from './hosted-window.ts'
import type { WindowPlace } from './window-frame.ts'

const HERE = { x: 0, y: 0, width: 640, height: 360 }
const THERE = { x: 1920, y: 0, width: 1280, height: 720 }
const placeAt = (bounds: Rectangle): WindowPlace => ({
  ...{ bounds, contentBounds: bounds },
  ...{ focused: false, minimized: false, fullScreen: false },
})

/** A browser whose pages never answer, with the one window that it opens. */
function setUpHome(id: number) {
  const silence = new Promise<never>(() => {})
  const session = { on: () => () => {}, send: () => silence }
  const hosted = { session, browser: session, gone: silence }
  const frame = {
    id,
    place: vi.fn(async () => {}),
    read: vi.fn(async () => placeAt(HERE)),
    watch: vi.fn((_changed: () => void) => {}),
    onCloseWish: async () => {},
  }
  const home = { host: { openWindow: async () => hosted }, frameOf: async () => frame, storageFolder: '' }
  return { home: home as unknown as WindowHome, frame }
}

test('a window that moves into another browser stands where it was sent, whatever is still told of the former one', async () => {
  const [former, next] = [setUpHome(1), setUpHome(2)]
  let { home } = former
  const { window } = createHostedWindow({
    ...{ id: 7, options: { page: 'output' }, bounds: HERE },
    ...{ home: () => home, admit: vi.fn(), closed() {} },
  })
  window.page.on('render-process-gone', () => void window.page.reload())
  void window.page.load()
  await vi.waitFor(() => expect(former.frame.read).toHaveBeenCalledOnce())

  let tell = (_place: WindowPlace) => {}
  former.frame.read.mockReturnValue(new Promise((resolve) => (tell = resolve)))
  former.frame.watch.mock.calls[0]?.[0]()
  home = next.home
  window.setBounds(THERE)
  tell(placeAt(HERE))
  await vi.waitFor(() => expect(next.frame.place).toHaveBeenCalledWith(THERE))
  expect(window.nativeHandle()).toBe(2n)
})
