import { AUDIO_COMMAND_TYPES } from '#contracts/audio/audio-command.ts'
import { UNNAMED_PAD } from '#domain/sampler/pad-slots.ts'
import type { AudioGraphPort } from '#ports/audio/audio-decoder.ts'

export interface SamplerBusOptions {
  readonly audioGraph: AudioGraphPort
  readonly idFactory: () => string
  readonly now: () => string
}

/** The mixer takes no longer ones. */
const LONGEST_SOURCE_NAME = 256

/** The sampler's bus in the mixer, with a source for everything that may sound on it. */
export function createSamplerBus({ audioGraph, idFactory, now }: SamplerBusOptions) {
  const send = (type: string, sourceId: string, fields: object = {}) =>
    audioGraph.handle({ type, commandId: idFactory(), createdAt: now(), sourceId, ...fields })

  return {
    attach: (trackId: string, name: string) =>
      send(AUDIO_COMMAND_TYPES.attach, `sampler:${trackId}`, {
        sourceKind: 'sampler',
        bus: 'sampler',
        name: name.trim().slice(0, LONGEST_SOURCE_NAME) || UNNAMED_PAD,
      }),
    detach: (trackId: string) => send(AUDIO_COMMAND_TYPES.detach, `sampler:${trackId}`),
    /** In percent. */
    setVolume: (volume: number) => send(AUDIO_COMMAND_TYPES.level, 'sampler', { level: volume / 100 }),
  }
}

export type SamplerBus = ReturnType<typeof createSamplerBus>
