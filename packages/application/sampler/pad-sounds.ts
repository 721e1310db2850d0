import { errorMessage } from '#contracts/core/coded-error.ts'
import type { SamplerSlot } from '#contracts/sampler/sampler-set.ts'
import { readySlot, type PadAssignment } from '#domain/sampler/pad-slots.ts'
import { emptySlot, trackOf, type Pad } from '#domain/sampler/sampler-banks.ts'
import type { DecodedSound, PadDecoderPort } from '#ports/audio/audio-decoder.ts'
import type { SamplerBus } from './sampler-bus.ts'
import type { SamplerEvent, SamplerNews } from './sampler-event.ts'

export interface PadSoundsOptions<Sound extends DecodedSound> {
  readonly decoder: PadDecoderPort<Sound>
  readonly bus: Pick<SamplerBus, 'attach' | 'detach'>
  readonly publish: (news: SamplerNews) => SamplerEvent
  /** Fails once the sampler is closed. */
  readonly assertOpen: () => void
}

/** The open files of the pads, each a source of the mixer. */
export function createPadSounds<Sound extends DecodedSound>({ decoder, bus, publish, assertOpen }: PadSoundsOptions<Sound>) {
  const open = new Map<string, Sound>()
  /** Replaced, but not closed: tried once more at the end. */
  const retired = new Set<Sound>()

  async function retire(sound: Sound): Promise<void> {
    retired.add(sound)
    try {
      await decoder.stop(sound)
      await decoder.release(sound)
      retired.delete(sound)
    } catch (error) {
      publish({ type: 'sampler.failed.v1', message: errorMessage(error), code: 'SAMPLER_RETIRED_RESOURCE_PENDING' })
    }
  }

  async function putBack(trackId: string, sound: Sound, previous: Sound | undefined, failure: unknown): Promise<void> {
    try {
      await decoder.release(sound)
      await (previous ? decoder.bind?.(previous) : bus.detach(trackId))
    } catch (second) {
      const all = new AggregateError([failure, second], 'Не удалось восстановить прежний сэмпл.', { cause: failure })
      throw Object.assign(all, { code: 'SAMPLER_REPLACEMENT_ROLLBACK_FAILED' })
    }
  }

  return {
    of: (pad: Pad): Sound | undefined => open.get(trackOf(pad)),

    /** Opens the file and lets the pad sound like it from now on. When that fails the pad stays as it was. */
    async prepare(pad: Pad, assignment: PadAssignment): Promise<SamplerSlot> {
      const trackId = trackOf(pad)
      const sound = await decoder.prepare(assignment.location, { trackId, deferBinding: true })
      const previous = open.get(trackId)
      const slot = readySlot(pad.slotId, assignment, sound)
      try {
        assertOpen()
        await bus.attach(trackId, slot.name)
        await decoder.bind?.(sound)
        // It waits where it will begin.
        if (slot.start > 0) await decoder.seek(sound, slot.start)
      } catch (failure) {
        await putBack(trackId, sound, previous, failure)
        throw failure
      }
      open.set(trackId, sound)
      if (previous) await retire(previous)
      return slot
    },

    async play(pad: Pad, { start, end, duration }: SamplerSlot): Promise<void> {
      const sound = open.get(trackOf(pad))
      if (!sound) throw emptySlot()
      await decoder.stop(sound)
      if (decoder.playRange) await decoder.playRange(sound, start, end || duration)
      else {
        if (start > 0) await decoder.seek(sound, start)
        await decoder.play(sound)
      }
    },

    /** When that fails the file stays open. */
    async close(pad: Pad): Promise<void> {
      const trackId = trackOf(pad)
      const sound = open.get(trackId)
      if (!sound) return
      await bus.detach(trackId)
      await decoder.release(sound)
      open.delete(trackId)
    },

    /** Closes what was opened for a pad that there won't be. */
    async discard(pad: Pad): Promise<void> {
      const trackId = trackOf(pad)
      const sound = open.get(trackId)
      open.delete(trackId)
      if (sound) await Promise.allSettled([bus.detach(trackId), decoder.release(sound)])
    },

    unreleased: (): readonly Sound[] => [...retired],
  }
}
