import { codedError } from '#contracts/core/coded-error.ts'
import type { SceneSource, SceneSourceRequest } from '#contracts/scene/scene-source.ts'
import type { SceneSourceOwner, SceneSourceResolver } from '#ports/scene/scene-sources.ts'

export interface CompositeSceneSourceResolverOptions {
  /** Asked in this order. */
  readonly services: readonly SceneSourceOwner[]
}

/** Finds the service that owns a material and hands on its source. */
export function createCompositeSceneSourceResolver({ services }: CompositeSceneSourceResolverOptions) {
  if (!Array.isArray(services) || services.some((service) => typeof service?.resolveSceneSource !== 'function'))
    throw new TypeError('Нужен список владельцев материалов.')

  async function resolve(materialId: string, request: SceneSourceRequest): Promise<SceneSource> {
    const { signal } = request
    for (const service of services) {
      signal?.throwIfAborted()
      const source = await service.resolveSceneSource(materialId, request)
      if (signal?.aborted) {
        await source?.resourceLease?.release()
        signal.throwIfAborted()
      }
      if (source) return source
    }
    throw codedError('SCENE_SOURCE_NOT_READY', 'Источник материала ещё не готов.')
  }

  const canRestore = (materialId: string) => services.every((service) => service.canRestore?.(materialId) !== false)

  function whenPrepared(materialId: string): Promise<unknown> | undefined {
    for (const service of services) {
      const preparation = service.whenPrepared?.(materialId)
      if (preparation) return preparation
    }
    return undefined
  }

  return Object.freeze({ resolve, canRestore, whenPrepared }) satisfies SceneSourceResolver
}
