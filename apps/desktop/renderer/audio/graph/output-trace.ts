import type { AudioDestinationId } from '#contracts/audio/audio-destination.ts'
import type { AudioGraphState } from '#contracts/audio/audio-graph-state.ts'
import { errorMessage } from '#contracts/core/coded-error.ts'
import { DIRECTION_IDS, outputAudioDestination } from '#contracts/output/directions.ts'
import type { Mixes } from './mixes.ts'
import type { PhysicalOutputs } from './physical-outputs.ts'

export interface OutputTraceOptions {
  readonly window: Window
  readonly mixer: AudioContext
  readonly mixes: Mixes
  readonly outputs: Pick<PhysicalOutputs, 'carrier' | 'outputState'>
  readonly state: () => AudioGraphState | undefined
  readonly clockMode: (() => string) | undefined
  readonly receive: (record: object) => void
}

const TRACED: readonly AudioDestinationId[] = DIRECTION_IDS.map((id) => outputAudioDestination(id))
const SAMPLE_MS = 20
const BATCH = 25
const WINDOW = 1024
/** So quiet that it counts as silence. */
const FLOOR = 1e-16

const micro = (seconds: number) => Math.round(seconds * 1e6)

/** Writes down what reaches the devices, for the search for a fault in a running show. */
export function traceOutputs({ window, mixer, mixes, outputs, state, clockMode, receive }: OutputTraceOptions): () => void {
  const analysers = new Map<string, { readonly node: AudioNode; readonly analyser: AnalyserNode }>()
  const samples = new Float32Array(WINDOW)
  let batch: unknown[] = []

  const wallTime = (pageTime: number) => Math.round((window.performance.timeOrigin + pageTime) * 1000)

  function powerAt(point: string, node: AudioNode): number {
    let known = analysers.get(point)
    if (known?.node !== node) {
      known?.analyser.disconnect()
      known = { node, analyser: new AnalyserNode(node.context, { fftSize: WINDOW }) }
      node.connect(known.analyser)
      analysers.set(point, known)
    }
    known.analyser.getFloatTimeDomainData(samples)
    return samples.reduce((sum, sample) => sum + sample * sample, 0) / WINDOW
  }

  function levelOf(point: string, ...nodes: readonly AudioNode[]): number {
    const power = nodes.reduce((sum, node, way) => sum + powerAt(`${point}:${way}`, node), 0)
    return Math.round(100 * Math.log10(Math.max(FLOOR, power))) / 10
  }

  function sampleOf(id: AudioDestinationId, { routes }: AudioGraphState): readonly unknown[] {
    const { enabled } = routes[id]
    const carrier = outputs.carrier(id)
    const context = carrier?.context
    const stamp = context?.getOutputTimestamp()
    const statuses: Readonly<Record<string, { readonly status: string } | undefined>> = outputs.outputState()
    return [
      enabled ? (statuses[id]?.status ?? 'enabled') : 'disabled',
      enabled && mixer.state === 'running' ? levelOf(`mix:${id}`, mixes[id].gain) : null,
      enabled && carrier && context?.state === 'running' ? levelOf(`sink:${id}`, ...carrier.nodes) : null,
      context?.state ?? null,
      context ? micro(context.currentTime) : null,
      stamp?.contextTime === undefined ? null : micro(stamp.contextTime),
      stamp?.performanceTime === undefined ? null : wallTime(stamp.performanceTime),
      carrier ? 'media-stream' : null,
    ]
  }

  function flush(): void {
    if (batch.length === 0) return
    const clock = clockMode && { mixerClock: clockMode(), mixerBaseLatencyMs: mixer.baseLatency * 1000 }
    const record = { version: 1, outputs: TRACED, samples: batch, ...clock }
    batch = []
    try {
      receive(record)
    } catch {
      // A diagnosis never disturbs the show.
    }
  }

  function stop(): void {
    clearInterval(timer)
    for (const { node, analyser } of analysers.values()) node.disconnect(analyser)
    analysers.clear()
    flush()
  }

  const timer = setInterval(() => {
    const applied = state()
    if (!applied) return
    try {
      const now = [wallTime(window.performance.now()), micro(mixer.currentTime)]
      batch.push([...now, ...TRACED.map((id) => sampleOf(id, applied))])
      if (batch.length >= BATCH) flush()
    } catch (error) {
      stop()
      receive({ version: 1, error: errorMessage(error) })
    }
  }, SAMPLE_MS)
  return stop
}
