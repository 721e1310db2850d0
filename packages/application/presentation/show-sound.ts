import type { SceneActivationPlan } from '#contracts/scene/scene-activation.ts'
import type { PresentationChanges, ScenePresentation } from '#contracts/scene/scene-source.ts'
import type { ShowSettings } from '#ports/presentation/live-shows.ts'
import { settleOwners } from '../core/settle-owners.ts'
import type { PhysicalAudioPresentation, PhysicalSoundOwner } from '../output/physical-audio-notices.ts'

/** The slide show that is heard somewhere, with the settings of its material. */
interface Heard {
  readonly materialId: string | null
  readonly settings: ShowSettings
}

export interface ShowSoundOptions {
  /** Lets only this show be heard there. */
  readonly setActive: (materialId: string | null, settings: ShowSettings, place: string) => Promise<unknown>
}

const SILENCE: Heard = Object.freeze({ materialId: null, settings: {} })
const STUDIO_PLACES = ['program', 'stream-program'] as const

const heardIn = (presentation: ScenePresentation | null): Heard =>
  presentation?.kind === 'pptx' ? { materialId: presentation.materialId, settings: presentation.settings } : SILENCE

/** Only shows that are on air are heard, each where it is shown. */
export function createShowSound({ setActive }: ShowSoundOptions) {
  const heard = new Map<string, Heard>()

  async function hear(place: string, next: Heard): Promise<void> {
    await setActive(next.materialId, next.settings, place)
    if (next.materialId === null) heard.delete(place)
    else heard.set(place, next)
  }

  function prepareSceneActivation(changes: PresentationChanges): SceneActivationPlan {
    const before = new Map<string, Heard>()
    return Object.freeze({
      async activate() {
        for (const place of STUDIO_PLACES) {
          const presentation = changes[place]
          if (presentation === undefined) continue
          const [was, next] = [heard.get(place) ?? SILENCE, heardIn(presentation)]
          if (was === next) continue
          before.set(place, was)
          await hear(place, next)
        }
      },
      commit: <Result>(commitState: () => Result): Result => commitState(),
      async rollback() {
        const returns = [...before].map(
          ([place, was]) =>
            () =>
              hear(place, was),
        )
        await settleOwners(returns, 'Не удалось вернуть прежний звук презентации.')
      },
    })
  }

  const physicalOutputs: PhysicalSoundOwner = {
    plays: ({ kind }) => kind === 'pptx',
    set: (presentation: PhysicalAudioPresentation, on) =>
      hear(`physical-audio:${presentation.audioOwnerId}`, on ? heardIn(presentation) : SILENCE),
  }

  return Object.freeze({
    prepareSceneActivation,
    physicalOutputs,
    /** Its show has ended. */
    forget(materialId: string): void {
      for (const [place, { materialId: own }] of heard) if (own === materialId) heard.delete(place)
    },
  })
}
