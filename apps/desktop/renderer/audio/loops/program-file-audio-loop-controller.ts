import type { LoopPcm } from '#contracts/audio/loop-pcm.ts'
import { settleOwners } from '#application/core/settle-owners.ts'
import type { AudioGraphController } from '../audio-graph-controller.ts'
import type { AudioGraphRuntime } from '../graph/audio-graph-runtime.ts'
import type { SoundSettings } from '../graph-sources.ts'
import {
  createPhysicalFileAudioLoop,
  type PhysicalFileAudioLoop,
  type PhysicalFileAudioLoopOptions,
} from './physical-file-audio-loop.ts'

/** What the main process asks for the sound of a film that repeats on Program. */
export type ProgramFileLoopRequest =
  | {
      readonly action: 'prepare'
      readonly sourceId: string
      readonly materialId: string
      readonly descriptor: LoopPcm
      readonly position?: number
    }
  | {
      readonly action: 'apply'
      readonly sourceId: string
      readonly active: boolean
      readonly playing: boolean
      readonly settings: SoundSettings
      readonly position?: number
      readonly positionTime?: number
      readonly restart?: boolean
      readonly requireAudible?: boolean
      /** The decoder that showed the same film until now. */
      readonly handoverSourceId?: string | null
    }
  | { readonly action: 'release'; readonly sourceId: string }

export interface ProgramFileAudioLoopOptions extends Pick<PhysicalFileAudioLoopOptions, 'window' | 'read' | 'whenDue'> {
  readonly runtime: Pick<AudioGraphRuntime, 'getProcessingContext' | 'activateProcessing'>
  readonly graph: Pick<AudioGraphController, 'attachProgramFileLoop' | 'setProgramFileLoop' | 'detachProgramFileLoop'>
  readonly onFailure: (sourceId: string, error: unknown) => void
  readonly onStarted: (sourceId: string, materialId: string) => void
  readonly onHandover: (fromSourceId: string, toSourceId: string, startAt: number) => void
}

interface Entry {
  readonly player: PhysicalFileAudioLoop
  readonly descriptor: LoopPcm
  readonly materialId: string
  attached: boolean
}

/** Plays the sound of films that repeat on Program, and hands it over without a gap when another decoder shows them. */
export function createProgramFileAudioLoopController(options: ProgramFileAudioLoopOptions) {
  const { window, read, whenDue, runtime, graph, onFailure, onStarted, onHandover } = options
  const entries = new Map<string, Entry>()

  async function release(sourceId: string): Promise<void> {
    const entry = entries.get(sourceId)
    if (!entry) return
    entries.delete(sourceId)
    await entry.player.dispose()
    if (entry.attached) await graph.detachProgramFileLoop(sourceId)
  }

  async function prepare(request: Extract<ProgramFileLoopRequest, { action: 'prepare' }>): Promise<void> {
    const { sourceId, materialId, descriptor, position = 0 } = request
    if (entries.has(sourceId)) throw new Error('PROGRAM_AUDIO_LOOP_ALREADY_PREPARED')
    const player = createPhysicalFileAudioLoop({
      context: runtime.getProcessingContext(),
      window,
      descriptor,
      read,
      whenDue,
      onError(error) {
        if (entries.get(sourceId)?.player === player) onFailure(sourceId, error)
      },
    })
    entries.set(sourceId, { player, descriptor, materialId, attached: false })
    try {
      await player.prepare({ start: 0, end: descriptor.frames / descriptor.sampleRate, position })
    } catch (error) {
      await release(sourceId)
      throw error
    }
  }

  async function start(entry: Entry, request: Extract<ProgramFileLoopRequest, { action: 'apply' }>): Promise<void> {
    const { sourceId, position = 0, positionTime, handoverSourceId, restart, requireAudible } = request
    const { player, descriptor, materialId } = entry
    const other = entries.get(handoverSourceId ?? '')
    const partner = other?.materialId === materialId ? other.player : undefined
    try {
      if (!player.isPlaying() || restart) {
        await runtime.activateProcessing()
        const end = descriptor.frames / descriptor.sampleRate
        const started = await player.play({ start: 0, end, position, positionTime, handoverFrom: partner })
        onStarted(sourceId, materialId)
        if (started?.paired && handoverSourceId) onHandover(handoverSourceId, sourceId, started.startAt)
      }
      if (requireAudible) await player.waitForStart()
    } catch (error) {
      partner?.cancelHandover()
      throw error
    }
  }

  async function apply(request: Extract<ProgramFileLoopRequest, { action: 'apply' }>): Promise<void> {
    const { sourceId, active, playing, settings, restart } = request
    const entry = entries.get(sourceId)
    if (!entry) throw new Error('PROGRAM_AUDIO_LOOP_NOT_PREPARED')
    const { player, materialId } = entry
    const isHeard = active && playing
    if (active && !entry.attached) {
      await graph.attachProgramFileLoop(sourceId, materialId, player.output)
      entry.attached = true
    }
    if (!isHeard) player.pause()
    if (entry.attached) await graph.setProgramFileLoop(sourceId, settings, isHeard)
    if (!isHeard) return
    // What was to make room for another decoder stays on air after all.
    if (player.isPlaying() && !restart) player.cancelHandover()
    await start(entry, request)
  }

  return Object.freeze({
    async handle(command: unknown): Promise<void> {
      const request = command as ProgramFileLoopRequest
      if (request.action === 'prepare') await prepare(request)
      else if (request.action === 'release') await release(request.sourceId)
      else if (request.action === 'apply') await apply(request)
      else throw new Error('PROGRAM_AUDIO_LOOP_ACTION_INVALID')
    },
    dispose: () =>
      settleOwners(
        [...entries.keys()].map((sourceId) => () => release(sourceId)),
        'Не удалось отключить звук зацикленных видео.',
      ),
  })
}

export type ProgramFileAudioLoopController = ReturnType<typeof createProgramFileAudioLoopController>
