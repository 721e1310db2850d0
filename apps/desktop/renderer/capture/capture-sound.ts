import type { PreparedCaptureSound } from '#contracts/capture/capture-preparation.ts'
import { captureSourceOf } from '#contracts/capture/capture-source.ts'
import { errorCode } from '#contracts/core/coded-error.ts'
import type { Material } from '#contracts/project/project-document.ts'
import type { PhysicalAudioNotice } from '#application/output/physical-audio-notices.ts'
import type { AudioGraphController } from '../audio/audio-graph-controller.ts'
import { reportRuntimeError } from '../toolkit/runtime-error.ts'
import { hasOwnSound, liveSounds, type AcquiredCapture } from './acquired-capture.ts'
import { stopTracks } from './camera-modes.ts'
import type { CaptureSoundPlace } from './capture-preparation-controller.ts'
import { openMicrophone } from './open-microphone.ts'

export interface CaptureSoundOptions {
  readonly document: Document
  readonly mediaDevices: MediaDevices
  readonly graph: Pick<
    AudioGraphController,
    'prepareCaptureStream' | 'releasePreparedCapture' | 'bindCaptureStream' | 'releaseCapture'
  >
  readonly materials: ReadonlyMap<string, Material>
  readonly findCapture: (materialId: string) => AcquiredCapture | undefined
  readonly acquire: (material: Material) => Promise<AcquiredCapture>
  readonly epoch: () => number
  readonly subscribeOutputs: (listener: (notice: PhysicalAudioNotice) => void) => () => void
}

export interface SoloSound {
  readonly stream: MediaStream
  release(): void
}

const SILENCE_DB = -90

/** The sound of cameras and cards on its way into the mixer. */
export function createCaptureSound({
  document,
  mediaDevices,
  graph,
  materials,
  findCapture,
  acquire,
  epoch,
  subscribeOutputs,
}: CaptureSoundOptions) {
  const generations = new Map<string, number>()
  /** What further outputs show without its sound, because the source was away. */
  const silent = new Map<string, Material>()
  let closed = false

  async function prepare(
    material: Material,
    { stream }: AcquiredCapture,
    { surface, token, compositionLayer }: CaptureSoundPlace,
  ): Promise<PreparedCaptureSound> {
    if (surface !== 'program' && surface !== 'stream-program') return {}
    if (compositionLayer?.gainDb === SILENCE_DB) return {}
    if (!stream || (liveSounds(stream).length === 0 && !hasOwnSound(material))) return {}
    const place = { surface, token, ...(compositionLayer && { compositionLayer }) }
    return graph.prepareCaptureStream(material.id, stream, material.settings, place)
  }

  async function followOutput(key: string, material: Material | null): Promise<void> {
    const generation = (generations.get(key) ?? 0) + 1
    generations.set(key, generation)
    silent.delete(key)
    const isCurrent = () => !closed && generations.get(key) === generation
    const release = () => graph.releaseCapture(null, { surface: key })
    if (material?.kind !== 'capture' || captureSourceOf(material).captureKind !== 'device') return release()
    const { stream } = await acquire(material).catch((error: unknown) => {
      if (isCurrent()) silent.set(key, material)
      throw error
    })
    if (!isCurrent()) return
    if (!stream || (stream.getAudioTracks().length === 0 && !hasOwnSound(material))) return release()
    const { name, settings } = material
    await graph.bindCaptureStream(material.id, stream, { ...settings, name }, { surface: key })
  }

  function follow(key: string, material: Material | null): void {
    followOutput(key, material).catch((error: unknown) =>
      reportRuntimeError(document, {
        source: 'captureAudio',
        code: errorCode(error) ?? 'PHYSICAL_CAPTURE_AUDIO_FAILED',
        message: 'Не удалось подключить звук камеры к независимому выходу.',
        isReadable: true,
      }),
    )
  }
  const unsubscribe = subscribeOutputs(({ id, material }) => follow(`physical-audio:${id}`, material))

  /** For listening to a camera alone: its own sound where that runs, else a microphone opened for it. */
  async function acquireSoloAudio(
    materialId: string,
    { signal, onUnavailable }: { readonly signal?: AbortSignal; readonly onUnavailable: () => void },
  ): Promise<SoloSound> {
    const material = materials.get(materialId)
    if (!material || captureSourceOf(material).captureKind !== 'device') throw new Error('Звуковой вход материала недоступен.')
    const own = epoch()
    const running = findCapture(materialId)?.stream
    const isOwned = liveSounds(running).length === 0
    const stream = running && !isOwned ? running : await openMicrophone(mediaDevices, material, signal)
    if (!stream) throw new Error('У источника нет доступного аудиовхода.')
    const sounds = liveSounds(stream)
    const watching = new AbortController()
    const release = () => {
      watching.abort()
      if (isOwned) stopTracks(stream)
    }
    if (signal?.aborted || closed || epoch() !== own || !materials.has(materialId) || sounds.length === 0) {
      release()
      signal?.throwIfAborted()
      throw new Error('Звуковой вход материала изменился или отключён.')
    }
    const look = () => liveSounds(stream).length === 0 && onUnavailable()
    for (const track of sounds) track.addEventListener('ended', look, { signal: watching.signal })
    return { stream, release }
  }

  return Object.freeze({
    prepare,
    release: graph.releasePreparedCapture,
    acquireSoloAudio,
    /** The source is there: outputs that show it already hear it from now on. */
    recovered(materialId: string): void {
      for (const [key, material] of silent) if (material.id === materialId) follow(key, material)
    },
    dispose(): void {
      closed = true
      unsubscribe()
    },
  })
}
