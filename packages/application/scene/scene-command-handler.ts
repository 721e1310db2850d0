import type { DirectionId } from '#contracts/output/directions.ts'
import {
  validateSceneCommand,
  type ExpectedPreview,
  type QueueVideoLoop,
  type SceneCommand,
} from '#contracts/scene/scene-command.ts'
import { createCommandExecutor } from '../core/command-executor.ts'

/** Where commands of the operator go; which direction is meant when none is named is its business. */
export interface SceneCommandTarget {
  assignPreview(materialId: string, directionId?: DirectionId, isAutomatic?: boolean): Promise<unknown>
  take(
    transition: unknown,
    directionId?: DirectionId,
    expectedPreview?: ExpectedPreview,
    queueVideoLoop?: QueueVideoLoop,
  ): Promise<unknown>
  releaseQueueVideoLoop(token: string, directionId?: DirectionId): Promise<unknown>
}

export interface SceneCommandHandlerOptions {
  readonly coordinator: SceneCommandTarget
  readonly maxRemembered?: number
}

/** Runs each scene command once, however often the page sends it. */
export function createSceneCommandHandler({ coordinator, maxRemembered = 256 }: SceneCommandHandlerOptions) {
  const executor = createCommandExecutor({ maxRemembered })

  function execute({ type, payload, directionId }: SceneCommand): Promise<unknown> {
    switch (type) {
      case 'scene.preview.assign.v1':
        return coordinator.assignPreview(payload.materialId, directionId, payload.isAutomatic)
      case 'scene.take.v1':
        return coordinator.take(payload.transition, directionId, payload.expectedPreview, payload.queueVideoLoop)
      case 'scene.queue-video-loop.release.v1':
        return coordinator.releaseQueueVideoLoop(payload.token, directionId)
    }
  }

  async function handle(command: unknown) {
    const valid = structuredClone(validateSceneCommand(command))
    const { commandId, correlationId } = valid
    return executor.run(valid, async () => ({ ok: true as const, commandId, correlationId, event: await execute(valid) }))
  }

  return Object.freeze({ handle })
}

export type SceneCommandHandler = ReturnType<typeof createSceneCommandHandler>
