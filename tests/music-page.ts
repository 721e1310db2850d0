import type { PlayerService } from '#application/player/player-service.ts'
import type { SamplerService } from '#application/sampler/sampler-service.ts'
import { openOperatorPage } from './operator-page.ts'
import { waveFile } from './wave-file.ts'

const SCRIPT = `
import { createAudioGraphCoordinator } from '#application/audio/audio-graph-coordinator.ts'
import { createPlayerService } from '#application/player/player-service.ts'
import { createSamplerService } from '#application/sampler/sampler-service.ts'
import { createAudioGraphRuntime } from './apps/desktop/renderer/audio/graph/audio-graph-runtime.ts'
import { openFileLoop } from './apps/desktop/renderer/audio/loops/open-file-loop.ts'
import { playableAddress } from './apps/desktop/renderer/audio/playable-address.ts'
import { createPlayerTrackDecoder } from './apps/desktop/renderer/player/player-track-decoder.ts'
import { createSamplerPadDecoder } from './apps/desktop/renderer/sampler/sampler-pad-decoder.ts'

// The page's files are played to it, and the audio thread doesn't see that.
const { addModule } = AudioWorklet.prototype
AudioWorklet.prototype.addModule = async function (address) {
  return addModule.call(this, URL.createObjectURL(await (await fetch(address)).blob()))
}
const audioRuntime = createAudioGraphRuntime({ window })
const audioGraph = createAudioGraphCoordinator({ runtime: audioRuntime })
const shared = {
  audioGraph,
  pathResolver: { resolve: (location) => location, exists: () => true },
  idFactory: () => crypto.randomUUID(),
  now: () => 'now',
}
const decoded = new Map()
/** The samples of the page's files, as the studio decodes them. */
async function requestLoop({ action, location, id, start, frames }) {
  if (action === 'close') return undefined
  if (action === 'read') return decoded.get(id).slice(start * 8, (start + frames) * 8)
  const file = await (await fetch(playableAddress(location))).arrayBuffer()
  decoded.set(location, new Uint8Array(file, 44))
  return { id: location, frames: (file.byteLength - 44) / 8, sampleRate: 48000 }
}
const player = createPlayerService({
  ...shared,
  decoder: createPlayerTrackDecoder({
    document,
    audioRuntime,
    files: { hold() {}, letGo() {} },
    openLoop: (location, signal, onError) =>
      openFileLoop({
        context: audioRuntime.getProcessingContext(),
        window,
        request: requestLoop,
        source: { location },
        signal,
        onError,
      }),
    onClock: (...report) => player.observePlayback(...report),
    onEnded: (trackId) => void player.ended(trackId),
  }),
  schedule: (task, ms) => setTimeout(task, ms),
  cancelSchedule: clearTimeout,
})
const ended = []
const sampler = createSamplerService({
  ...shared,
  decoder: createSamplerPadDecoder({ document, audioRuntime, onEnded: (trackId) => ended.push(trackId) }),
})

/** The left side of the recording's mix. */
async function record(seconds) {
  const tap = await audioRuntime.prepareOutputPcm('record')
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
const send = (service, type, fields = {}) =>
  service.handle({ type, commandId: crypto.randomUUID(), createdAt: 'now', ...fields })
/** From now until a pad is heard in the recording's mix and by the hall, in milliseconds. */
async function heardAfter(press) {
  const mixer = audioRuntime.getProcessingContext()
  const tap = await audioRuntime.prepareOutputPcm('record')
  tap.port.start()
  const [start, wall] = [mixer.currentTime, performance.timeOrigin + performance.now()]
  const pressed = press()
  for (;;) {
    tap.port.postMessage({ type: 'pull' })
    const { data } = await new Promise((resolve) => tap.port.addEventListener('message', resolve, { once: true }))
    const pcm = new Float32Array(data.packet.buffer)
    const first = pcm.findIndex((sample) => Math.abs(sample) > 0.001)
    if (first === -1 || data.frame / 48000 < start) continue
    const frame = data.frame + (first >> 1)
    tap.dispose()
    await pressed
    return { mix: (frame / 48000 - start) * 1000, hall: audioRuntime.airHeardAt?.() + frame / 48 - wall }
  }
}
globalThis.probe = { player, sampler, ended, send, record, heardAfter, begin: audioRuntime.activatePlayback }
document.body.inert = false
`

/** What stands ready in the page as `probe`. */
export interface MusicProbe {
  readonly player: PlayerService
  readonly sampler: SamplerService
  readonly ended: readonly string[]
  send(service: PlayerService | SamplerService, type: string, fields?: object): Promise<unknown>
  record(seconds: number): Promise<readonly number[]>
  heardAfter(press: () => Promise<unknown>): Promise<{ readonly mix: number; readonly hall: number }>
  begin(): Promise<void>
}

/** The studio's music player and sampler in a page, with these files as "/name". `sounding`: on the sound server's devices. */
export async function openMusicPage(files: Readonly<Record<string, Float32Array>>, { sounding = false } = {}) {
  const desk = await openOperatorPage(SCRIPT, { sounding })
  const waves = new Map(Object.entries(files).map(([name, samples]) => [`/${name}`, waveFile(samples)]))
  await desk.page.route('**/media/lyr-player/**', (route) => {
    const path = Buffer.from(route.request().url().split('/').at(-1) ?? '', 'base64url').toString()
    const file = waves.get(path) ?? Buffer.alloc(0)
    const start = Number(/bytes=(\d+)/.exec(route.request().headers()['range'] ?? '')?.[1] ?? 0)
    const headers = { 'Accept-Ranges': 'bytes', 'Content-Range': `bytes ${start}-${file.length - 1}/${file.length}` }
    return route.fulfill({ status: 206, headers, body: file.subarray(start), contentType: 'audio/wav' })
  })
  await desk.page.waitForFunction(() => 'probe' in globalThis)
  return desk
}
