import { createBeat } from '#application/core/beat.ts'
import { createSignalLine } from './signal-line.ts'

export interface ConferenceMeterOptions {
  readonly document: Document
  readonly context: () => AudioContext
  /** The mix that is measured. */
  readonly stream: () => MediaStream | null
  readonly isSending: () => boolean
  readonly isVisible: () => boolean
}

const TICK_MS = 100
const WINDOW = 2048
/** What is left of a loud moment after each look. */
const HELD = 0.8
const SILENCE = 0.00001

export const levelText = (level: number): string => (level > SILENCE ? `${(20 * Math.log10(level)).toFixed(1)} дБ` : '−∞ дБ')

/** How loud the mix of the video call is right now. It measures only while somebody looks. */
export function createConferenceMeter({ document, context, stream, isSending, isVisible }: ConferenceMeterOptions) {
  const line = createSignalLine(document, 'Уровень сигнала')
  line.tell('Нет сигнала')
  const samples = new Float32Array(WINDOW)
  let nodes: { readonly source: AudioNode; readonly analyser: AnalyserNode } | undefined
  let held = 0

  function release(): void {
    nodes?.source.disconnect()
    nodes?.analyser.disconnect()
    nodes = undefined
    held = 0
  }

  function show(level: number, words: string): void {
    line.show(level)
    line.tell(words)
  }

  function open(): typeof nodes {
    const mix = stream()
    if (!mix) return undefined
    const graph = context()
    const source = graph.createMediaStreamSource(mix)
    const analyser = new AnalyserNode(graph, { fftSize: WINDOW })
    source.connect(analyser)
    return { source, analyser }
  }

  function look(): void {
    if (!isVisible() || !isSending()) {
      release()
      return show(0, isSending() ? 'Настройки скрыты' : 'Отправка выключена')
    }
    try {
      nodes ??= open()
      if (!nodes) return
      nodes.analyser.getFloatTimeDomainData(samples)
      const power = samples.reduce((sum, sample) => sum + sample * sample, 0) / WINDOW
      held = Math.max(Math.sqrt(power), held * HELD)
      show(held, levelText(held))
    } catch {
      release()
      show(0, 'Измерение недоступно')
    }
  }
  const beat = createBeat(look)

  return {
    root: line.root,
    /** To be called when it comes into sight and when it leaves it. */
    follow(): void {
      look()
      beat.keep(isVisible() ? TICK_MS : 0)
    },
    dispose(): void {
      beat.keep(0)
      release()
    },
  }
}
