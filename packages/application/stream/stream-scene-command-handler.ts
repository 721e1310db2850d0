import { validateStreamSceneCommand } from '#contracts/stream/stream-scene-command.ts'
import type { StreamSceneCoordinator } from './stream-scene-coordinator.ts'

/** Runs what the operator asks of the stream's stages. */
export function createStreamSceneCommandHandler({
  coordinator,
}: {
  readonly coordinator: Pick<StreamSceneCoordinator, 'assignPreview' | 'take' | 'returnToMirror' | 'snapshot'>
}) {
  if (!coordinator) throw new TypeError('STREAM_SCENE_COORDINATOR_REQUIRED')
  return Object.freeze({
    async handle(given: unknown) {
      const command = validateStreamSceneCommand(given)
      switch (command.type) {
        case 'stream.scene.preview.assign.v1':
          return coordinator.assignPreview(command)
        case 'stream.scene.take.v1':
          return coordinator.take()
        case 'stream.scene.mirror.v1':
          return coordinator.returnToMirror()
        case 'stream.scene.snapshot.v1':
          return coordinator.snapshot()
      }
    },
  })
}
