import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect, onTestFinished, test } from 'vitest'
import { loadScreenCapture } from './index.ts'

test('a screen is read that has the number of one that ended', async () => {
  const { readThumbnail } = loadScreenCapture()
  // Far from those that others are given.
  const display = `:${20_000 + (process.pid % 30_000)}`
  for (let round = 0; round < 3; round++) {
    const server = spawn('Xvfb', [display, '-displayfd', '3', '-noreset', '-nolisten', 'tcp'], {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
    })
    onTestFinished(() => void server.kill())
    await once(server.stdio[3] as NodeJS.ReadableStream, 'data')
    expect(await readThumbnail(display, { width: 640, height: 480 }, 64)).not.toBeNull()
    server.kill('SIGKILL')
    await once(server, 'exit')
  }
})
