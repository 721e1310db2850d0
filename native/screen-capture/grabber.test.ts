import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { connectX, words } from '#platform/x11/x-connection.ts'
import { startScreen } from '../../tests/screen.ts'
import { loadOutputView } from '../output-view/index.ts'
import { pictureOf } from '../tests/pictures.ts'
import { loadScreenCapture } from './index.ts'

const Request = { CreateWindow: 1, ChangeAttributes: 2, MapWindow: 8, UnmapWindow: 10, ClearArea: 61 } as const
const BACKGROUND = 1 << 1
const OVERRIDE_REDIRECT = 1 << 9
const [BARE, DRAWN, LATER] = [0xff0000, 0x0000ff, 0x00ff00]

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
  const view = loadOutputView()
  const seen: number[] = []
  let generation = 0
  async function until(colour: number): Promise<void> {
    for (; seen.at(-1) !== colour; await sleep(5)) {
      const texture = view.acquireFrameProviderSharedTexture(grabber.handle, generation)
      if (!texture) continue
      generation = texture.generation
      const [red, green, blue] = pictureOf(texture.textureInfo).at(32, 18)
      texture.release()
      seen.push((red << 16) | (green << 8) | blue)
    }
  }
  await until(DRAWN)
  x.send(Request.UnmapWindow, 0, words(window))
  x.send(Request.ChangeAttributes, 0, words(window, BACKGROUND, BARE))
  x.send(Request.MapWindow, 0, words(window))
  await sleep(50)
  paint(DRAWN)
  await sleep(500)
  paint(LATER)
  await until(LATER)
  expect(seen).not.toContain(BARE)
  grabber.close()
  x.close()
})
