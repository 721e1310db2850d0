/*
 * Checks on a started X display that an open screen keeps resetting the idle time, which is read
 * through the MIT-SCREEN-SAVER extension over a second connection.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { startScreen } from '../tests/screen.ts'
import { openScreen } from './screen.ts'
import { connectX, findExtension, words } from './x11/x-connection.ts'

test('a locker that counts the time since the last touch never has its minute', async () => {
  // Must come before openScreen, which sets the interval. The server's own clock runs on.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const server = await startScreen()
  vi.stubEnv('DISPLAY', server.display)
  const screen = await openScreen(false)
  const x = await connectX(server.display)
  const { opcode = 0 } = (await findExtension(x, 'MIT-SCREEN-SAVER')) ?? {}
  const untouched = async () => (await x.ask(opcode, 1, words(x.root))).readUInt32LE(16)
  try {
    await sleep(3_000)
    const before = await untouched()
    expect(before).toBeGreaterThan(2_500)
    // The touch comes every 30000 ms, so 59000 ms brings exactly one.
    vi.advanceTimersByTime(59_000)
    await expect.poll(untouched).toBeLessThan(before)
  } finally {
    x.close()
    screen.dispose()
    await server.dispose()
    vi.useRealTimers()
    vi.unstubAllEnvs()
  }
})
