import { execFile } from 'node:child_process'
import { open } from 'node:fs/promises'
import { promisify } from 'node:util'

const execute = promisify(execFile)

/** A test clip whose frames carry their own number as eight black and white stripes. */
export async function makeNumberedClip(path: string, frames: number, fps: string, ...output: string[]): Promise<void> {
  const stripes = "geq=lum='if(mod(floor(N/pow(2,floor(X/16))),2),235,16)':cb=128:cr=128"
  const input = ['-f', 'lavfi', '-i', `color=size=128x64:rate=${fps},format=yuv420p,${stripes}`]
  await execute('ffmpeg', ['-v', 'error', ...input, '-frames:v', String(frames), ...output, '-y', path])
}

/** Says in an MP4 film that its pictures lie on their side, as telephones do. No words for that suit all versions of the tools. */
export async function turnFilm(path: string, rotation: 90 | 270): Promise<void> {
  const film = await open(path, 'r+')
  const content = await film.readFile()
  const matrix = content.indexOf('tkhd') + 44
  const side = rotation === 90 ? -0x10000 : 0x10000
  for (const [place, value] of [0, side, 0, -side, 0].entries()) content.writeInt32BE(value, matrix + 4 * place)
  await film.write(content, 0, content.length, 0)
  await film.close()
}

/** The numbers of the frames in the order in which a player decodes them. */
export async function readFrameNumbers(path: string): Promise<number[]> {
  const args = [
    '-v',
    'error',
    '-i',
    path,
    '-vf',
    'scale=8:1:flags=area,format=gray',
    '-fps_mode',
    'passthrough',
    '-f',
    'rawvideo',
    '-',
  ]
  const { stdout } = await execute('ffmpeg', args, { encoding: 'buffer' })
  return Array.from({ length: stdout.length / 8 }, (_, frame) =>
    stdout.subarray(frame * 8, frame * 8 + 8).reduce((number, stripe, bit) => number + (stripe > 128 ? 2 ** bit : 0), 0),
  )
}
