import { spawn } from 'node:child_process'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { openSoundServer, type SoundServer } from '../../tests/sound-server.ts'
import { loadSoundOutputs } from './index.ts'

const settled = { timeout: 20_000 }
/** A number that nothing ever gets at the sound server. */
const NOTHING = 0xffff_ffff

const outputs = loadSoundOutputs()
let server: SoundServer
beforeAll(async () => {
  server = await openSoundServer({ outputs: ['hall', 'phones'], microphones: ['mic', 'laptop'] })
  outputs.follow(() => undefined)
  await vi.waitFor(() => expect(outputs.list()).toHaveLength(4), settled)
})
afterAll(() => server?.close())

function choose(output: string, microphone: string): void {
  server.control('set-default-sink', output)
  server.control('set-default-source', microphone)
}

function start(program: string, name: string, file: string, ...wishes: readonly string[]) {
  const started = spawn(program, [file, `--client-name=${name}`, ...wishes], {
    env: server.environment,
    stdio: 'ignore',
  })
  onTestFinished(() => void started.kill('SIGKILL'))
  return started
}

test('what comes home to a device that is back stays there, also when the system moves it once more', async () => {
  choose('hall', 'mic')
  const numbers = await outputs.beginByName()
  const page = start('pacat', 'page that comes home', '/dev/zero', '--device=phones')
  const microphone = start('parec', 'page that comes home', '/dev/null', '--device=laptop')
  const places = () => [server.outputOf(page), server.microphoneOf(microphone)]
  await vi.waitFor(() => expect(places()).toEqual(['phones', 'laptop']), settled)
  await outputs.endByName(...numbers)

  for (const [device, streams, { pid }, move, usual] of [
    ['phones', 'sink-inputs', page, 'move-sink-input', 'hall'],
    ['laptop', 'source-outputs', microphone, 'move-source-output', 'mic'],
  ] as const) {
    const look = () =>
      server
        .control('list', streams)
        .split('\n\n')
        .find((one) => one.includes(`process.id = "${pid}"`)) ?? ''
    server.unplug(device)
    await vi.waitFor(() => expect(look()).toContain('Mute: yes'), settled)
    const number = /#(\d+)/.exec(look())?.[1] ?? ''
    server.plug(device)
    server.control(move, number, usual)
    await vi.waitFor(() => expect(look()).toContain('Mute: no'), settled)
  }
  await sleep(300)
  expect(places()).toEqual(['phones', 'laptop'])
})

// A busy machine may take longer to silence it than that is looked after.
test.each([
  ['pacat', 'sink-input', 'phones'],
  ['parec', 'source-output', 'laptop'],
] as const)('what a server silences just after it has begun is heard: %s', { retry: 3 }, async (program, stream, device) => {
  const { pid } = start(program, 'page that begins', program === 'pacat' ? '/dev/zero' : '/dev/null', `--device=${device}`)
  const look = () => {
    const all = server.control('list', `${stream}s`).split('\n\n')
    return all.find((one) => one.includes(`process.id = "${pid}"`)) ?? ''
  }
  await vi.waitFor(() => expect(look()).toContain('Mute: no'), settled)
  server.control(`set-${stream}-mute`, /#(\d+)/.exec(look())?.[1] ?? '', '1')
  await vi.waitFor(() => expect(look()).toContain('Mute: no'), { timeout: 3000 })
})

test.each(['has opened', 'opens'])(
  'what a page %s by name stays when the system chooses other devices; films and songs that begin meanwhile go along',
  async (state) => {
    choose('hall', 'mic')
    const numbers = await outputs.beginByName()
    // Under another name each time: the server remembers where it was.
    const page = start('pacat', `page that ${state}`, '/dev/zero')
    const song = start('pacat', 'ЛИР Студия', '/dev/zero')
    const microphone = start('parec', `page that ${state}`, '/dev/null')
    const places = () => [server.outputOf(page), server.outputOf(song), server.microphoneOf(microphone)]
    await vi.waitFor(() => expect(places()).toEqual(['hall', 'hall', 'mic']), settled)
    if (state === 'opens') {
      // By then it knows where they began.
      await outputs.endByName(NOTHING, NOTHING)
      choose('phones', 'laptop')
      await vi.waitFor(() => expect(places()).toEqual(['phones', 'phones', 'laptop']), settled)
    }
    await outputs.endByName(...numbers)

    choose('phones', 'laptop')
    await vi.waitFor(() => expect(places()).toEqual(['hall', 'phones', 'mic']), settled)
    await sleep(300)
    expect(places()).toEqual(['hall', 'phones', 'mic'])
  },
)

test('what was taken along before anybody saw where it began comes to the output that was chosen for it', async () => {
  choose('phones', 'laptop')
  const numbers = await outputs.beginByName()
  const page = start('pacat', 'page that is taken along at once', '/dev/zero')
  await vi.waitFor(() => expect(server.outputOf(page)).toBe('phones'), settled)
  await outputs.endByName(...numbers, 'hall', 0)
  await vi.waitFor(() => expect(server.outputOf(page)).toBe('hall'), settled)
})

test('so it does when it was taken along before anybody heard which output the system has chosen', async () => {
  choose('hall', 'mic')
  const numbers = await outputs.beginByName()
  const page = start('pacat', 'page that opens while nobody listens', '/dev/zero', '--device=hall')
  spawn('sh', ['-c', `sleep 0.3; pactl set-default-sink phones; kill -CONT ${process.pid}`], { env: server.environment })
  process.kill(process.pid, 'SIGSTOP')
  await outputs.endByName(...numbers, 'hall', 0)
  await vi.waitFor(() => expect(server.outputOf(page)).toBe('hall'), settled)
})

test('what begins while a page goes on with an output that it has kept stays where it is', async () => {
  choose('hall', 'mic')
  const headset = ['sink_name=headset', 'sink_properties=device.description=headset']
  const module = server.control('load-module', 'module-null-sink', ...headset).trim()
  onTestFinished(() => void server.control('unload-module', module))
  const numbers = await outputs.beginByName()
  const page = start('pacat', 'page beside a headset', '/dev/zero')
  await vi.waitFor(() => expect(server.outputOf(page)).toBe('hall'), settled)
  await outputs.endByName(...numbers, 'headset', 0)
  await sleep(300)
  expect(server.outputOf(page)).toBe('hall')
})

test('of two outputs that are called alike the one that the system has chosen is told', async () => {
  const twin = ['sink_name=second', 'sink_properties=device.description=phones']
  const module = server.control('load-module', 'module-null-sink', ...twin).trim()
  onTestFinished(() => void server.control('unload-module', module))
  server.control('set-default-sink', 'second')
  await vi.waitFor(async () => expect(await outputs.usual()).toEqual({ title: 'phones', twin: 1 }), settled)
})

test('an output on some channels of a device opens every time', async () => {
  const desk = ['sink_name=desk', 'channels=4', 'sink_properties=device.description=desk']
  const module = server.control('load-module', 'module-null-sink', ...desk).trim()
  onTestFinished(() => void server.control('unload-module', module))
  await vi.waitFor(() => expect(outputs.list()).toContain('desk'), settled)
  for (let round = 0; round < 20; ++round) {
    const output = await outputs.openChannels('desk', 0, [3, 4])
    outputs.closeChannels(output?.name ?? '')
  }
})

test("what is turned down on one output in the system's mixer stays so there, and makes no other output quieter", async () => {
  const play = (device: string) => start('pacat', 'page that is turned down', '/dev/zero', `--device=${device}`)
  const look = ({ pid }: ReturnType<typeof play>) => {
    const streams = server.control('list', 'sink-inputs').split('\n\n')
    return streams.find((one) => one.includes(`process.id = "${pid}"`)) ?? ''
  }
  const first = play('phones')
  await vi.waitFor(() => expect(look(first)).toContain(' 100% '), settled)
  await sleep(1500)
  server.control('set-sink-input-volume', /#(\d+)/.exec(look(first))?.[1] ?? '', '12%')
  await sleep(300)
  const [hall, phones] = [play('hall'), play('phones')]
  await sleep(500)
  expect(look(hall)).toContain(' 100% ')
  expect(look(phones)).toContain(' 12% ')
})
