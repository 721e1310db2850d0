import { execFileSync } from 'node:child_process'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { createImageSource } from '#adapters/image/image-source.ts'
import { createImageThumbnailer, MAX_PROCESS_BYTES } from '#adapters/image/image-thumbnailer.ts'
import { createThumbnailProcesses } from '#adapters/image/thumbnail-processes.ts'

const RUNS = 9

/** How long the operator waits for a photo of a camera, and for one of a telephone that has to be converted. */
export const rows = async () => {
  const folder = await mkdtemp(join(tmpdir(), 'image-bench-'))
  const script = fileURLToPath(new URL('../main/thumbnail-worker.js', import.meta.url))
  const processes = createThumbnailProcesses({ script, maxBytes: MAX_PROCESS_BYTES })
  const source = createImageSource({ thumbnailer: createImageThumbnailer({ processes }) })
  const vips = (...args: string[]) => execFileSync('vips', args, { cwd: folder })

  async function importTime(name: string): Promise<number> {
    const times: number[] = []
    for (let run = 0; run < RUNS; run++) {
      const start = performance.now()
      const image = await source.prepare(join(folder, name))
      times.push(performance.now() - start)
      await image.dispose()
    }
    return times.sort((one, other) => one - other)[Math.floor(RUNS / 2)] ?? NaN
  }

  try {
    // Soft shapes under grain, as a lens and a sensor make them.
    vips('perlin', 'shapes.v', '4000', '3000', '--uchar')
    vips('gaussnoise', 'grain.v', '4000', '3000', '--sigma', '4', '--mean', '0')
    vips('add', 'shapes.v', 'grain.v', 'sum.v')
    vips('cast', 'sum.v', 'grey.v', 'uchar')
    vips('bandjoin', 'grey.v grey.v grey.v', 'photo.jpg[Q=92]')
    vips('copy', 'photo.jpg', 'photo.heic[Q=60]')
    return [
      { name: 'import of a 12-megapixel photo (JPEG)', value: await importTime('photo.jpg'), unit: 'ms', goal: '< 500' },
      {
        name: 'import of a 12-megapixel photo (HEIC, converted)',
        value: await importTime('photo.heic'),
        unit: 'ms',
        goal: '< 3000',
      },
    ]
  } finally {
    await source.dispose()
    await rm(folder, { recursive: true, force: true })
  }
}
