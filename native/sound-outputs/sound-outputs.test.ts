import { spawn } from 'node:child_process'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { openSoundServer } from '../../tests/sound-server.ts'
import { loadSoundOutputs } from './index.ts'

const settled = { timeout: 20_000 }

test('what a page opens by name stays when the system chooses another output; films and songs that begin meanwhile go along', async () => {
  const server = await openSoundServer({ outputs: ['hall', 'phones'] })
  onTestFinished(server.close)
  const outputs = loadSoundOutputs()
  outputs.follow(() => undefined)
  await vi.waitFor(() => expect(outputs.list()).toHaveLength(2), settled)

  const [playback, recording] = await outputs.beginByName()
  const [page, song] = ['Chromium', 'ЛИР Студия'].map((name) => {
    const program = spawn('pacat', ['/dev/zero', `--client-name=${name}`], { env: server.environment, stdio: 'ignore' })
    onTestFinished(() => void program.kill('SIGKILL'))
    return program
  })
  const places = () => [page, song].map((program) => server.outputOf({ pid: program?.pid }))
  await vi.waitFor(() => expect(places()).toEqual(['hall', 'hall']), settled)
  await outputs.endByName(playback, recording)

  server.control('set-default-sink', 'phones')
  await vi.waitFor(() => expect(places()).toEqual(['hall', 'phones']), settled)
  await sleep(300)
  expect(places()).toEqual(['hall', 'phones'])
})
