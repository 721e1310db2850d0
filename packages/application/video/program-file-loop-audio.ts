import type { LoopPcm } from '#contracts/audio/loop-pcm.ts'
import type { FileLoopCommand } from '#contracts/scene/scene-audio-transaction.ts'
import type { FilmLoop, FilmLoops, FilmLoopState } from '#ports/video/decoder-process.ts'

export interface ProgramFileLoopAudioOptions {
  /** Decodes the sound of a file as long as a lease of that name is open. */
  readonly cache: {
    open(location: string, duration: number, leaseId: string): Promise<LoopPcm>
    close(leaseId: string): Promise<unknown>
  }
  /** Has the operator's page do it; resolves once it has. */
  readonly renderer: (command: FileLoopCommand & Readonly<Record<string, unknown>>) => Promise<unknown>
}

/** Has the page play the sound of films that repeat on Program: it knows no seam, and goes on from one decoder to the next. */
export function createProgramFileLoopAudio({ cache, renderer }: ProgramFileLoopAudioOptions) {
  const held = new Map<string, { asked: boolean }>()

  async function release(sourceId: string): Promise<void> {
    const loop = held.get(sourceId)
    if (!loop) return
    held.delete(sourceId)
    try {
      if (loop.asked) await renderer({ action: 'release', sourceId })
    } finally {
      await cache.close(sourceId)
    }
  }

  return Object.freeze({
    async prepare({ sourceId, materialId, location, duration, position }: FilmLoop): Promise<void> {
      if (held.has(sourceId)) throw new Error('PROGRAM_AUDIO_LOOP_ALREADY_PREPARED')
      const loop = { asked: false }
      held.set(sourceId, loop)
      try {
        const descriptor = await cache.open(location, duration, sourceId)
        if (held.get(sourceId) !== loop) throw new Error('PROGRAM_AUDIO_LOOP_CANCELLED')
        loop.asked = true
        await renderer({ action: 'prepare', sourceId, materialId, descriptor, position })
      } catch (error) {
        if (held.get(sourceId) === loop) await release(sourceId).catch(() => undefined)
        throw error
      }
    },
    set: (state: FilmLoopState) => renderer({ action: 'apply', ...state }),
    release,
    owns: (sourceId: string): boolean => held.has(sourceId),
  } satisfies FilmLoops & { owns: unknown })
}

export type ProgramFileLoopAudio = ReturnType<typeof createProgramFileLoopAudio>
