/*
 * Switches the sound of single captured materials on and off and keeps an entry in `playing` for
 * each. `handle` checks the request and goes to `begin` or `end`. `begin` makes its entry before
 * it first waits and adds the release once the capture is prepared, so the identity of the entry
 * tells whether that beginning is still wanted. Nothing here watches the project: `followProject`
 * has to be called when it changes.
 */
import { captureSourceOf, type CaptureSource } from '#contracts/capture/capture-source.ts'
import { ownField } from '#contracts/core/shape.ts'
import type { ProjectStateCoordinator } from '../project/project-state-coordinator.ts'
import type { ProcessAudioManager } from './process-audio/process-audio-manager.ts'
import type { CaptureOwner } from './process-audio/scene-captures.ts'

export interface IndependentCapturesOptions {
  readonly audio: Pick<ProcessAudioManager, 'prepareCapture'>
  readonly project: Pick<ProjectStateCoordinator, 'read' | 'sessionToken'>
  /** Whose window a capture shows now; nothing while there is none. */
  readonly findOwner: (source: CaptureSource) => Promise<CaptureOwner | undefined>
}

interface Playing {
  readonly session: number
  /**
   * Missing until the capture is prepared; an `end` before that only removes the entry.
   */
  release?: () => unknown
}

/** The sound of captured windows, web pages and screens that the operator has switched on by itself, whatever is on air. */
export function createIndependentCaptures({ audio, project, findOwner }: IndependentCapturesOptions) {
  const playing = new Map<string, Playing>()
  const findMaterial = (materialId: string) =>
    project.read((opened) => opened?.workspace.materials.find(({ id, kind }) => id === materialId && kind === 'capture'))

  function end(materialId: string): void {
    const sound = playing.get(materialId)
    // Removed before the release, so `isCurrent` is already false while the release runs.
    playing.delete(materialId)
    sound?.release?.()
  }

  async function begin(materialId: string): Promise<void> {
    const material = findMaterial(materialId)
    if (!material) throw new Error('Источник отсутствует в проекте.')
    const source = captureSourceOf(material)
    if (source.captureKind === 'device') throw new Error('Звук камеры выбирается через аудиовход устройства.')
    // A second request returns at once, even while the first is still beginning.
    if (playing.has(materialId)) return
    const sound: Playing = { session: project.sessionToken() }
    // Entered before the first await, so that a repeated request finds it and `end` can withdraw
    // it.
    playing.set(materialId, sound)
    // Handed on as a function, so the owner can be looked up again later. A screen has no window
    // whose owner could be sought.
    const ownerNow = async () => (source.captureKind === 'screen' ? 'everybody' : findOwner(source))
    try {
      if (!(await ownerNow())) throw new Error('Приложение выбранного окна сейчас недоступно.')
      const { resourceLease } = await audio.prepareCapture({
        materialId,
        surface: 'shared',
        settings: material.settings,
        findOwner: ownerNow,
        // Compares the entry and not the id: switching off and on again during the wait makes a
        // new entry, and the older beginning must not pass for it.
        isCurrent: () => playing.get(materialId) === sound,
      })
      sound.release = resourceLease?.release
    } catch (error) {
      // A beginning that was overtaken must not remove the entry of its successor.
      if (playing.get(materialId) === sound) playing.delete(materialId)
      throw error
    }
  }

  return Object.freeze({
    async handle(request: unknown): Promise<{ readonly enabled: boolean }> {
      const materialId = String(ownField(request, 'materialId'))
      const enabled = ownField(request, 'enabled')
      if (typeof enabled !== 'boolean') throw new Error('Недопустимая команда независимого звука.')
      if (enabled) await begin(materialId)
      else end(materialId)
      return { enabled }
    },
    /** Ends what has left the project, and everything when another one is open. */
    followProject(): void {
      // `end` deletes during the walk, which a Map allows. The session is compared as well,
      // because another project may hold a material with the same id.
      for (const [materialId, { session }] of playing)
        if (session !== project.sessionToken() || !findMaterial(materialId)) end(materialId)
    },
    /** The page that switched them on is gone and knows nothing of them. */
    endAll: (): void => [...playing.keys()].forEach(end),
  })
}

export type IndependentCaptures = ReturnType<typeof createIndependentCaptures>
