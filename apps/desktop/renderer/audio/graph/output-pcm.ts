import type { EncodedDestination } from '#contracts/media/encoded-destination.ts'
import type { MixerClockReading, OutputPcmTap } from '../../encoder/output-pcm-tap.ts'
import { SAMPLE_RATE } from './device-context.ts'
import { loadProcessor } from './graph-modules.ts'
import type { Mixes } from './mixes.ts'

export interface OutputPcmOptions {
  readonly window: Window
  readonly mixer: AudioContext
  readonly mixes: Mixes
  /** By the page's clock, when the pictures are due that belong to the beginning of the graph's time. */
  readonly whenDue: () => number | undefined
}

/** From the moment when a picture is due to its way into the encoder. */
const PICTURE_MS = 20

/** Milliseconds. No way to the ear is so long: a device that tells of more has stood still, and would cost recordings their sound. */
const LONGEST_WAY = 2000

const CLOCK_MS = 200

/** The mixes of recording and stream on their way out of the page. */
export function createOutputPcm({ window, mixer, mixes, whenDue }: OutputPcmOptions) {
  const listeners = new Set<(reading: MixerClockReading) => void>()
  let timer: ReturnType<typeof setInterval> | undefined

  function readClock(): MixerClockReading {
    const { currentTime } = mixer
    const { timeOrigin } = window.performance
    const begin = whenDue()
    const now = timeOrigin + window.performance.now()
    const due = begin === undefined ? now : begin + currentTime * 1000 + PICTURE_MS
    const wall = Math.abs(due - now) < LONGEST_WAY ? due : now
    return { frame: Math.round(currentTime * SAMPLE_RATE), wallUs: Math.round(wall * 1000) }
  }

  function subscribeClock(listener: (reading: MixerClockReading) => void): () => void {
    listeners.add(listener)
    timer ??= setInterval(() => {
      const reading = readClock()
      for (const one of [...listeners]) one(reading)
    }, CLOCK_MS)
    return () => {
      listeners.delete(listener)
      if (listeners.size === 0) stopClock()
    }
  }

  function stopClock(): void {
    clearInterval(timer)
    timer = undefined
  }

  return {
    async prepareOutputPcm(destination: EncodedDestination): Promise<OutputPcmTap> {
      if (!Object.hasOwn(mixes, destination) || mixer.sampleRate !== SAMPLE_RATE) throw new Error('OUTPUT_PCM_CLOCK_UNAVAILABLE')
      await loadProcessor(mixer, 'output-pcm')
      const tap = new AudioWorkletNode(mixer, 'lyr-output-pcm', {
        numberOfInputs: 1,
        numberOfOutputs: 1,
        outputChannelCount: [1],
        channelCount: 2,
        channelCountMode: 'explicit',
        channelInterpretation: 'speakers',
      })
      const { port1, port2 } = new MessageChannel()
      tap.port.postMessage({ type: 'connect', port: port2 }, [port2])
      const start = readClock()
      const { gain } = mixes[destination]
      gain.connect(tap).connect(mixer.destination)
      let disposed = false
      return {
        port: port1,
        ...start,
        subscribeClock,
        dispose() {
          if (disposed) return
          disposed = true
          gain.disconnect(tap)
          tap.disconnect()
          tap.port.postMessage({ type: 'dispose' })
          tap.port.close()
        },
      }
    },
    startDestinationClock(destination: EncodedDestination): (() => void) | undefined {
      if (!['record', 'stream'].includes(destination)) return undefined
      const silence = new ConstantSourceNode(mixer, { offset: 0 })
      silence.connect(mixes[destination].output)
      silence.start()
      return () => {
        silence.stop()
        silence.disconnect()
      }
    },
    dispose(): void {
      stopClock()
      listeners.clear()
    },
  }
}
