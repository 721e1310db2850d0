import { CUT, type SceneEvent, type SceneTransition } from '#contracts/scene/scene-event.ts'
import type { ScenePresentation } from '#contracts/scene/scene-source.ts'

export interface ShownProgram {
  readonly revision: number
  readonly presentation: ScenePresentation | null
  readonly transition: SceneTransition
}

/** What an event says of the program that a direction shows from now on. */
export function shownProgram(event: SceneEvent): ShownProgram | undefined {
  if (event.type === 'scene.program.committed.v1')
    return {
      revision: event.scene.revision,
      presentation: event.programPresentation,
      transition: event.transition ?? CUT,
    }
  if (event.type === 'scene.surface.refreshed.v1' && event.surface === 'program')
    return { revision: event.scene.revision, presentation: event.presentation, transition: event.transition ?? CUT }
  return undefined
}
