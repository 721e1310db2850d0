import { mkdirSync, writeFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'
import { loadOutputView } from '../output-view/index.ts'
import { pictureOf, pngOf, type Colour, type Picture } from '../tests/pictures.ts'
import { loadProgramCompositor } from './index.ts'

const WIDTH = 320
const HEIGHT = 180
const DURATION_MS = 400
const OLD: Colour = [32, 64, 160, 255]
const NEW: Colour = [240, 176, 16, 255]
const BANNER: Colour = [255, 255, 255, 255]
const pictures = fileURLToPath(new URL('../../build/test-pictures/', import.meta.url))

const view = loadOutputView()
const core = loadProgramCompositor().createInstance()
let token = 0
let old: FrameProviderHandle
let fresh: FrameProviderHandle
let banner: FrameProviderHandle

/** How much of the new picture shows at a place of the frame, all from 0 to 1. */
const SHARE_OF_NEW: Readonly<Record<string, (x: number, y: number, progress: number) => number>> = {
  dissolve: (_x, _y, progress) => progress,
  'wipe-left': (x, _y, progress) => Number(x < progress),
  'wipe-right': (x, _y, progress) => Number(x > 1 - progress),
  'wipe-up': (_x, y, progress) => Number(y > 1 - progress),
  'wipe-down': (_x, y, progress) => Number(y < progress),
  blinds: (x, _y, progress) => Number((x * 10) % 1 < progress),
  iris: (x, y, progress) => Number(Math.hypot(x - 0.5, y - 0.5) < 0.72 * progress),
  zoom: (x, y, progress) => Number(Math.max(Math.abs(x - 0.5), Math.abs(y - 0.5)) < (0.18 + 0.82 * progress) / 2),
}

function expectedAt(kind: string, x: number, y: number, progress: number): Colour | undefined {
  if (y > 0.9) return BANNER
  if (kind === 'cut') return NEW
  if (kind === 'fade-black') {
    const source = progress < 0.5 ? OLD : NEW
    const light = Math.abs(1 - 2 * progress)
    return [source[0] * light, source[1] * light, source[2] * light, 255]
  }
  const share = (dx: number, dy: number) => SHARE_OF_NEW[kind]!(x + dx, y + dy, progress)
  const here = share(0, 0)
  // A pixel on an edge shows a little of both.
  const near = [share(-0.01, 0), share(0.01, 0), share(0, -0.01), share(0, 0.01)]
  if (near.some((other) => other !== here)) return undefined
  const mixed = (channel: 0 | 1 | 2) => OLD[channel] + (NEW[channel] - OLD[channel]) * here
  return [mixed(0), mixed(1), mixed(2), 255]
}

function check(kind: string, progress: number, picture: Picture) {
  let checked = 0
  for (let row = 0; row < 18; row++)
    for (let column = 0; column < 32; column++) {
      const x = column * 10 + 5
      const y = row * 10 + 5
      const expected = expectedAt(kind, (x + 0.5) / WIDTH, (y + 0.5) / HEIGHT, progress)
      if (!expected) continue
      const distance = Math.max(...picture.at(x, y).map((value, channel) => Math.abs(value - (expected[channel] ?? 0))))
      expect(distance, `${kind} at ${progress}: ${picture.at(x, y)} at ${x},${y}, not ${expected}`).toBeLessThan(2.5)
      checked++
    }
  expect(checked).toBeGreaterThan(250)
}

/** Stages what the driver would stage and waits for its first frame. */
async function stage(picture: FrameProviderHandle, transitionId: string) {
  token++
  const options = {
    transform: { fit: 'stretch' },
    frameToken: token,
    transactionId: token,
    transitionId,
    durationMs: DURATION_MS,
  }
  expect(core.start(picture, banner, WIDTH, HEIGHT, 60, options)).toEqual({ ok: true })
  for (;;) {
    const texture = view.acquireFrameProviderSharedTexture(core.getHandle())
    texture?.release()
    if (texture && core.frameToken(texture.generation) === token) return core.reserve(token, texture.generation)
    await sleep(2)
  }
}

beforeAll(() => {
  mkdirSync(pictures, { recursive: true })
  const still = (colourAt: (x: number, y: number) => Colour) =>
    view.createStaticImageFrameProvider(pngOf(WIDTH, HEIGHT, colourAt), WIDTH, HEIGHT)
  old = still(() => OLD)
  fresh = still(() => NEW)
  banner = still((_x, y) => (y >= HEIGHT * 0.9 ? BANNER : [0, 0, 0, 0]))
})

afterAll(() => core.stopAsync())

test.each(['cut', 'fade-black', ...Object.keys(SHARE_OF_NEW)])('%s leads from the old picture to the new one', async (kind) => {
  const before = await stage(old, 'cut')
  core.accept(token, before)
  core.releaseReservation(before)

  const pixels = await stage(fresh, kind)
  let last = kind === 'cut' ? core.accept(token, pixels)! - 1 : 0
  expect(core.acceptTransition(token, pixels)).toBe(kind !== 'cut')
  core.releaseReservation(pixels)

  let began: number | undefined
  const due = [0, 0.5, 1]
  while (due.length > 0) {
    const texture = view.acquireFrameProviderSharedTexture(core.getCommittedHandle(), last)
    if (!texture) {
      await sleep(2)
      continue
    }
    expect(texture.generation).toBeGreaterThan(last)
    last = texture.generation
    if (core.frameToken(last) === token) {
      const time = texture.textureInfo.timestamp!
      began ??= time
      const progress = Math.min(1, (time - began) / 1000 / DURATION_MS)
      if (progress >= due[0]!) {
        const picture = pictureOf(texture.textureInfo)
        check(kind, progress, picture)
        writeFileSync(
          `${pictures}${kind}-${due.shift()! * 100}.png`,
          pngOf(WIDTH, HEIGHT, (x, y) => picture.at(x, y)),
        )
      }
    }
    texture.release()
  }
  await expect.poll(() => core.diagnostics().transitionActive).toBe(false)
})
