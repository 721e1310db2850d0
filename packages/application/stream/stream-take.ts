import type { StreamStagesEvent } from '#contracts/scene/stream-scene-event.ts'
import type { SceneProject } from '../scene/scene-project.ts'
import type { StreamSceneChange, StreamSceneChanges } from './stream-scene-changes.ts'
import { isUnavailable, type StreamStageSources } from './stream-stage-sources.ts'

export interface StreamTakeOptions {
  readonly changes: StreamSceneChanges
  readonly sources: StreamStageSources
  readonly project: SceneProject
  /** Settles when what was chosen last has arrived on Preview. */
  readonly chosenJustNow: () => Promise<unknown> | undefined
}

/** TAKE on the stream: Preview goes Live, and what was there comes back to Preview if it still can. */
export function createStreamTake({ changes, sources, project, chosenJustNow }: StreamTakeOptions) {
  async function swap(own: StreamSceneChange): Promise<StreamStagesEvent> {
    const { stages, empty } = changes.scene()
    const { 'stream-preview': incoming, 'stream-program': outgoing } = stages
    // What is away is waited for on Preview, not by the take.
    const isAway = empty.has('stream-program')
    const [live, preview] = await Promise.all([
      sources.prepare(own, incoming, { stage: 'stream-program', from: 'stream-preview' }),
      isAway
        ? { presentation: null }
        : sources.prepare(own, outgoing, { stage: 'stream-preview', from: 'stream-program', tolerant: true }),
    ])
    return own.commit({
      stages: { 'stream-preview': outgoing, 'stream-program': incoming },
      shown: { 'stream-preview': preview.presentation, 'stream-program': live.presentation },
      ...((isAway || isUnavailable(preview)) && { empty: ['stream-preview'] }),
      ...(isUnavailable(preview) && {
        event: { unavailablePreviewMaterialId: preview.unavailableMaterialId, outgoingSourceError: preview.sourceError },
      }),
    })
  }

  return async function take(): Promise<StreamStagesEvent> {
    const session = project.sessionToken()
    await chosenJustNow()
    return changes.command(swap, undefined, session)
  }
}
