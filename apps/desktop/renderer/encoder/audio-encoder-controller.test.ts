import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AudioSourceEnd } from '#contracts/media/audio-source-protocol.ts'
import type { EncodedDestination } from '#contracts/media/encoded-destination.ts'
import type { AudioWorkerMessage } from './audio-encode-worker.ts'
import { createAudioEncoderController } from './audio-encoder-controller.ts'

const stopped: AudioSourceEnd = { destination: 'stream', ok: true, cancelled: false, packets: 0, frames: 0 }

/** Milliseconds by which the time of day was corrected since the page was opened. */
const CORRECTION = 600_000
beforeEach(() => {
  vi.spyOn(performance, 'now').mockReturnValue(0)
  vi.spyOn(Date, 'now').mockReturnValue(performance.timeOrigin + CORRECTION)
})
afterEach(() => void vi.restoreAllMocks())

function setUp({ prepare = async (): Promise<void> => {} } = {}) {
  const window = new EventTarget() as Window
  const release = vi.fn()
  const onError = vi.fn()
  const workers: { onmessage?: (event: { data: AudioSourceEnd }) => void; readonly orders: string[]; ended: boolean }[] = []
  const controller = createAudioEncoderController({
    window,
    onError,
    mixes: {
      activateProcessing: async () => {},
      startDestinationClock: () => undefined,
      getDestinationStream: () => undefined,
      async prepareOutputPcm() {
        await prepare()
        return { port: {} as MessagePort, frame: 480, wallUs: 2_000, dispose: release }
      },
    },
    createWorker() {
      const worker: (typeof workers)[number] = { orders: [], ended: false }
      workers.push(worker)
      return Object.assign(worker, {
        postMessage(order: AudioWorkerMessage) {
          worker.orders.push(order.type === 'start' ? `${order.destination} ${JSON.stringify(order)}` : order.type)
          if (order.type === 'stop') worker.onmessage?.({ data: stopped })
        },
        terminate: () => (worker.ended = true),
      }) as unknown as Worker
    },
  })

  async function say(data: object, port?: object): Promise<void> {
    window.dispatchEvent(Object.assign(new Event('message'), { source: window, data, ports: port ? [port] : [] }))
    await new Promise((resolve) => setImmediate(resolve))
  }
  async function ask(sourceId: string, destination: EncodedDestination = 'stream') {
    const port = { postMessage: vi.fn(), close: vi.fn() }
    const clock = { tickUs: 10_000, wallUs: CORRECTION * 1000 + 1_000 }
    await say({ type: 'lyr2-audio-encoder-port', destination, sourceId, preparationTimeoutMs: 15_000, clock }, port)
    return port
  }
  const drop = (sourceId: string) => say({ type: 'lyr2-audio-source-abort', destination: 'stream', sourceId })
  return { controller, workers, release, onError, ask, drop }
}

test('each output has one source: the newest', async () => {
  let prepared = () => {}
  const { controller, workers, release, ask } = setUp({ prepare: () => new Promise<void>((resolve) => (prepared = resolve)) })
  const first = await ask('a')
  const late = prepared
  await ask('b')
  expect(first.close).toHaveBeenCalled()
  late()
  prepared()
  await ask('c', 'record')
  prepared()
  await expect.poll(() => workers.length).toBe(2)
  // The mix that was made ready for the first one is given back.
  expect(release).toHaveBeenCalledTimes(1)
  // The mixer's frame 480 was there one millisecond after the clocks were read.
  expect(workers[0]?.orders[0]).toContain('"referenceFrame":480,"referenceUs":11000')

  await ask('d')
  prepared()
  await expect.poll(() => workers.length).toBe(3)
  expect(workers.map(({ ended }) => ended)).toEqual([true, false, false])
  await controller.dispose()
  expect(workers.every(({ ended, orders }) => ended && orders.at(-1) === 'stop')).toBe(true)
})

test('a source is dropped by its name, and no other', async () => {
  const { controller, workers, ask, drop } = setUp()
  await ask('a')
  await drop('b')
  expect(workers[0]?.ended).toBe(false)
  await drop('a')
  expect(workers[0]).toMatchObject({ ended: true, orders: [expect.stringContaining('stream')] })
  expect(controller.diagnostics()).toEqual({ activeDestinations: [], ownedSources: 0, pendingStarts: 0, closing: 0 })
})

test('a mix that can not be had is reported on both ways', async () => {
  const { onError, ask } = setUp({ prepare: () => Promise.reject(new Error('OUTPUT_PCM_CLOCK_UNAVAILABLE')) })
  const port = await ask('a')
  const message = 'OUTPUT_PCM_CLOCK_UNAVAILABLE'
  expect(port.postMessage.mock.calls).toEqual([[{ type: 'audio-error', destination: 'stream', message }]])
  expect(port.close).toHaveBeenCalled()
  expect(onError.mock.calls).toEqual([[{ sourceId: 'a', destination: 'stream', message, code: 'AUDIO_SOURCE_START_FAILED' }]])
})
