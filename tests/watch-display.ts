import { spawn } from 'node:child_process'
import type { Rectangle } from '#platform/shell.ts'

/** The colours at some places of a display, from left to right: red, green and blue of each. */
export type Look = readonly (readonly number[])[]

const PLACES = 16

/** Looks at the middle line of a display, about twice as often as it changes, until `end`, which answers all looks. */
export function watchDisplay(display: string, { x, y, width, height }: Rectangle) {
  const screen = `-f x11grab -framerate 120 -draw_mouse 0 -video_size ${width}x2 -i ${display}+${x},${y + height / 2}`
  const places = `-fps_mode passthrough -enc_time_base 1:1000000 -vf scale=${PLACES}:1:flags=neighbor -pix_fmt rgb24`
  const camera = spawn('ffmpeg', `-loglevel error ${screen} ${places} -f rawvideo -`.split(' '), {
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  const parts: Buffer[] = []
  camera.stdout.on('data', (part: Buffer) => parts.push(part))
  return {
    begun: new Promise((resolve) => camera.stdout.once('data', resolve)),
    async end(): Promise<readonly Look[]> {
      const ended = new Promise((resolve) => camera.once('close', resolve))
      camera.stdin.write('q')
      await ended
      const pixels = Buffer.concat(parts)
      const colourAt = (place: number) => [...pixels.subarray(place * 3, place * 3 + 3)]
      return Array.from({ length: pixels.length / 3 / PLACES }, (_, look) =>
        Array.from({ length: PLACES }, (_, place) => colourAt(look * PLACES + place)),
      )
    },
  }
}
