import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { connectX, words } from '#platform/x11/x-connection.ts'
import { startScreen } from '../../tests/screen.ts'
import { loadScreenCapture } from './index.ts'
import { watchColours } from './seen-colours.ts'

const Request = { CreateWindow: 1, ChangeAttributes: 2, MapWindow: 8, UnmapWindow: 10, ClearArea: 61 } as const
const BACKGROUND = 1 << 1
const OVERRIDE_REDIRECT = 1 << 9
const [BARE, DRAWN, LATER] = [0xff0000, 0x0000ff, 0x00ff00]
const [RED, BLUE, LIME] = ['255,0,0,255', '0,0,255,255', '0,255,0,255']

test('a window that appears again is not shown before its program has drawn in it', async () => {
  const screen = await startScreen()
  onTestFinished(screen.dispose)
  const x = await connectX(screen.display)
  const window = x.firstResource
  const place = words(0, 64 | (36 << 16))
  x.send(
    Request.CreateWindow,
    0,
    Buffer.concat([words(window, x.root), place, words(1 << 16, 0, BACKGROUND | OVERRIDE_REDIRECT, DRAWN, 1)]),
  )
  function paint(colour: number): void {
    x.send(Request.ChangeAttributes, 0, words(window, BACKGROUND, colour))
    x.send(Request.ClearArea, 0, words(window, 0, 0))
  }
  x.send(Request.MapWindow, 0, words(window))

  const grabber = loadScreenCapture().openGrabber(screen.display, { window }, 60)
  onTestFinished(grabber.close)
  const { seen, until } = watchColours(grabber.handle, [32, 18])
  await until(BLUE)
  x.send(Request.UnmapWindow, 0, words(window))
  x.send(Request.ChangeAttributes, 0, words(window, BACKGROUND, BARE))
  x.send(Request.MapWindow, 0, words(window))
  await sleep(50)
  paint(DRAWN)
  await sleep(500)
  paint(LATER)
  await until(LIME)
  expect(seen).not.toContain(RED)
  x.close()
})
