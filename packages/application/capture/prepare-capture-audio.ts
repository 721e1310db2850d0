import { windowNumberOf, type WindowRegistry } from '#contracts/capture/desktop-windows.ts'
import { captureSourceOf, type CaptureSource } from '#contracts/capture/capture-source.ts'
import type { CaptureSurface } from '#contracts/capture/capture-preparation.ts'
import type { CompositionLayerRequest } from '#contracts/composition/composition-presentation.ts'
import type { Material } from '#contracts/project/project-document.ts'
import type { ProcessAudioManager } from '../audio/process-audio/process-audio-manager.ts'
import { isCaptureProgram, type CaptureOwner } from '../audio/process-audio/scene-captures.ts'

export interface CaptureAudioOptions {
  readonly audio: Pick<ProcessAudioManager, 'prepareObservation' | 'prepareCapture'>
  readonly registry: Pick<WindowRegistry, 'windowOwner'>
  /** Whose window a capture shows now; nothing while there is none. */
  readonly findOwner: (source: CaptureSource) => Promise<CaptureOwner | undefined>
  /** A window comes on air: without its program it has no sound. */
  readonly onProgram: (materialId: string, isFound: boolean) => void
}

export interface CaptureAudioRequest {
  readonly surface: CaptureSurface
  readonly captureId: string
  readonly compositionLayer?: CompositionLayerRequest | undefined
  readonly isPreparationCurrent: () => boolean
}

const SILENCE_DB = -90

/** The sound of the application whose window is captured. On previews it is only listened to, so that its level can be seen. */
export const createCaptureAudio =
  ({ audio, registry, findOwner, onProgram }: CaptureAudioOptions) =>
  async (material: Material, { surface, captureId, compositionLayer, isPreparationCurrent }: CaptureAudioRequest) => {
    const isProgram = isCaptureProgram(surface)
    if (!isProgram && surface !== 'preview' && surface !== 'stream-preview') return undefined
    if (compositionLayer && (compositionLayer.gainDb <= SILENCE_DB || (isProgram && !compositionLayer.playing))) return undefined
    const { captureKind } = captureSourceOf(material)
    const wish = {
      materialId: material.id,
      settings: material.settings,
      compositionLayer,
      isCurrent: isPreparationCurrent,
    }
    // As a layer a screen is only a picture, and on previews everybody goes on playing where he does.
    if (captureKind === 'screen')
      return isProgram && !compositionLayer
        ? audio.prepareCapture({ ...wish, surface, findOwner: async () => 'everybody' })
        : undefined
    const windowId = windowNumberOf(captureId)
    if ((captureKind !== 'window' && captureKind !== 'browser') || windowId === 0) return undefined
    const owner = await registry.windowOwner(windowId)
    if (isProgram) onProgram(material.id, Boolean(owner))
    if (!owner) return undefined

    if (isProgram) return audio.prepareCapture({ ...wish, surface, findOwner: () => findOwner(captureSourceOf(material)) })
    /** What the last look found; each question has it look again. */
    let isOwners = true
    function verifyWindowOwner(): boolean {
      registry.windowOwner(windowId).then(
        (now) => (isOwners = now?.pid === owner?.pid),
        () => (isOwners = false),
      )
      return isOwners
    }
    return audio.prepareObservation({
      materialId: material.id,
      pid: owner.pid,
      // Browsers and their like play their sound in processes of their own.
      ownerRootPid: owner.pid,
      ownerName: owner.name,
      originSurface: surface,
      isCurrent: isPreparationCurrent,
      verifyWindowOwner,
    })
  }
