import { execFile, spawn, type ChildProcess } from 'node:child_process'
import { promisify } from 'node:util'

const run = promisify(execFile)

/** A screen that nobody sees, with a window manager, real keys and a real mouse. */
export async function startScreen(size = '1920x1080') {
  return takeControl(
    spawn('Xvfb', ['-displayfd', '3', '-screen', '0', `${size}x24`, '-nolisten', 'tcp'], {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
    }),
  )
}

/** Of a server that says its number on the fourth pipe. */
export async function takeControl(server: ChildProcess) {
  const number = await new Promise<string>((resolve, reject) => {
    server.once('error', reject)
    server.stdio[3]?.once('data', (chunk: Buffer) => resolve(chunk.toString().trim()))
  })
  const display = `:${number}`
  const env = { ...process.env, DISPLAY: display }
  const manager = spawn('openbox', [], { env, stdio: 'ignore' })

  return {
    display,
    serverId: server.pid ?? 0,
    /** Runs a command of xdotool and gives what it says. */
    async tool(...args: readonly string[]): Promise<string> {
      return (await run('xdotool', args, { env })).stdout.trim()
    },
    /** The colours at some places of the screen, all seen at one moment. */
    async colors(places: readonly (readonly [x: number, y: number])[]): Promise<readonly string[]> {
      const grab = ['-f', 'x11grab', '-i', display, '-frames:v', '1', '-c:v', 'ppm', '-f', 'image2pipe', '-']
      const { stdout } = await run('ffmpeg', ['-loglevel', 'error', ...grab], { encoding: 'buffer', maxBuffer: 2 ** 28 })
      const [head = '', width = 0] = /^P6\n(\d+) \d+\n255\n/.exec(stdout.toString('latin1', 0, 40)) ?? []
      return places.map(([x, y]) => stdout.subarray(head.length + (y * Number(width) + x) * 3).toString('hex', 0, 3))
    },
    async picture(path: string): Promise<void> {
      await run('ffmpeg', ['-loglevel', 'error', '-y', '-f', 'x11grab', '-i', display, '-frames:v', '1', path])
    },
    async dispose(): Promise<void> {
      manager.kill()
      const ended = new Promise((resolve) => server.once('exit', resolve))
      server.kill()
      await ended
    },
  }
}

export type Screen = Awaited<ReturnType<typeof startScreen>>
