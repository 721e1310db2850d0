import type { SceneRemovalEvent } from '#contracts/scene/scene-event.ts'
import { createSerialQueue } from '../core/serial-queue.ts'
import type { SceneRemovalOptions } from './scene-removal.ts'

/** The stream's own scene, as far as removals touch it. */
export interface StreamSceneRemovalPort<Scene extends { readonly revision: number }> {
  snapshot(): Scene
  removeMaterials(materialIds: readonly string[]): Promise<unknown>
  /** Shows an earlier scene again. With `store` the project holds it again as well. */
  restore(scene: Scene, options: { readonly store: true }): Promise<unknown>
}

export interface CoordinatedMaterialRemovalOptions<Scene extends { readonly revision: number }> {
  readonly studioScene: {
    removeMaterials(materialIds: readonly string[], options?: SceneRemovalOptions): Promise<SceneRemovalEvent>
  }
  readonly streamScene: StreamSceneRemovalPort<Scene>
  readonly getProjectSession?: () => unknown
}

/** Every removal of materials goes through here, one at a time: out of the stream and out of the studio, or out of neither. */
export function createCoordinatedMaterialRemoval<Scene extends { readonly revision: number }>({
  studioScene,
  streamScene,
  getProjectSession = () => null,
}: CoordinatedMaterialRemovalOptions<Scene>) {
  const removals = createSerialQueue()

  async function removeMaterials(materialIds: readonly string[], options?: SceneRemovalOptions): Promise<SceneRemovalEvent> {
    const session = getProjectSession()
    const isCurrent = () => session === getProjectSession()
    const assertCurrent = () => {
      if (!isCurrent()) throw new Error('MATERIAL_REMOVAL_PROJECT_REPLACED')
    }

    return removals.run(async () => {
      assertCurrent()
      const before = streamScene.snapshot()
      await streamScene.removeMaterials(materialIds)
      const { revision } = streamScene.snapshot()
      try {
        assertCurrent()
        return await studioScene.removeMaterials(materialIds, options)
      } catch (error) {
        const isOurs = isCurrent() && revision !== before.revision && revision === streamScene.snapshot().revision
        if (isOurs) await putBack(before, error)
        throw error
      }
    })
  }

  async function putBack(before: Scene, failure: unknown): Promise<void> {
    try {
      await streamScene.restore(before, { store: true })
    } catch (error) {
      const message = 'Не удалось завершить удаление и восстановить сцену трансляции.'
      throw new AggregateError([failure, error], message, { cause: failure })
    }
  }

  return Object.freeze({
    removeMaterials,
    removeMaterial: (materialId: string) => removeMaterials([materialId]),
    whenIdle: removals.whenIdle,
  })
}

export type CoordinatedMaterialRemoval = ReturnType<typeof createCoordinatedMaterialRemoval>
