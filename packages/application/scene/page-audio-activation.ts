import type { PrepareSceneActivation, SceneActivationContext, SceneActivationPlan } from '#contracts/scene/scene-activation.ts'
import type { PresentationChanges } from '#contracts/scene/scene-source.ts'
import { rendererAudioRole } from '#domain/audio/renderer-audio-role.ts'
import { createSceneActivationProjection } from './scene-activation-projection.ts'

type AudioRoles = Readonly<Record<string, ReturnType<typeof rendererAudioRole>>>

/** Lets the operator page's mixer take part in a scene change when the sound of the scene changes. */
export function createPageAudioActivation(prepare: PrepareSceneActivation) {
  let roles: AudioRoles = {}
  let streamMode: NonNullable<SceneActivationContext['streamMode']> = 'mirror'
  let page = 1

  const rolesAfter = (changes: PresentationChanges): AudioRoles => ({
    ...roles,
    ...Object.fromEntries(Object.entries(changes).map(([surface, shown]) => [surface, rendererAudioRole(shown)])),
  })
  const activation = createSceneActivationProjection({
    prepare,
    project: (changes, context) => ({
      page,
      roles: Object.entries(rolesAfter(changes))
        .filter(([, role]) => role)
        .sort(([a], [b]) => (a < b ? -1 : 1)),
      streamMode: context.streamMode ?? streamMode,
    }),
  })

  function prepareActivation(changes: PresentationChanges, context: SceneActivationContext): SceneActivationPlan {
    const plan = activation(changes, { streamMode, ...context })
    return Object.freeze({
      ...plan,
      commit: <Result>(commitState: () => Result): Result =>
        plan.commit(() => {
          const result = commitState()
          roles = rolesAfter(changes)
          streamMode = context.streamMode ?? streamMode
          return result
        }),
    })
  }

  return Object.freeze({
    prepare: prepareActivation,
    /** The next change tells a new page whose program is streamed, even if nothing else changes for it. */
    forgetPage(): void {
      page += 1
    },
  })
}
