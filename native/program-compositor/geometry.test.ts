/*
 * Checks the compositor's geometry against Chromium's own CSS rendering. Before the tests, all
 * cases are drawn as strips stacked on one page, and a single screenshot of it becomes the
 * reference. Each test then stages the same source and settings in the shared core and compares
 * its output with its strip, pixel by pixel.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { fittedVisualCropInsets, visualCropInsetPath } from '#domain/presentation/visual-crop.ts'
import { loadOutputView } from '../output-view/index.ts'
import { pictureOf, pngOf, type Colour, type Picture } from '../tests/pictures.ts'
import { loadProgramCompositor } from './index.ts'

const WIDTH = 320
const HEIGHT = 180
/**
 * At 4:3 against a 16:9 canvas the fits give different results: contain draws 240x180, cover
 * 320x240 with the overflow cut, stretch 320x180.
 */
const SOURCE = { width: 256, height: 192 }

interface Settings {
  readonly fit: 'contain' | 'cover' | 'stretch'
  readonly [name: string]: string | number
}

const CASES: readonly Settings[] = [
  { fit: 'contain' },
  { fit: 'cover' },
  { fit: 'stretch' },
  { fit: 'contain', background: '#308050' },
  { fit: 'contain', cropLeft: 10, cropTop: 25 },
  { fit: 'cover', cropLeft: 30, cropBottom: 20 },
  { fit: 'stretch', cropRight: 40, cropTop: 10 },
  { fit: 'contain', cropLeft: 60, cropRight: 40 },
  { fit: 'contain', scale: 50 },
  { fit: 'cover', scale: 180 },
  { fit: 'contain', scale: 50, stretchX: 200 },
  { fit: 'contain', stretchY: 40 },
  { fit: 'contain', offsetX: 20, offsetY: -15 },
  { fit: 'contain', rotate: 30 },
  { fit: 'cover', rotate: -90 },
  { fit: 'cover', scale: 60, rotate: 200, offsetX: -10, offsetY: 5, stretchX: 130, cropTop: 15, background: '#602020' },
]

/** Cells of different colours, so that any shift, turn or mirroring shows. */
const source = pngOf(SOURCE.width, SOURCE.height, (x, y): Colour => {
  // Cells are 32 pixels wide, giving 8 columns and 6 rows. Pixel (100, 40) lies in column 3, row 1
  // and becomes [108, 50, 40].
  const [column, row] = [Math.floor(x / 32), Math.floor(y / 32)]
  return [column * 36, row * 50, (column + row) % 2 ? 230 : 40, 255]
})

const view = loadOutputView()
const core = loadProgramCompositor().createInstance()
const still = view.createStaticImageFrameProvider(source, SOURCE.width, SOURCE.height)
let drawnByPage: Picture

function elementStyle(settings: Settings): string {
  const value = (name: string, otherwise: number) => Number(settings[name] ?? otherwise)
  const insets = fittedVisualCropInsets(settings, {
    fit: settings.fit,
    sourceWidth: SOURCE.width,
    sourceHeight: SOURCE.height,
    width: WIDTH,
    height: HEIGHT,
  })
  // Both factors are percentages, hence the division by 10,000: scale 50 with stretchX 200 gives 1
  // across, while the height stays at 0.5.
  const stretched = (name: string) => (value('scale', 100) * value(name, 100)) / 10_000
  // CSS applies the transform list from right to left: scale, then rotate, then translate. The
  // offset therefore follows the canvas axes even when the picture is turned; offsetX 20 moves it
  // 64 pixels.
  return `object-fit: ${settings.fit === 'stretch' ? 'fill' : settings.fit}; clip-path: ${visualCropInsetPath(insets)};
    transform: translate(${value('offsetX', 0)}%, ${value('offsetY', 0)}%) rotate(${value('rotate', 0)}deg)
      scale(${stretched('stretchX')}, ${stretched('stretchY')})`
}

beforeAll(() => {
  const folder = mkdtempSync(join(tmpdir(), 'geometry-'))
  const frames = CASES.map(
    (settings) =>
      `<div style="background: ${settings['background'] ?? '#000000'}"><img src="source.png" style="${elementStyle(settings)}"></div>`,
  )
  writeFileSync(join(folder, 'source.png'), source)
  writeFileSync(
    join(folder, 'page.html'),
    `<style>body { margin: 0 } div { width: ${WIDTH}px; height: ${HEIGHT}px; overflow: hidden }
     img { display: block; width: 100%; height: 100% }</style>${frames.join('')}`,
  )
  // Chromium refuses to start as root with its sandbox on. Windows has no getuid, hence the
  // optional call.
  const asRoot = process.getuid?.() === 0 ? ['--no-sandbox'] : []
  // The screenshot covers just the window, so it must be tall enough for every strip: 16 cases
  // make 2880 pixels.
  const size = `--window-size=${WIDTH},${HEIGHT * CASES.length}`
  const quiet = ['--headless=new', '--hide-scrollbars', '--disable-gpu', '--no-first-run', `--user-data-dir=${folder}/profile`]
  execFileSync('chromium', [...quiet, ...asRoot, size, `--screenshot=${folder}/page.png`, `${folder}/page.html`], {
    stdio: 'ignore',
  })
  const page = view.createStaticImageFrameProvider(readFileSync(join(folder, 'page.png')), WIDTH, HEIGHT * CASES.length)
  const texture = view.acquireFrameProviderSharedTexture(page)!
  // The pixels are read while the texture is still held, before its release.
  drawnByPage = pictureOf(texture.textureInfo)
  texture.release()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
})

afterAll(() => core.stopAsync())

test.each(CASES.map((settings, index) => ({ settings, index })))('lies where the page draws it: $settings', async (given) => {
  const { settings, index } = given
  // Tokens start at 1 and differ per case, because all cases share one core.
  const token = index + 1
  expect(core.start(still, null, WIDTH, HEIGHT, 60, { transform: settings, frameToken: token, transactionId: token }).ok).toBe(
    true,
  )
  while (!core.getFrame().ok) await sleep(2)
  // Nothing is committed here, so the picture comes from the staged output.
  const texture = view.acquireFrameProviderSharedTexture(core.getHandle())!
  const picture = pictureOf(texture.textureInfo)
  texture.release()

  // The limit below allows 230 of the 57,600 pixels to differ.
  let different = 0
  for (let y = 0; y < HEIGHT; y++)
    for (let x = 0; x < WIDTH; x++) {
      // The strip of case index 2 begins at page row 360.
      const [drawn, mixed] = [drawnByPage.at(x, y + index * HEIGHT), picture.at(x, y)]
      if (drawn.some((value, channel) => Math.abs(value - mixed[channel]!) > 24)) different++
    }
  // Edges between the cells are smoothed a little otherwise; a shift by one pixel would make some thousand differ.
  expect(different).toBeLessThan(WIDTH * HEIGHT * 0.004)
})
