import { errorMessage } from '#contracts/core/coded-error.ts'
import { isMaterialSurface, type MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { AudioPresentation } from '#application/audio/audio-material-service.ts'
import type { AudioPlayer } from './audio-player.ts'

export interface AudioPreparationsOptions {
  readonly bridge: {
    subscribe<Message>(listener: (message: Message) => void): () => void
    acknowledge(answer: object): void
  }
  readonly createPlayer: (surface: MaterialSurface, materialId: string, location: string) => AudioPlayer
  readonly installed: (surface: MaterialSurface) => AudioPlayer | undefined
}

export interface PreparedSound {
  readonly surface: MaterialSurface
  readonly materialId: string
  readonly layer?: string | undefined
  readonly player: AudioPlayer
}

type Request =
  | { readonly type: 'release'; readonly token: string }
  | {
      readonly type: 'prepare'
      readonly token: string
      readonly materialId: string
      readonly surface: MaterialSurface
      readonly presentation: AudioPresentation
      readonly layer?: string
      readonly forceNew: boolean
    }

/** Loads sounds before a take needs them, silent, each under the token that the take will name. */
export function createAudioPreparations({ bridge, createPlayer, installed }: AudioPreparationsOptions) {
  const prepared = new Map<string, PreparedSound>()
  const running = new Set<Promise<void>>()

  function release(token: string): void {
    const sound = prepared.get(token)
    prepared.delete(token)
    if (!sound) return
    const { player, surface } = sound
    const isUsed = installed(surface) === player || [...prepared.values()].some((other) => other.player === player)
    if (!isUsed) player.release()
  }

  /** What is heard of a layer on air. A file that broke off is opened anew. */
  const heardIn = (surface: MaterialSurface, layer: string): AudioPlayer | undefined =>
    [...prepared.values()].find(
      (sound) => sound.surface === surface && sound.layer === layer && sound.player.isHeard() && !sound.player.element.error,
    )?.player

  async function prepare(request: Extract<Request, { type: 'prepare' }>): Promise<void> {
    const { token, materialId, surface, presentation, layer, forceNew } = request
    if (!isMaterialSurface(surface) || presentation?.kind !== 'audio') {
      bridge.acknowledge({ token, ok: false, message: 'AUDIO_PREPARATION_INVALID' })
      return
    }
    try {
      const present = layer === undefined ? installed(surface) : heardIn(surface, layer)
      const isReused = !forceNew && present?.materialId === materialId
      const player = isReused ? present : createPlayer(surface, materialId, presentation.location)
      const sound = { surface, materialId, layer, player }
      prepared.set(token, sound)
      const isWanted = () => prepared.get(token) === sound
      if (!isReused) player.setLoop(presentation.settings['loop'] === true)
      const binding = isReused
        ? undefined
        : player.bind(
            { ...presentation.settings, muted: true },
            { sourceId: `audio:${surface}:${materialId}:${token}`, staged: true },
          )
      await Promise.all([player.metadata, binding])
      if (!isWanted()) return
      await player.playable()
      if (isWanted()) bridge.acknowledge({ token, ok: true, ready: true, duration: player.duration() })
    } catch (error) {
      // Whoever let go of the token waits for no answer.
      if (prepared.has(token)) bridge.acknowledge({ token, ok: false, message: errorMessage(error) })
      release(token)
    }
  }

  const unsubscribe = bridge.subscribe((request: Request) => {
    if (request.type === 'release') release(request.token)
    else if (request.type === 'prepare') {
      const work = prepare(request).finally(() => running.delete(work))
      running.add(work)
    }
  })

  return {
    find: (token: string): PreparedSound | undefined => prepared.get(token),
    /** A prepared player belongs to its token, whoever installed it. */
    owns: (player: AudioPlayer): boolean => [...prepared.values()].some((sound) => sound.player === player),
    async dispose(): Promise<void> {
      unsubscribe()
      for (const token of [...prepared.keys()]) release(token)
      await Promise.all(running)
    },
  }
}

export type AudioPreparations = ReturnType<typeof createAudioPreparations>
