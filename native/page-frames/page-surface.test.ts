import { execFileSync } from 'node:child_process'
import { closeSync, ftruncateSync, mkdtempSync, openSync, rmSync, writeSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { loadOutputView } from '../output-view/index.ts'
import { pngOf } from '../tests/pictures.ts'
import { loadPageFrames } from './index.ts'

const SLOT_BYTES = 64 * 36 * 4

/** Makes the file as a page does, which never takes a picture out of it. */
function makeFile(path: string): void {
  const file = openSync(path, 'w')
  ftruncateSync(file, 4096 + 3 * SLOT_BYTES)
  writeSync(file, new Uint32Array([0, 0, 0, SLOT_BYTES]), 0, 16, 0)
  closeSync(file)
}

/** Lets this process write no file further than that, as if the disk were full. */
const limitFiles = (bytes: number | 'unlimited') => execFileSync('prlimit', ['--pid', `${process.pid}`, `--fsize=${bytes}:`])

test('a still that found no room is shown as soon as there is some', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'page-surface-'))
  const path = join(folder, 'file')
  makeFile(path)
  const png = pngOf(64, 36, (x, y) => [x, y, 0, 255])
  const still = loadOutputView().createStaticImageFrameProvider(png, 64, 36)
  const ignore = () => {}
  process.on('SIGXFSZ', ignore)
  limitFiles(4096)
  const surface = loadPageFrames().openSurface(path)
  try {
    surface.show(still, { width: 64, height: 36, framesPerSecond: 60 })
    await sleep(150)
    expect(surface.painted()).toBe(0)
    limitFiles('unlimited')
    await expect.poll(() => surface.painted()).toBe(1)
  } finally {
    limitFiles('unlimited')
    surface.close()
    process.off('SIGXFSZ', ignore)
    rmSync(folder, { recursive: true })
  }
})
