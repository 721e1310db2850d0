import { createMessageChannel } from '#platform/link/message-port.ts'
import { type TestPages, startTestPages } from '#platform/link/test-pages.ts'
import type { PageLink } from '#platform/page/page-link.ts'
import { createProcesses } from '#platform/processes/processes.ts'

declare const link: PageLink
declare let sound: { played: number; underruns: number; lowest: number }

const SECONDS = 60
const MIB = 1024 * 1024

/** 200 packets a second of 8 channels, as a sound card's worker sends them: what is due by the clock, every 5 ms. */
const PRODUCER = `parentPort.on('message', (_, [port]) => {
  port.start()
  const start = performance.now()
  let sent = 0
  setInterval(() => {
    while (sent < (performance.now() - start) / 5) {
      const samples = new Float32Array(8 * 240 + 128)
      samples[0] = sent++
      port.postMessage(samples)
    }
  }, 5)
})`

/** Plays 240 frames of each packet, with the cushion that the studio's own receivers start with. */
const PLAYER = `registerProcessor('player', class extends AudioWorkletProcessor {
  frames = 0; started = false; played = 0; underruns = 0; next = 0; lowest = Infinity
  constructor() {
    super()
    this.port.onmessage = ({ data: port }) => {
      port.onmessage = ({ data }) => {
        if (data[0] !== this.next++) this.underruns += 1000
        this.frames += 240
      }
    }
  }
  process() {
    if (!this.started) this.started = this.frames >= 48 * 35
    if (!this.started) return true
    if (this.frames < 128) this.underruns++
    else {
      this.frames -= 128
      this.played += 128
    }
    this.lowest = Math.min(this.lowest, this.frames)
    if (this.played % 12800 === 0) this.port.postMessage({ played: this.played, underruns: this.underruns, lowest: this.lowest })
    return true
  }
})`

const median = (values: readonly number[]) => [...values].sort((a, b) => a - b)[values.length >> 1] ?? NaN

async function requests(pages: TestPages) {
  pages.server.channels.handle('echo', (_, value) => value)
  const page = await pages.openPage()
  const times = await page.run(async () => {
    const measured: number[] = []
    for (let round = 0; round < 3000; round++) {
      const start = performance.now()
      await link.invoke('echo', { round })
      measured.push(performance.now() - start)
    }
    return measured.slice(1000)
  })
  return { name: 'request and answer, page - main process - page', value: median(times), unit: 'ms', goal: '< 0.5' }
}

async function notices(pages: TestPages) {
  const page = await pages.openPage()
  await page.run(() => void link.on('picture', () => link.send('seen')))
  const picture = new Uint8Array(MIB)
  const times: number[] = []
  let seen: (() => void) | undefined
  pages.server.channels.on('seen', () => seen?.())
  for (let round = 0; round < 200; round++) {
    const start = performance.now()
    page.send('picture', { picture })
    await new Promise<void>((resolve) => (seen = resolve))
    times.push(performance.now() - start)
  }
  return { name: 'notice of 1 MB of binary to a page, until its thanks are back', value: median(times), unit: 'ms', goal: '< 5' }
}

async function ports(pages: TestPages) {
  const { processes, dispose } = createProcesses()
  await pages.addFile('player.js', PLAYER)
  const page = await pages.openPage()
  await page.run(async () => {
    const context = new AudioContext({ sampleRate: 48000, sinkId: { type: 'none' } } as AudioContextOptions)
    await context.audioWorklet.addModule('player.js')
    const player = new AudioWorkletNode(context, 'player')
    player.connect(context.destination)
    player.port.onmessage = ({ data }) => (sound = data)
    link.on('sound', (_, [port]) => port && player.port.postMessage(port, [port]))
    await context.resume()
  })
  const worker = processes.fork(await pages.worker(PRODUCER), { displayName: 'Sound' })
  const { port1, port2 } = createMessageChannel()
  worker.postMessage('play', [port1])
  page.send('sound', undefined, [port2])
  await new Promise((resolve) => setTimeout(resolve, 1000))

  // The main process does nothing but get in the way: busy for 100 ms, then 5 ms for everybody else.
  const end = performance.now() + SECONDS * 1000
  while (performance.now() < end) {
    const free = performance.now() + 100
    while (performance.now() < free);
    await new Promise((resolve) => setTimeout(resolve, 5))
  }
  const { played, underruns, lowest } = await page.run(() => sound)
  const ended = new Promise((resolve) => worker.on('exit', resolve))
  dispose()
  await ended
  const name = 'port from a worker process into an audio worklet, main process busy'
  return [
    { name: `${name}: seconds played`, value: played / 48000, unit: 's', goal: `>= ${SECONDS}` },
    { name: `${name}: underruns`, value: underruns, unit: '', goal: '<= 0' },
    { name: `${name}: least in store`, value: lowest / 48, unit: 'ms' },
  ]
}

export const rows = async () => {
  const pages = await startTestPages()
  try {
    return [await requests(pages), await notices(pages), ...(await ports(pages))]
  } finally {
    await pages.dispose()
  }
}
