import type { TestPage } from './frame-desk.ts'

/**
 * Stands in for the operator's page and its mixer: a tone for the first tenth of every second of the wall clock, sent by the
 * page's own encoder. The mixer counts its frames by that clock, so the tone is in time on the busiest machine.
 */
export const SOUNDING_PAGE: TestPage = {
  html: '',
  workers: ['apps/desktop/renderer/encoder/audio-encode-worker.ts'],
  script: `
import { createAudioEncoderController } from './apps/desktop/renderer/encoder/audio-encoder-controller.ts'
import { installRelays } from './apps/desktop/preload/relay.ts'

installRelays(link, [
  { channel: 'lyr2:stream:audio-port', type: 'lyr2-audio-encoder-port', ports: 'first' },
  { channel: 'lyr2:stream:audio-abort', type: 'lyr2-audio-source-abort', ports: 'none' },
])
const PACKET = 960
const wallUs = () => Math.round((performance.timeOrigin + performance.now()) * 1000)
const origin = wallUs()
const read = () => {
  const now = wallUs()
  return { frame: Math.round((now - origin) * 0.048), wallUs: now }
}

function packetFrom(frame) {
  const samples = new Float32Array(PACKET * 2)
  for (let i = 0; i < PACKET; i++) {
    const seconds = origin / 1e6 + (frame + i) / 48000
    if (seconds % 1 < 0.1) samples[i * 2] = samples[i * 2 + 1] = Math.sin(seconds * 2000 * Math.PI)
  }
  return new Uint8Array(samples.buffer)
}

async function prepareOutputPcm() {
  const { port1, port2 } = new MessageChannel()
  const start = read()
  let frame = start.frame
  let ended = false
  port2.onmessage = async ({ data: { type } }) => {
    if (type === 'finish') ended = true
    if (ended) return port2.postMessage({ type: 'end' })
    if (type !== 'pull') return port2.close()
    while (read().frame < frame + PACKET) await new Promise((resolve) => setTimeout(resolve, 5))
    const packet = packetFrom(frame)
    port2.postMessage({ type: 'pcm', frame, frames: PACKET, packet }, [packet.buffer])
    frame += PACKET
  }
  function subscribeClock(listener) {
    const timer = setInterval(() => listener(read()), 200)
    return () => clearInterval(timer)
  }
  return { ...start, port: port1, subscribeClock, dispose: () => port2.close() }
}

createAudioEncoderController({
  window,
  createWorker: () => new Worker(new URL('./audio-encode-worker.js', import.meta.url), { type: 'module' }),
  onError: (failure) => link.send('lyr2:stream:audio-source-error', failure),
  mixes: { activateProcessing: async () => {}, prepareOutputPcm },
})`,
}
