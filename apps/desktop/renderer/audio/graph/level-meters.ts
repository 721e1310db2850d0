import type { AudioDestinationId } from '#contracts/audio/audio-destination.ts'
import type { MixerSources } from './mixer-sources.ts'
import type { Mixes } from './mixes.ts'
import { stopListening } from './stop-listening.ts'

/** The highest value of each channel lately, 0 to 1. */
export type StereoPeaks = readonly [left: number, right: number]

export interface LevelMeter<Reading = StereoPeaks> {
  /** Nothing when what was measured is gone. */
  read(): Reading | undefined
  dispose(): void
}

export interface CompositionMeterEntry {
  readonly gain: number
  readonly node?: AudioNode | undefined
  readonly stream?: MediaStream | undefined
  readonly sourceId?: string
  /** The source is the sound of an application. */
  readonly process?: boolean
}

const WINDOW = 2048

export const isSounding = (stream: MediaStream): boolean =>
  stream.getAudioTracks().some(({ readyState }) => readyState === 'live')

function peakOf(samples: Float32Array): number {
  let peak = 0
  for (const sample of samples) {
    const size = Math.abs(sample)
    if (size > peak && size < Infinity) peak = size
  }
  return Math.min(1, peak)
}

/** Measures a point of the mixer without changing what it carries. */
export function createPeakMeter(mixer: AudioContext, point: AudioNode, isValid: () => boolean = () => true): LevelMeter {
  const tap = new GainNode(mixer, { channelCount: 2, channelCountMode: 'explicit', channelInterpretation: 'speakers' })
  const splitter = mixer.createChannelSplitter(2)
  const analysers = [0, 1].map((channel) => {
    const analyser = new AnalyserNode(mixer, { fftSize: WINDOW })
    splitter.connect(analyser, channel)
    return { analyser, samples: new Float32Array(WINDOW) }
  })
  point.connect(tap).connect(splitter)
  let disposed = false

  function dispose(): void {
    if (disposed) return
    disposed = true
    stopListening(point, tap)
    splitter.disconnect()
  }

  return {
    read() {
      if (!disposed && !isValid()) dispose()
      if (disposed) return undefined
      const [left = 0, right = 0] = analysers.map(({ analyser, samples }) => {
        analyser.getFloatTimeDomainData(samples)
        return peakOf(samples)
      })
      return [left, right]
    },
    dispose,
  }
}

/** Keeps a chain running that nobody hears. */
export function createSilentTap(mixer: AudioContext, node: AudioNode): () => void {
  const tap = mixer.createGain()
  tap.gain.value = 0
  node.connect(tap).connect(mixer.destination)
  return () => {
    node.disconnect(tap)
    tap.disconnect()
  }
}

/** What the desk measures of the mixer. */
export function createLevelMeters(mixer: AudioContext, mixes: Mixes, sources: MixerSources) {
  const compositions = new Set<{ readonly dispose: () => void }>()

  function createCompositionMeter() {
    const sum = new GainNode(mixer, { channelCount: 2, channelCountMode: 'explicit' })
    const endTap = createSilentTap(mixer, sum)
    const meter = createPeakMeter(mixer, sum)
    const inputs = new Map<AudioNode | MediaStream, { readonly stage: GainNode; readonly source: AudioNode }>()
    let disposed = false

    function inputOf({ node, stream, sourceId = '', process }: CompositionMeterEntry): AudioNode | MediaStream | undefined {
      const own =
        node ?? (stream ? undefined : process ? sources.readProcessAudioNode(sourceId) : sources.entry(sourceId)?.sourceGain)
      return own ?? (stream && isSounding(stream) ? stream : undefined)
    }

    function unlink(key: AudioNode | MediaStream): void {
      const input = inputs.get(key)
      inputs.delete(key)
      if (input) stopListening(input.source, input.stage)
    }

    function link(key: AudioNode | MediaStream) {
      const source = key instanceof MediaStream ? mixer.createMediaStreamSource(key) : key
      const input = { source, stage: mixer.createGain() }
      source.connect(input.stage).connect(sum)
      inputs.set(key, input)
      return input
    }

    const composition = {
      update(entries: readonly CompositionMeterEntry[]): void {
        if (disposed) return
        const wanted = new Map<AudioNode | MediaStream, number>()
        for (const entry of entries) {
          const input = entry.gain > 0 ? inputOf(entry) : undefined
          if (input) wanted.set(input, (wanted.get(input) ?? 0) + entry.gain)
        }
        for (const key of [...inputs.keys()]) if (!wanted.has(key)) unlink(key)
        for (const [key, gain] of wanted) {
          const { stage } = inputs.get(key) ?? link(key)
          if (stage.gain.value !== gain) stage.gain.value = gain
        }
      },
      read: meter.read,
      dispose(): void {
        if (disposed) return
        disposed = true
        compositions.delete(composition)
        for (const key of [...inputs.keys()]) unlink(key)
        meter.dispose()
        endTap()
      },
    }
    compositions.add(composition)
    return composition
  }

  return {
    observeSourceLevel(sourceId: string): LevelMeter | undefined {
      const entry = sources.entry(sourceId)
      return entry && createPeakMeter(mixer, entry.sourceGain, () => entry.connected && sources.entry(sourceId) === entry)
    },
    observeProcessSourceLevel(id: string): LevelMeter | undefined {
      const node = sources.readProcessAudioNode(id)
      return node && createPeakMeter(mixer, node, () => sources.readProcessAudioNode(id) === node)
    },
    observeMaterialStream(stream: MediaStream): LevelMeter | undefined {
      if (!isSounding(stream)) return undefined
      const source = mixer.createMediaStreamSource(stream)
      const endTap = createSilentTap(mixer, source)
      const meter = createPeakMeter(mixer, source)
      return {
        read: meter.read,
        dispose() {
          meter.dispose()
          endTap()
        },
      }
    },
    createCompositionMeter,
    /** How loud a destination is on average. */
    observeDestinationLevel(destinationId: AudioDestinationId): LevelMeter<number> | undefined {
      if (!Object.hasOwn(mixes, destinationId)) return undefined
      const analyser = new AnalyserNode(mixer, { fftSize: WINDOW })
      const samples = new Float32Array(WINDOW)
      const { gain } = mixes[destinationId]
      gain.connect(analyser)
      let disposed = false
      return {
        read() {
          if (disposed) return undefined
          analyser.getFloatTimeDomainData(samples)
          return Math.sqrt(samples.reduce((sum, sample) => sum + sample * sample, 0) / WINDOW)
        },
        dispose() {
          if (disposed) return
          disposed = true
          gain.disconnect(analyser)
        },
      }
    },
    dispose: (): void => compositions.forEach((one) => one.dispose()),
  }
}
