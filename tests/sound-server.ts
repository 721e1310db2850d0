import { execFileSync, spawn, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'

export const SAMPLE_RATE = 48_000

/** How loud one frequency is in these samples, in dB; a full sine has 0. */
export function levelOf(samples: Float32Array, frequency: number): number {
  const turn = (2 * Math.PI * frequency) / SAMPLE_RATE
  let [real, imaginary] = [0, 0]
  samples.forEach((sample, index) => {
    real += sample * Math.cos(turn * index)
    imaginary += sample * Math.sin(turn * index)
  })
  return 20 * Math.log10((2 * Math.hypot(real, imaginary)) / samples.length + 1e-9)
}

/** Interleaved samples of a sine on both channels. */
export function sine(frequency: number, seconds: number, level = 0.5): Float32Array {
  const turn = (2 * Math.PI * frequency) / SAMPLE_RATE
  return Float32Array.from({ length: 2 * SAMPLE_RATE * seconds }, (_, index) => level * Math.sin(turn * (index >> 1)))
}

/** What most desktops bring: a server that speaks as PulseAudio does, and one that decides where programs play. */
async function startPipeWire(folder: string) {
  // Without the machine's own devices, and without the desktop that would be asked who may listen.
  const disabled = ['hardware.audio', 'hardware.bluetooth', 'hardware.video-capture', 'support.portal-permissionstore']
  const settings = {
    'wireplumber.conf.d/51-test.conf': `wireplumber.profiles = { main = { ${disabled.map((part) => `${part} = disabled`).join(' ')} } }`,
    // Until 0.4, as Debian 12 has it.
    'main.lua.d/51-test.lua': ['alsa_monitor', 'v4l2_monitor', 'libcamera_monitor']
      .map((monitor) => `${monitor}.enabled = false\n`)
      .concat('default_access.properties["enable-flatpak-portal"] = false')
      .join(''),
    'bluetooth.lua.d/51-test.lua': 'bluez_monitor.enabled = false',
  }
  for (const [name, text] of Object.entries(settings)) {
    const file = join(folder, 'wireplumber', name)
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, text)
  }
  const env = {
    ...process.env,
    XDG_RUNTIME_DIR: folder,
    XDG_CONFIG_HOME: folder,
    XDG_STATE_HOME: folder,
    PIPEWIRE_RUNTIME_DIR: folder,
    PULSE_RUNTIME_PATH: folder,
  }
  const start = (program: string) => spawn(program, { env, stdio: 'ignore' })
  const socket = join(folder, 'pipewire-0')
  rmSync(socket, { force: true })
  const server = start('pipewire')
  while (!existsSync(socket)) await sleep(20)
  return [server, start('wireplumber'), start('pipewire-pulse')]
}

/**
 * A sound server of the test's own, with outputs that nobody hears. Programs find it by `environment`; this process does too
 * from now on. With LYR_TEST_SOUND=pipewire in the environment it is PipeWire instead of PulseAudio.
 */
export async function openSoundServer({
  outputs = ['hall'],
  microphones = [],
}: { readonly outputs?: readonly string[]; readonly microphones?: readonly string[] } = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'lyr-sound-'))
  const socket = join(folder, 'native')
  // Browsers play at the server's rate.
  const settingsFile = join(folder, 'daemon.conf')
  writeFileSync(settingsFile, `default-sample-rate = ${SAMPLE_RATE}\n`)
  const environment = {
    ...process.env,
    PULSE_SERVER: `unix:${socket}`,
    PULSE_RUNTIME_PATH: folder,
    PULSE_STATE_PATH: folder,
    PULSE_CONFIG: settingsFile,
    PULSE_COOKIE: join(folder, 'cookie'),
  }
  const before = process.env['PULSE_SERVER']
  process.env['PULSE_SERVER'] = environment.PULSE_SERVER
  const outputModule = (name: string) =>
    `module-null-sink sink_name=${name} rate=${SAMPLE_RATE} channels=2 sink_properties=device.description=${name}`
  const microphoneModule = (name: string) =>
    `module-remap-source source_name=${name} master=${name}-voice.monitor source_properties=device.description=${name}`
  const devices = [
    ...outputs.map(outputModule),
    ...microphones.flatMap((name) => [outputModule(`${name}-voice`), microphoneModule(name)]),
  ]
  const isPipeWire = process.env['LYR_TEST_SOUND'] === 'pipewire'
  function startPulseAudio() {
    const settings = ['-n', '--daemonize=no', '--exit-idle-time=60', '--log-level=error']
    const modules = [
      `module-native-protocol-unix socket=${socket} auth-anonymous=1`,
      // As the systems that people use: what was moved or muted once begins so the next time.
      'module-stream-restore',
      ...devices,
    ]
    const args = [...settings, ...modules.flatMap((module) => ['-L', module])]
    return [spawn('pulseaudio', args, { env: environment, stdio: 'ignore' })]
  }
  async function start() {
    const servers = isPipeWire ? await startPipeWire(folder) : startPulseAudio()
    return { servers, ended: Promise.all(servers.map((server) => once(server, 'exit'))) }
  }
  let running = await start()
  const children = new Set<ReturnType<typeof spawn>>()

  const control = (...args: readonly string[]) =>
    execFileSync('pactl', args, { env: environment, encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] })

  async function untilDone(...args: readonly string[]): Promise<void> {
    for (let attempt = 0; ; ++attempt) {
      try {
        control(...args)
        return
      } catch (error) {
        if (attempt === 200) throw error
        await sleep(50)
      }
    }
  }
  async function answers(): Promise<void> {
    if (isPipeWire) for (const device of devices) await untilDone('load-module', ...device.split(' '))
    await untilDone('set-default-sink', outputs[0] ?? 'hall')
  }
  await answers()

  async function end(): Promise<void> {
    for (const server of running.servers) server.kill('SIGKILL')
    await running.ended
  }

  /**
   * Another program that plays a tone until it is killed; what is played to "NAME-voice" comes out of that microphone. Without
   * an output it plays where the system puts it.
   */
  function play(frequency: number, { seconds = 120, level = 0.5, output = '@DEFAULT_SINK@' } = {}) {
    const format = ['--format=float32le', `--rate=${SAMPLE_RATE}`, '--channels=2', '--latency-msec=30']
    const place = output === '' ? [] : ['-d', output]
    const program = spawn('pacat', ['--playback', ...place, ...format], {
      env: environment,
      stdio: ['pipe', 'ignore', 'inherit'],
    })
    program.stdin.on('error', () => undefined)
    program.stdin.write(Buffer.from(sine(frequency, seconds, level).buffer))
    children.add(program)
    return program
  }

  function deviceOf(pid: number | undefined, streams: string, device: 'Sink' | 'Source'): string {
    const about = (what: string) => control('list', what).split('\n\n')
    const stream = about(streams).find((one) => one.includes(`application.process.id = "${pid}"`))
    const number = new RegExp(`${device}: (\\d+)`).exec(stream ?? '')?.[1]
    const found = about(`${device.toLowerCase()}s`).find((one) => one.startsWith(`${device} #${number}\n`))
    return /Name: (.+)/.exec(found ?? '')?.[1] ?? ''
  }
  /** The output on which a program plays by itself. */
  const outputOf = ({ pid }: Pick<ChildProcess, 'pid'>) => deviceOf(pid, 'sink-inputs', 'Sink')
  /** The microphone that a program records. */
  const microphoneOf = ({ pid }: Pick<ChildProcess, 'pid'>) => deviceOf(pid, 'source-outputs', 'Source')

  /** What an output plays from now on, or an input hears: its left channel, and when that began, in milliseconds of the wall clock. */
  async function recordInTime(output: string, seconds: number) {
    const format = ['--format=float32le', `--rate=${SAMPLE_RATE}`, '--channels=2', '--latency-msec=20']
    const source = control('list', 'short', 'sources').includes(`\t${output}.monitor\t`) ? `${output}.monitor` : output
    const recorder = spawn('parec', ['-d', source, ...format], {
      env: environment,
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    const chunks: Buffer[] = []
    let bytes = 0
    let start = Infinity
    for await (const chunk of recorder.stdout) {
      chunks.push(chunk as Buffer)
      bytes += (chunk as Buffer).length
      // What arrived the quickest tells where the rest belongs, which had to wait.
      start = Math.min(start, performance.timeOrigin + performance.now() - (bytes * 1000) / 8 / SAMPLE_RATE)
      if (bytes >= seconds * SAMPLE_RATE * 8) break
    }
    recorder.kill()
    const all = Buffer.concat(chunks)
    const samples = new Float32Array(all.buffer.slice(all.byteOffset, all.byteOffset + seconds * SAMPLE_RATE * 8))
    // Mixed to one channel both would be louder on PipeWire.
    return { samples: samples.filter((_, index) => index % 2 === 0), start }
  }

  const record = async (output: string, seconds: number) => (await recordInTime(output, seconds)).samples

  /**
   * How loud an output plays each frequency, in dB. The loudest moments count: a busy machine may tear holes into the rest.
   */
  async function listen(output: string, ...frequencies: readonly number[]): Promise<readonly number[]> {
    const samples = await record(output, 0.5)
    const moments = Array.from({ length: 10 }, (_, part) => samples.subarray(part * 2400, part * 2400 + 2400))
    return frequencies.map((frequency) => Math.max(...moments.map((moment) => levelOf(moment, frequency))))
  }

  async function close(): Promise<void> {
    if (before === undefined) delete process.env['PULSE_SERVER']
    else process.env['PULSE_SERVER'] = before
    for (const child of children) child.kill('SIGKILL')
    await end()
    rmSync(folder, { recursive: true, force: true })
  }

  return {
    environment,
    control,
    play,
    outputOf,
    microphoneOf,
    record,
    recordInTime,
    listen,
    close,
    /** What plays there is moved to another output. */
    unplug(device: string): void {
      const module = control('list', 'short', 'modules')
        .split('\n')
        .find((line) => line.includes(`sink_name=${device} `) || line.includes(`source_name=${device} `))
      control('unload-module', module?.split('\t')[0] ?? '')
    },
    plug: (device: string) =>
      void control('load-module', ...(microphones.includes(device) ? microphoneModule : outputModule)(device).split(' ')),
    /** Everybody loses his connection. */
    async restart(): Promise<void> {
      await end()
      await sleep(1000)
      running = await start()
      await answers()
    },
  }
}

export type SoundServer = Awaited<ReturnType<typeof openSoundServer>>
