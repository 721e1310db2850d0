import { AUDIO_COMMAND_TYPES } from '#contracts/audio/audio-command.ts'
import type { PlayerSet, PlayerTrack } from '#contracts/player/player-set.ts'
import { repeatedRange, trackOf } from '#domain/player/player-tracks.ts'
import { UNNAMED_TRACK } from '#domain/player/load-player-set.ts'
import type { AudioGraphPort, DecodedSound, PlayerDecoderPort } from '#ports/audio/audio-decoder.ts'

export interface PlayerSoundsOptions<Sound extends DecodedSound> {
  readonly decoder: PlayerDecoderPort<Sound>
  readonly audioGraph: AudioGraphPort
  readonly idFactory: () => string
  readonly now: () => string
}

/** The mixer takes no longer ones. */
const LONGEST_SOURCE_NAME = 256

/** The open files of the player, each a source of the mixer. */
export function createPlayerSounds<Sound extends DecodedSound>(options: PlayerSoundsOptions<Sound>) {
  const { decoder, audioGraph, idFactory, now } = options
  const open = new Map<string, Sound>()
  /** Their files went away meanwhile: what is open still plays, but is not begun anew. */
  const stale = new Set<string>()

  const send = (type: string, sourceId: string, fields: object = {}) =>
    audioGraph.handle({ type, commandId: idFactory(), createdAt: now(), sourceId, ...fields })
  const sourceOf = (trackId: string) => `player:${trackId}`

  async function release(trackId: string): Promise<void> {
    const sound = open.get(trackId)
    open.delete(trackId)
    stale.delete(trackId)
    if (!sound) return
    try {
      await send(AUDIO_COMMAND_TYPES.detach, sourceOf(trackId))
    } finally {
      await decoder.release(sound)
    }
  }

  async function prepare(track: PlayerTrack): Promise<Sound> {
    const { id, name, location, position, status } = track
    // A jump within what sounds is no new beginning.
    if (stale.has(id) && status !== 'playing') await release(id)
    const ready = open.get(id)
    if (ready) return ready
    const sound = await decoder.prepare(location, { trackId: id })
    open.set(id, sound)
    try {
      await send(AUDIO_COMMAND_TYPES.attach, sourceOf(id), {
        sourceKind: 'player',
        bus: 'player',
        name: name.trim().slice(0, LONGEST_SOURCE_NAME) || UNNAMED_TRACK,
      })
      if (position > 0) await decoder.seek(sound, sound.duration > 0 ? Math.min(position, sound.duration) : position)
      return sound
    } catch (error) {
      await release(id).catch(() => undefined)
      throw error
    }
  }

  return {
    prepare,
    release,
    of: (trackId: string): Sound | undefined => open.get(trackId),
    openIds: (): readonly string[] => [...open.keys()],
    /** Has each of them repeated or not, as the set is now. */
    async followLoops(set: PlayerSet): Promise<void> {
      for (const [trackId, sound] of open) {
        const track = trackOf(set, trackId)
        const part = track && repeatedRange(set, track)
        await decoder.setLoop(sound, part !== undefined, part)
      }
    },
    markStale(trackId: string): void {
      if (open.has(trackId)) stale.add(trackId)
    },
    setLevel: (trackId: string, level: number, durationMs = 0) =>
      send(AUDIO_COMMAND_TYPES.level, sourceOf(trackId), { level, durationMs }),
    /** In percent. */
    setVolume: (volume: number) => send(AUDIO_COMMAND_TYPES.level, 'player', { level: volume / 100 }),
  }
}
