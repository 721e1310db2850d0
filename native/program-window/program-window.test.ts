import { spawn } from 'node:child_process'
import { expect, test } from 'vitest'
import { connectX, findExtension, words } from '#platform/x11/x-connection.ts'
import { openColourWindow } from '../../tests/colour-window.ts'
import { takeControl } from '../../tests/screen.ts'
import { loadFrameRelay } from '../frame-relay/index.ts'
import { loadOutputView } from '../output-view/index.ts'
import { loadProgramWindow } from './index.ts'

const view = loadOutputView()
const { openScreenWindow } = loadProgramWindow()

const SIZE = { width: 640, height: 360 }
const whole = (bytes: readonly number[], { width, height } = SIZE) =>
  view.createStill({ pixels: Buffer.from(Array.from({ length: width * height }, () => bytes).flat()), width, height })

const startServer = (...options: readonly string[]) =>
  takeControl(
    spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1280x720x24', '-nolisten', 'tcp', ...options], {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
    }),
  )

test.each([
  ['without a monitor', []],
  ['with a rhythm of its own', ['-fakescreenfps', '50']],
])('shows what a provider shows on a screen %s, as it is and scaled', async (_what, rhythm) => {
  const screen = await startServer(...rhythm)
  const window = openScreenWindow(screen.display)
  const at = (x: number, y: number) => screen.colors([[x, y]]).then(([colour]) => colour)
  const show = (handle: string | null) => window.show(handle, { transform: { fit: 'stretch' }, framesPerSecond: 60 })
  try {
    const [red, green, blue] = await Promise.all([
      whole([255, 0, 0, 255]),
      whole([0, 255, 0, 255]),
      whole([0, 0, 255, 255], { width: 320, height: 180 }),
    ])
    window.place({ x: 600, y: 300, ...SIZE })
    for (const [still, colour] of [
      [red, 'ff0000'],
      [blue, '0000ff'],
      [green, '00ff00'],
    ] as const) {
      show(still.handle)
      await expect.poll(() => at(601, 301)).toBe(colour)
      await expect.poll(() => at(1239, 659)).toBe(colour)
    }
    window.place({ x: 0, y: 0, width: 1280, height: 720 })
    await expect.poll(() => at(1279, 719)).toBe('00ff00')
    const { shown, shownAt } = window.figures()
    expect(shown).toBeGreaterThanOrEqual(4)
    expect(Number(process.hrtime.bigint() / 1000n) - shownAt).toBeLessThan(60_000_000)
    // Nothing moves, so nothing is drawn once the move of the window has been answered.
    const drawnNow = async () => {
      const before = window.figures().shown
      await new Promise((resolve) => setTimeout(resolve, 200))
      return window.figures().shown - before
    }
    await expect.poll(drawnNow).toBe(0)
    show(null)
    await expect.poll(() => at(600, 300)).toBe('000000')
    for (const still of [red, green, blue]) still.release()
  } finally {
    window.close()
    await screen.dispose()
  }
})

test('shows every picture, however closely they come after a hiccup', async () => {
  const screen = await startServer()
  const window = openScreenWindow(screen.display)
  const relay = loadFrameRelay().create()
  const shown = () => window.figures().shown
  try {
    window.place({ x: 0, y: 0, ...SIZE })
    window.show(relay.handle, { transform: { fit: 'stretch' }, framesPerSecond: 120 })
    for (let pair = 0; pair <= 10; pair++) {
      const stills = [await whole([255, 0, 0, 255]), await whole([0, 255, 0, 255])]
      const before = shown()
      for (const { handle } of stills) {
        const picture = view.acquireFrameProviderSharedTexture(handle)!
        await relay.copy(picture)
        picture.release()
      }
      // The first pair comes while the window still opens.
      if (pair > 0) await expect.poll(shown).toBe(before + stills.length)
      else await expect.poll(() => screen.colors([[9, 9]])).toEqual(['00ff00'])
      for (const still of stills) still.release()
    }
  } finally {
    relay.dispose()
    window.close()
    await screen.dispose()
  }
})

test('leaves what stands there until it has a picture of its own', async () => {
  const screen = await startServer()
  const [former, next] = [openScreenWindow(screen.display), openScreenWindow(screen.display)]
  const relay = loadFrameRelay().create()
  const [red, green] = await Promise.all([whole([255, 0, 0, 255]), whole([0, 255, 0, 255])])
  const colour = () => screen.colors([[9, 9]]).then(([seen]) => seen)
  const look = { transform: { fit: 'stretch' }, framesPerSecond: 60 }
  try {
    former.show(red.handle, look)
    former.place({ x: 0, y: 0, ...SIZE })
    await expect.poll(colour).toBe('ff0000')
    next.show(relay.handle, look)
    next.place({ x: 0, y: 0, ...SIZE })
    for (let look = 0; look < 10; look++) expect(await colour()).toBe('ff0000')
    const picture = view.acquireFrameProviderSharedTexture(green.handle)!
    await relay.copy(picture)
    picture.release()
    await expect.poll(colour).toBe('00ff00')
  } finally {
    relay.dispose()
    for (const window of [former, next]) window.close()
    for (const still of [red, green]) still.release()
    await screen.dispose()
  }
})

test('stays above what opens over it, also where a compositor draws the screen', async () => {
  const screen = await startServer()
  const x = await connectX(screen.display)
  const { opcode = 0 } = (await findExtension(x, 'Composite')) ?? {}
  const REDIRECT_SUBWINDOWS = 2
  x.send(opcode, REDIRECT_SUBWINDOWS, words(x.root, 0))
  const menu = await openColourWindow(screen.display, { title: 'Menu', colour: 0xff0000, place: [0, 0, 640, 360] })
  const window = openScreenWindow(screen.display)
  const green = await whole([0, 255, 0, 255])
  const colour = () => screen.colors([[300, 200]]).then(([seen]) => seen)
  try {
    window.show(green.handle, { transform: { fit: 'stretch' }, framesPerSecond: 60 })
    window.place({ x: 0, y: 0, ...SIZE })
    await expect.poll(colour).toBe('00ff00')
    const id = String(menu.id)
    // As menus and switchers open: past the window manager.
    await screen.tool('windowunmap', '--sync', id, 'set_window', '--overrideredirect', '1', id)
    await screen.tool('windowraise', id, 'windowmap', '--sync', id)
    await expect.poll(colour).toBe('00ff00')
  } finally {
    menu.close()
    window.close()
    green.release()
    x.close()
    await screen.dispose()
  }
})
