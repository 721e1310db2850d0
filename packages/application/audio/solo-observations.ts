import type { SoloObservationRequest } from '#contracts/audio/process-audio-state.ts'
import { captureSourceOf, type CaptureSource } from '#contracts/capture/capture-source.ts'
import type { WindowRegistry } from '#contracts/capture/desktop-windows.ts'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import type { SoundLease } from './process-audio/observations.ts'
import type { ProcessAudioManager } from './process-audio/process-audio-manager.ts'

export interface SoloObservationsOptions {
  readonly audio: Pick<ProcessAudioManager, 'acquireObservation'>
  readonly project: { snapshot(): ProjectDocument | null; sessionToken(): number }
  /** The number of the window that a capture shows now, 0 while there is none. */
  readonly findWindow: (source: CaptureSource) => Promise<number>
  readonly windowOwner: WindowRegistry['windowOwner']
}

const INVALID = 'MATERIAL_AUDIO_OBSERVATION_INVALID'
const SOUNDING = ['window', 'browser']
const isRequestId = (id: unknown) => typeof id === 'string' && /^[\da-f-]{36}$/i.test(id)

/** Lets the operator hear the program behind a captured window or web page alone, whether it is on air or not. */
export function createSoloObservations({ audio, project, findWindow, windowOwner }: SoloObservationsOptions) {
  const observations = new Map<string, { lease?: SoundLease }>()

  function stop(requestId: string): void {
    const observation = observations.get(requestId)
    observations.delete(requestId)
    observation?.lease?.release()
  }

  async function start(requestId: string, materialId: string): Promise<{ readonly sourceId: string }> {
    if (observations.has(requestId)) throw new Error(INVALID)
    const observation: { lease?: SoundLease } = {}
    observations.set(requestId, observation)
    const session = project.sessionToken()
    const findMaterial = () => project.snapshot()?.workspace.materials.find(({ id }) => id === materialId)
    const isCurrent = () =>
      observations.get(requestId) === observation && project.sessionToken() === session && findMaterial() !== undefined
    try {
      const material = findMaterial()
      if (material?.kind !== 'capture' || !SOUNDING.includes(captureSourceOf(material).captureKind))
        throw new Error('Для материала недоступно отдельное прослушивание.')
      const windowId = await findWindow(captureSourceOf(material))
      if (windowId === 0) throw new Error('Выбранное окно изменилось или закрыто.')
      const owner = await windowOwner(windowId)
      if (!owner) throw new Error('Звуковой процесс источника недоступен.')
      const { pid, name: ownerName } = owner
      const wish = { materialId, pid, ownerRootPid: pid, ownerName, originSurface: 'solo', isCurrent } as const
      const { sourceId, resourceLease } = await audio.acquireObservation(wish)
      observation.lease = resourceLease
      if (!isCurrent()) throw new Error('Прослушивание материала отменено.')
      return { sourceId }
    } catch (error) {
      observation.lease?.release()
      if (observations.get(requestId) === observation) observations.delete(requestId)
      throw error
    }
  }

  return Object.freeze({
    async handle(request: SoloObservationRequest) {
      const { action, requestId } = request
      if (!isRequestId(requestId)) throw new Error(INVALID)
      if (action === 'start') return start(requestId, request.materialId)
      if (action !== 'stop') throw new Error(INVALID)
      stop(requestId)
      return { ok: true }
    },
    /** The page that listened is gone, and can't say so any more. */
    letAllGo: (): void => [...observations.keys()].forEach(stop),
  })
}

export type SoloObservations = ReturnType<typeof createSoloObservations>
