/*
 * Plays known tones through the real audio graph in a browser page and takes the mixes apart again
 * to see how loud each tone is and whether it runs without a break. The script below builds the
 * graph in the page and leaves its tools on a global probe, which the tests call through evaluate.
 * All tests share one page and one graph: levels, routes and mutes set by one test are still in
 * force in the next, so their order matters. Loops and players are attached by the test that needs
 * them and detached at its end.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { AudioGraphCoordinator } from '#application/audio/audio-graph-coordinator.ts'
import type { AudioGraphRuntime } from '../apps/desktop/renderer/audio/graph/audio-graph-runtime.ts'
import type { PhysicalFileAudioLoop } from '../apps/desktop/renderer/audio/loops/physical-file-audio-loop.ts'
import type { SeamlessRepeat } from '../apps/desktop/renderer/audio/loops/seamless-repeat.ts'
import { openOperatorPage } from './operator-page.ts'
import { sine } from './sound-server.ts'
import { waveFile } from './wave-file.ts'

/**
 * Runs in the page as a module. A recording pulls packets one at a time and keeps each second
 * value, the left side of interleaved stereo. A measurement multiplies the samples by a cosine and
 * a sine of the tone and adds them up, which leaves that tone's amplitude whatever its phase: 1
 * gives 0 decibels, 0.5 gives -6. The + 0 at the end turns a rounded -0 into 0, which toEqual
 * would tell apart.
 */
const SCRIPT = `
import { createAudioGraphCoordinator } from '#application/audio/audio-graph-coordinator.ts'
import { createPhysicalFileAudioLoop } from './apps/desktop/renderer/audio/loops/physical-file-audio-loop.ts'
import { createSeamlessRepeat } from './apps/desktop/renderer/audio/loops/seamless-repeat.ts'
import { createAudioGraphRuntime } from './apps/desktop/renderer/audio/graph/audio-graph-runtime.ts'

// The page's files are played to it, and the audio thread doesn't see that.
const { addModule } = AudioWorklet.prototype
AudioWorklet.prototype.addModule = async function (address) {
  return addModule.call(this, URL.createObjectURL(await (await fetch(address)).blob()))
}
const runtime = createAudioGraphRuntime({ window })
const graph = createAudioGraphCoordinator({ runtime })
let count = 0
const send = (type, fields) => graph.handle({ type, commandId: String(++count), createdAt: 'now', ...fields })
const mixer = runtime.getProcessingContext()

/** The left side of a mix. */
async function record(destination, seconds) {
  const tap = await runtime.prepareOutputPcm(destination)
  const samples = []
  tap.port.start()
  while (samples.length < 48000 * seconds) {
    tap.port.postMessage({ type: 'pull' })
    const { data } = await new Promise((resolve) => tap.port.addEventListener('message', resolve, { once: true }))
    const pcm = new Float32Array(data.packet.buffer)
    for (let index = 0; index < pcm.length; index += 2) samples.push(pcm[index])
  }
  tap.dispose()
  return samples
}
/** How strong each tone is in a mix, in decibels below full scale; what is below 60 counts as silence. */
async function measure(destination, tones) {
  // A tap may be at work a moment before the mix reaches it.
  const samples = (await record(destination, 0.6)).slice(4800)
  return tones.map((tone) => {
    let [re, im] = [0, 0]
    samples.forEach((sample, index) => {
      const angle = (2 * Math.PI * tone * index) / 48000
      re += sample * Math.cos(angle)
      im += sample * Math.sin(angle)
    })
    const level = 20 * Math.log10((2 * Math.hypot(re, im)) / samples.length)
    return level < -60 ? null : Math.round(level) + 0
  })
}
/** A loop of whole periods, so that its seam can be heard only where there is one. */
function loop(frequency, seconds) {
  const frames = seconds * 48000
  const at = (frame) => 0.5 * Math.sin((2 * Math.PI * frequency * frame) / 48000)
  return createPhysicalFileAudioLoop({
    context: mixer,
    window,
    descriptor: { id: 'loop', frames, sampleRate: 48000 },
    async read(_, start, count) {
      await probe.samples
      return new Uint8Array(Float32Array.from({ length: count * 2 }, (_, index) => at(start + (index >> 1))).buffer)
    },
    onError: console.error,
  })
}
/** A player that repeats such a file. */
function player(address, frequency, seconds) {
  const element = new Audio(address)
  runtime.bindMediaElement('player', element)
  const openLoop = async () => ({ ...loop(frequency, seconds), length: seconds })
  return { element, ...createSeamlessRepeat({ element, runtime, openLoop }) }
}
globalThis.probe = { runtime, graph, send, record, measure, loop, player, tone(frequency) {
  const node = new OscillatorNode(mixer, { frequency })
  node.start()
  return node
} }
document.body.inert = false
`

/**
 * The types of what the script leaves on globalThis. The samples field starts out unset, and a
 * loop that awaits it then reads on without delay.
 */
interface Probe {
  readonly runtime: AudioGraphRuntime
  readonly graph: AudioGraphCoordinator
  send(type: string, fields: object): Promise<unknown>
  record(destination: string, seconds: number): Promise<readonly number[]>
  /**
   * One entry for each tone, in the order asked for, in whole decibels, or null below -60.
   */
  measure(destination: string, tones: readonly number[]): Promise<readonly (number | null)[]>
  tone(frequency: number): AudioNode
  loop(frequency: number, seconds: number): PhysicalFileAudioLoop
  /** Whoever reads samples of a loop waits for this. */
  samples?: Promise<unknown>
  player(address: string, frequency: number, seconds: number): SeamlessRepeat & { readonly element: HTMLAudioElement }
}
/**
 * Exists in the page only. On this side it is a type without a value, so it may be used only
 * inside functions given to evaluate.
 */
declare const probe: Probe

let desk: Awaited<ReturnType<typeof openOperatorPage>>
beforeAll(async () => {
  desk = await openOperatorPage(SCRIPT)
  // The module runs on its own time, and probe is set near its end, so everything before it is
  // ready by then.
  await desk.page.waitForFunction(() => 'probe' in globalThis)
  await desk.page.evaluate(async () => {
    await probe.runtime.activateProcessing()
    // Each source has a frequency of its own, so that one recording of a mix tells the loudness of
    // all three.
    const sources = [
      ['player', 440],
      ['material', 880],
      ['microphone', 1320],
    ] as const
    for (const [bus, frequency] of sources) {
      await probe.send('audio.source.attach.v1', { sourceId: `source-${bus}`, sourceKind: 'player', bus })
      probe.runtime.bindAudioNode(`source-${bus}`, probe.tone(frequency))
    }
  })
})
afterAll(() => desk?.dispose())

const measured = () =>
  desk.page.evaluate(async () => {
    // In the order of the sources: player, material, microphone. The expected lists below follow
    // it.
    const tones = [440, 880, 1320]
    return { record: await probe.measure('record', tones), stream: await probe.measure('stream', tones) }
  })

test.each(['record', 'stream'])('sends into the mix for the %s are kept to half a decibel', async (destinationId) => {
  const levels = await desk.page.evaluate(async (destination) => {
    // Three cases: quieter, louder than full scale, and so quiet that the measurement must call it
    // silence. The 12 comes back whole because the samples are floating point and can go beyond 1.
    const sends = { player: -6, material: 12, microphone: -90 }
    for (const [bus, gainDb] of Object.entries(sends))
      await probe.send('audio.send.set.v1', { destinationId: destination, sourceId: `source-${bus}`, enabled: true, gainDb })
    // Gives the gains time to reach their new values before the recording starts.
    await new Promise((settled) => setTimeout(settled, 300))
    const measured = await probe.measure(destination, [440, 880, 1320])
    // The next run and the next test expect each source at 0 decibels again, so the sends are put
    // back before anything is compared.
    for (const bus of Object.keys(sends))
      await probe.send('audio.send.reset.v1', { destinationId: destination, sourceId: `source-${bus}` })
    await new Promise((settled) => setTimeout(settled, 300))
    return measured
  }, destinationId)
  // Levels are rounded to whole decibels, so an equal number means a difference of at most half of
  // one.
  expect(levels).toEqual([-6, 12, null])
})

test('every source is as loud in every mix as its level, its routes and its sends say', async () => {
  expect(await measured()).toEqual({ record: [0, 0, 0], stream: [0, 0, 0] })
  await desk.page.evaluate(async () => {
    const routes = { air: true, record: false, stream: true, monitor: true }
    await probe.send('audio.source.routes.set.v1', { sourceId: 'source-material', routes })
    await probe.send('audio.level.set.v1', { sourceId: 'source-microphone', level: 0.5 })
    const send = { destinationId: 'record', sourceId: 'source-microphone', enabled: true, gainDb: -12 }
    await probe.send('audio.send.set.v1', send)
    // Names the player itself and not source-player, the tone that feeds it. The tone falls silent
    // in both mixes all the same.
    await probe.send('audio.mute.set.v1', { sourceId: 'player', muted: true })
    await probe.send('audio.stream.mix.set.v1', { mix: { master: 0.5 } })
    await new Promise((settled) => setTimeout(settled, 300))
  })
  // The master of 0.5 takes 6 decibels from the material in the stream. The microphone loses
  // another 6 there by its level of 0.5, which makes -12. In the recording its send of -12 comes
  // on top, which makes -24. The material is missing there by its route.
  expect(await measured()).toEqual({ record: [null, null, -24], stream: [null, -6, -12] })
})

test('a fade is a straight line, and an output that can not be opened changes nothing', async () => {
  const { levels, refusal, state } = await desk.page.evaluate(async () => {
    // Leaves the player alone in the recording: the microphone goes to zero, and the material has
    // had no route to it since the test before.
    await probe.send('audio.mute.set.v1', { sourceId: 'player', muted: false })
    await probe.send('audio.level.set.v1', { sourceId: 'source-microphone', level: 0 })
    // Not awaited yet: the recording must already run when the fade begins, and its 2 seconds
    // leave room for the fade of one second.
    const recording = probe.record('record', 2)
    await probe.send('audio.level.set.v1', { sourceId: 'source-player', level: 0, durationMs: 1000 })
    const samples = await recording
    // The highest value of every twentieth of a second.
    const peaks = Array.from({ length: 40 }, (_, index) => Math.max(...samples.slice(index * 2400, index * 2400 + 2400)))
    const configuration = { enabled: true, deviceId: 'no such device' }
    // Both outcomes become a word, so that a refusal comes back as a value instead of ending the
    // evaluate with an error.
    const refused = await probe.send('audio.destination.configure.v1', { destinationId: 'custom-1', configuration }).then(
      () => 'accepted',
      () => 'refused',
    )
    return { levels: peaks, refusal: refused, state: probe.graph.snapshot() }
  })
  // Leaves out the twentieths in which the fade begins or ends, as these are only partly on the
  // line. About 16 of 20 remain.
  const falling = levels.filter((level) => level > 0.05 && level < 0.45)
  expect(falling.length).toBeGreaterThan(10)
  falling.forEach((level, index) => {
    const next = falling[index + 1]
    // From 0.5 down to 0 in one second is 0.5 / 20 = 0.025 for each twentieth. The 2 allows a
    // deviation of 0.005.
    if (next !== undefined) expect(level - next).toBeCloseTo(0.025, 2)
  })
  expect(levels.at(-1)).toBeLessThan(0.001)
  // The request said enabled, but after the refusal the state still has the destination off and
  // the graph running.
  expect([refusal, state.status, state.routes['custom-1'].enabled]).toEqual(['refused', 'running', false])
})

const muteTones = () =>
  desk.page.evaluate(async () => {
    for (const bus of ['player', 'material', 'microphone'])
      await probe.send('audio.mute.set.v1', { sourceId: `source-${bus}`, muted: true })
  })

/** How far a steady tone is off where it is the furthest: two samples of it tell the third. */
function seamOf(samples: readonly number[], frequency: number): number {
  // For a steady sine, the samples before and after any sample add up to that sample times 2
  // cos(step), whatever the loudness and the phase. At 400 Hz a period has 120 samples, so the
  // step is 3 degrees and the factor about 1.9973.
  const turn = 2 * Math.cos((2 * Math.PI * frequency) / 48_000)
  // Because of the slice, sample is the third of three neighbours, samples[index] the first and
  // samples[index + 1] the middle one. A jump or a gap breaks the sum at the place where it
  // happens.
  const off = samples.slice(2).map((sample, index) => Math.abs(sample + samples[index]! - turn * samples[index + 1]!))
  return off.reduce((most, one) => Math.max(most, one), 0)
}

// 0.25 seconds hold 100 periods of 400 Hz and 1.5 seconds hold 600. As both are whole, the end
// fits the beginning, and any break comes from the playing.
test.each([0.25, 1.5])('a loop of %d seconds has no seam, also when the page is held up as it begins', async (seconds) => {
  await muteTones()
  const steady = await desk.page.evaluate(async (length) => {
    const loop = probe.loop(400, length)
    await probe.send('audio.source.attach.v1', { sourceId: 'loop', sourceKind: 'video', bus: 'auxiliary' })
    probe.runtime.bindAudioNode('loop', loop.output)
    const Player = AudioBufferSourceNode
    // Stands in for the browser's class for one construction only: it puts the real one back and
    // then blocks the page for 30 milliseconds, just as the loop makes its first source.
    globalThis.AudioBufferSourceNode = class extends Player {
      constructor(...given: ConstructorParameters<typeof Player>) {
        super(...given)
        globalThis.AudioBufferSourceNode = Player
        // An empty loop on purpose. A timer would let the page go on working, while this stops it
        // and leaves the audio thread running.
        for (const start = performance.now(); performance.now() - start < 30;);
      }
    }
    await loop.play({ start: 0, end: length, position: 0 })
    await new Promise((settled) => setTimeout(settled, 300))
    // It hurries, as it does after its picture.
    loop.setRate(1.005)
    // A tap may be at work a moment before the mix reaches it.
    const samples = (await probe.record('record', 6)).slice(4800)
    // Frees the id, as the next test attaches a loop under the same name.
    await loop.dispose()
    await probe.send('audio.source.detach.v1', { sourceId: 'loop' })
    return samples
  }, seconds)
  // A tone hurried to 402 Hz changes the factor by less than 0.00003, so the check for 400 Hz
  // still holds and only a real break goes over the limit.
  expect(seamOf(steady, 400)).toBeLessThan(0.001)
})

test('a loop whose samples came too late goes on where it would be by then', async () => {
  await muteTones()
  const place = await desk.page.evaluate(async () => {
    const loop = probe.loop(400, 60)
    await probe.send('audio.source.attach.v1', { sourceId: 'loop', sourceKind: 'video', bus: 'auxiliary' })
    probe.runtime.bindAudioNode('loop', loop.output)
    const isHeard = async () => (await probe.measure('record', [400]))[0] !== null
    await loop.play({ start: 0, end: 60, position: 20 })
    let goOn = () => {}
    // Set once the loop already plays, so that what it has read goes on sounding while each
    // further read waits. The function given to a Promise runs at once, so goOn is the real
    // resolver before it is called.
    probe.samples = new Promise<void>((resolve) => (goOn = resolve))
    // Waits until the stored samples have run out. Each look records 0.6 seconds, so this doesn't
    // spin. After goOn the promise stays resolved and holds up no later read.
    while (await isHeard());
    goOn()
    while (!(await isHeard()));
    const reached = loop.position()
    await loop.dispose()
    await probe.send('audio.source.detach.v1', { sourceId: 'loop' })
    return reached
  })
  // So much had been in store.
  expect(place).toBeGreaterThan(22)
})

test('a song that was closed leaves none of its gains behind', async () => {
  const session = await desk.page.context().newCDPSession(desk.page)
  const gains = new Set<string>()
  // Counts each gain ever made. Without it, an empty set at the end could also mean that no gain
  // was ever reported.
  let made = 0
  session.on('WebAudio.audioNodeCreated', ({ node }) => {
    if (node.nodeType !== 'Gain') return
    gains.add(node.nodeId)
    ++made
  })
  session.on('WebAudio.audioNodeWillBeDestroyed', ({ nodeId }) => void gains.delete(nodeId))
  // Enabled only after both listeners are in place, so that no report comes before someone hears
  // it.
  await session.send('WebAudio.enable')
  const address = `data:audio/wav;base64,${waveFile(sine(400, 0.5)).toString('base64')}`
  await desk.page.evaluate(async (file) => {
    const element = new Audio(file)
    await new Promise((done) => element.addEventListener('loadedmetadata', done))
    probe.runtime.bindMediaElement('song', element)
    await probe.send('audio.source.attach.v1', { sourceId: 'song', sourceKind: 'player', bus: 'player' })
    await probe.send('audio.source.detach.v1', { sourceId: 'song' })
    // Without a source, load makes the element let go of its file. The element itself is known
    // only to this function, so nothing here holds it afterwards.
    element.removeAttribute('src')
    element.load()
  }, address)
  await vi.waitFor(async () => {
    // A node is reported as destroyed only once it is collected, which may take more than one
    // round, so each try asks for a collection again.
    await session.send('HeapProfiler.collectGarbage')
    expect(gains.size).toBe(0)
  })
  expect(made).toBeGreaterThan(0)
})

test('a player repeats its file without a seam, jumps and rests where it is told to, and ends once it repeats no more', async () => {
  await muteTones()
  // Nothing plays on a page that nobody has touched.
  await desk.page.mouse.click(1, 1)
  // Half a second of 400 Hz is 200 whole periods, so the file can follow itself without a break.
  const address = `data:audio/wav;base64,${waveFile(sine(400, 0.5)).toString('base64')}`
  const heard = await desk.page.evaluate(async (file) => {
    const sleep = (milliseconds: number) => new Promise((done) => setTimeout(done, milliseconds))
    await probe.send('audio.source.attach.v1', { sourceId: 'player', sourceKind: 'audio-material', bus: 'auxiliary' })
    const player = probe.player(file, 400, 0.5)
    const { element } = player
    // Repeating is switched on before the element plays, and the wait of one file length puts the
    // recording past the first end. Its 3 seconds then cross several more.
    player.set(true)
    await element.play()
    await sleep(500)
    const samples = (await probe.record('record', 3)).slice(4800)
    element.pause()
    // Moved while paused: the place must still be exactly 0.3 after the wait, and the recording
    // must hold nothing but zeros.
    player.moveTo(0.3)
    await sleep(300)
    const rest = { place: player.position(), samples: (await probe.record('record', 0.5)).slice(4800) }
    await element.play()
    // From 0.3 the end of the file is 0.2 seconds away, so the player has gone round again by the
    // time repeating is switched off.
    await sleep(700)
    player.set(false)
    // Comes only if the file is allowed to run to its end, so a player that went on repeating
    // would hold the test here until its timeout.
    await new Promise((done) => element.addEventListener('ended', done))
    await probe.send('audio.source.detach.v1', { sourceId: 'player' })
    return { samples, rest }
  }, address)
  // Silence has no seam either, so the tone must first be there to be heard.
  expect(Math.max(...heard.samples.slice(0, 4800))).toBeGreaterThan(0.2)
  expect(seamOf(heard.samples, 400)).toBeLessThan(0.001)
  expect(heard.rest.place).toBe(0.3)
  expect(heard.rest.samples.every((sample) => sample === 0)).toBe(true)
})
