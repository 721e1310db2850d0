/*
 * Plays a part of a pad's file through a mixer source of its own, so the pad can sound at the same
 * time. Accepting a wish aborts the one before it at once and returns a job, which the caller runs
 * when its turn comes. The job ends what was heard before, opens the file afresh, attaches and
 * binds it, then plays the range. What is heard is kept in one variable, which both the ending and
 * the state query read; a wish overtaken on the way ends in a cancelled event, not an error.
 */
import { codedError } from '#contracts/core/coded-error.ts'
import type { SamplerSlot } from '#contracts/sampler/sampler-set.ts'
import type { Pad } from '#domain/sampler/sampler-banks.ts'
import type { DecodedSound, PadDecoderPort } from '#ports/audio/audio-decoder.ts'
import type { SamplerBus } from './sampler-bus.ts'
import type { SamplerEvent, SamplerNews } from './sampler-event.ts'

export interface SamplerAuditionOptions<Sound extends DecodedSound> {
  readonly decoder: PadDecoderPort<Sound>
  readonly bus: Pick<SamplerBus, 'attach' | 'detach'>
  readonly publish: (news: SamplerNews) => SamplerEvent
  readonly initialize: () => Promise<unknown>
  /** Fails once the sampler is closed. */
  readonly assertOpen: () => void
  /** Fails for a pad without a file. */
  readonly slotOf: (pad: Pad) => Promise<SamplerSlot>
}

interface Audition<Sound> extends Pad {
  readonly sound: Sound
  readonly trackId: string
  readonly start: number
  readonly end: number
}

/** Lets the editor of pads hear a part of a file beside the pad itself. Only the newest wish counts. */
export function createSamplerAudition<Sound extends DecodedSound>(options: SamplerAuditionOptions<Sound>) {
  const { decoder, bus, publish, initialize, assertOpen, slotOf } = options
  let current: Audition<Sound> | undefined
  let wish = new AbortController()

  // Only the signal changes here; a sound already playing goes on until `end` is run.
  function cancel(): AbortSignal {
    wish.abort()
    wish = new AbortController()
    return wish.signal
  }

  async function end(): Promise<void> {
    const ending = current
    if (!ending) return
    await decoder.stop(ending.sound)
    await bus.detach(ending.trackId)
    await decoder.release(ending.sound)
    // Forgotten only once it is released, so after a failure the next call tries again. The
    // comparison keeps an audition that has taken its place during the awaits.
    if (current === ending) current = undefined
  }

  async function play(pad: Pad, from: number, to: number, signal: AbortSignal): Promise<SamplerEvent> {
    await end()
    const { location, name } = await slotOf(pad)
    // Stands where a slot id would, which gives each bank one editor source apart from those of
    // its pads.
    const trackId = `${pad.bankId}:__editor__`
    const assertWanted = () => {
      if (signal.aborted) throw codedError('SAMPLER_PREVIEW_CANCELLED', 'Прослушивание отменено.')
    }
    let sound: Sound | undefined
    try {
      await initialize()
      sound = await decoder.prepare(location, { trackId, deferBinding: true, signal })
      assertWanted()
      if (!decoder.playRange) throw codedError('SAMPLER_RANGE_UNSUPPORTED', 'Исполнитель не поддерживает диапазон сэмпла.')
      await bus.attach(trackId, `${name} — прослушивание`)
      await decoder.bind?.(sound)
      // Asked again because a newer wish may have come while the mixer was attaching and binding.
      assertWanted()
      // With a sound of 10 seconds, 1 to 30 becomes 1 to 10, and 4 to 2 becomes the empty range 4
      // to 4.
      const start = Math.min(sound.duration, Math.max(0, from))
      current = { ...pad, sound, trackId, start, end: Math.min(sound.duration, Math.max(start, to)) }
      await decoder.playRange(sound, start, current.end)
      return publish({ type: 'sampler.preview.started.v1', ...pad, start, end: current.end })
    } catch (error) {
      if (sound) {
        if (current?.sound === sound) current = undefined
        // Waits for both without throwing, so the caller gets the first error.
        await Promise.allSettled([decoder.release(sound), bus.detach(trackId)])
      }
      throw error
    }
  }

  return {
    end,
    /** Whatever is being prepared is not wanted any more. */
    cancel,
    /** Takes a new wish at once, and answers what to do when its turn has come. */
    accept(pad: Pad, from: number, to: number): () => Promise<SamplerEvent> {
      const signal = cancel()
      return async () => {
        const cancelled = () => publish({ type: 'sampler.preview.cancelled.v1', slotId: pad.slotId })
        if (signal.aborted) return cancelled()
        assertOpen()
        try {
          return await play(pad, from, to, signal)
        } catch (error) {
          // Whatever failed after the abort counts as cancelled.
          if (signal.aborted) return cancelled()
          throw error
        }
      }
    },
    state() {
      if (!current) return null
      const { bankId, slotId, start, end: last, sound } = current
      const state = decoder.getState?.(sound) ?? { position: null, duration: sound.duration, playing: false }
      return { bankId, slotId, start, end: last, ...state }
    },
  }
}
