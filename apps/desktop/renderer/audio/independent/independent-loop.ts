import type { AudioGraphRuntime } from '../graph/audio-graph-runtime.ts'
import type { FileLoop } from '../loops/open-file-loop.ts'
import type { IndependentSource } from './independent-source.ts'
import { rangeOf, type Sounding } from './sounding.ts'

export interface IndependentLoopOptions {
  readonly runtime: Pick<AudioGraphRuntime, 'bindAudioNode' | 'unbindMediaElement' | 'earlySong'>
  readonly source: IndependentSource
}

interface OpenedLoop {
  readonly samples: FileLoop
  /** Of the material. */
  readonly id: string
  /** Gives the samples back. */
  readonly ending: AbortController
  /** When what is heard began, as it was told; nothing while it rests. */
  startedAt?: number | undefined
}

/** Plays what repeats as samples under a source of the mixer: without a hole where it begins anew. */
export function createIndependentLoop({ runtime, source }: IndependentLoopOptions) {
  let opened: OpenedLoop | undefined

  async function remove(): Promise<void> {
    if (!opened) return
    const { samples, ending } = opened
    opened = undefined
    await samples.dispose()
    runtime.unbindMediaElement(source.key, { node: samples.output })
    try {
      await source.detach()
    } finally {
      ending.abort()
    }
  }

  /** It is at this place now, and heard as soon as it is read. Where that takes longer than what was read, it begins late. */
  async function moveTo(record: Sounding, place: number): Promise<void> {
    if (!opened) return
    const { samples } = opened
    const { start, end: last, loop } = rangeOf(record)
    const end = Math.min(samples.length, last)
    const position = loop ? start + ((place - start) % (end - start)) : place
    const range = { start, end, position, isLast: !loop }
    await samples.play(range, { joins: true }).catch(() => samples.play(range))
  }

  return {
    opened: (): Readonly<OpenedLoop> | undefined => opened,
    async put(record: Sounding, samples: FileLoop, ending: AbortController): Promise<void> {
      opened = { samples, id: record.id, ending }
      try {
        await source.attach(record)
        // A film is heard with its picture.
        const early = record.kind === 'video' ? undefined : runtime.earlySong(samples.output)
        runtime.bindAudioNode(source.key, samples.output, early)
      } catch (error) {
        await remove()
        throw error
      }
    },
    async play(record: Sounding, place: number): Promise<void> {
      const own = opened
      await moveTo(record, place)
      if (own) own.startedAt = record.startedAt
    },
    moveTo,
    async rest(): Promise<void> {
      if (!opened) return
      opened.samples.pause()
      opened.startedAt = undefined
      await source.mute(true)
    },
    remove,
  }
}
