import { createScenePreviewAssignCommand, createSceneTakeCommand, type SceneCommand } from '#contracts/scene/scene-command.ts'
import { SCENE_SUPERSEDED, type SceneEvent } from '#contracts/scene/scene-event.ts'
import type { TakeTransition } from '#contracts/scene/take-transition.ts'
import type { RuntimeErrorDetail } from '../toolkit/runtime-error.ts'
import { failureCode, userFacingError } from '../toolkit/user-facing-error.ts'
import type { StageView } from './stage-view.ts'

export interface PreviewControllerOptions {
  readonly view: Pick<StageView, 'renderPreview' | 'renderTake' | 'renderSurface' | 'renderFailure'> & {
    bindPreviewActions(actions: {
      readonly assign: (materialId: string) => Promise<unknown>
      readonly take: (transition: TakeTransition) => Promise<unknown>
    }): void
    /** What the card of a material says is wrong with it; empty when nothing is. */
    materialError(materialId: string): string
  }
  readonly commandPort: { handle(command: SceneCommand): Promise<unknown> }
  readonly events: { subscribe(listener: (event: SceneEvent) => void): () => void }
  /** Tells the operator of a command that failed. */
  readonly report: (failure: RuntimeErrorDetail) => void
  readonly idFactory: () => string
  readonly now: () => string
}

/** The operator's own way to Preview and Program: a press on a card, a press on TAKE. The scene decides what comes of it. */
export function createPreviewController({ view, commandPort, events, report, idFactory, now }: PreviewControllerOptions) {
  let newest: SceneCommand | undefined

  const stamp = () => ({ commandId: idFactory(), createdAt: now() })

  async function send(command: SceneCommand, explain = () => ''): Promise<unknown> {
    const before = newest
    newest = command
    try {
      const answer = await commandPort.handle(command)
      // A card pressed before a TAKE may still be on its way after it.
      if (newest === command && command.type === 'scene.take.v1') newest = before
      return answer
    } catch (error) {
      console.error('[LYR2 PREVIEW COMMAND FAILED]', error)
      const code = failureCode(error)
      // The operator has chosen something else meanwhile, or the scene has already told of it.
      if (newest === command && code !== SCENE_SUPERSEDED) {
        // Whoever waits for a file that is gone waits in vain: its card knows why.
        const message = explain() || userFacingError(error)
        // Also of a refused TAKE: Program is as it was, and what could not be taken is Preview's.
        view.renderFailure('preview', message)
        report({ source: 'scene', code, message, isReadable: true })
      }
      return null
    }
  }

  function follow(event: SceneEvent): void {
    switch (event.type) {
      case 'scene.preview.changed.v1':
        view.renderPreview(event)
        break
      case 'scene.program.committed.v1':
        view.renderTake(event)
        break
      case 'scene.surface.refreshed.v1':
        view.renderSurface(event)
        break
      case 'scene.take.failed.v1':
        if (event.error.code === SCENE_SUPERSEDED) break
        if (newest?.type === 'scene.take.v1') newest = undefined
        view.renderFailure('program', userFacingError(event.error.cause ?? event.error))
        break
    }
  }

  view.bindPreviewActions({
    assign: (materialId) =>
      send(createScenePreviewAssignCommand({ ...stamp(), materialId }), () => view.materialError(materialId)),
    take: (transition) => send(createSceneTakeCommand({ ...stamp(), transition })),
  })
  return Object.freeze({ dispose: events.subscribe(follow) })
}
