import { ownField } from '#contracts/core/shape.ts'
import { directionSurface, type DirectionId } from '#contracts/output/directions.ts'
import type { MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { SceneEvent } from '#contracts/scene/scene-event.ts'
import type { ScenePresentation } from '#contracts/scene/scene-source.ts'
import type { Root } from './root.ts'

export interface Playback {
  /** Seconds. */
  readonly position: number
  readonly playing: boolean
  readonly ended?: boolean
}

declare module './root.ts' {
  interface Registries {
    /** How a film or a song stands now on a surface; nothing for other materials. */
    playbacks: (materialId: string, surface: MaterialSurface) => Playback | undefined
  }
}

export function playbackOn(root: Root, materialId: string, surface: MaterialSurface): Playback | undefined {
  for (const playback of root.contributions('playbacks')) {
    const found = playback(materialId, surface)
    if (found) return found
  }
  return undefined
}

/** A scene remembers how its material began. Whoever sees it only now has to know what became of it since, and where it stands. */
export function asItStands(root: Root, shown: ScenePresentation | null, surface: MaterialSurface): ScenePresentation | null {
  const playback = shown && playbackOn(root, shown.materialId, surface)
  if (!playback) return asItTurns(root, shown, surface)
  const { position, playing, ended = false } = playback
  const now = { position, playing, ended }
  return { ...shown, ...now }
}

/** The same for what has pages: whether they turn by themselves there is not for the scene to know. */
function asItTurns<Shown>(root: Root, shown: Shown, surface: MaterialSurface): Shown {
  const materialId = ownField(shown, 'materialId')
  if (typeof materialId !== 'string') return shown
  const turning = root.contributions('turningPages').flatMap((turns) => turns(materialId, surface) ?? [])
  const now = {
    ...(turning.length > 0 && { playing: turning.includes(true) }),
    ...root.find('presentations')?.liveShowOf(materialId),
  }
  return { ...shown, ...now }
}

/** What a page is to hear of a scene. The fields of the event that show something are given with their surfaces. */
export function withTurns<Event extends object>(
  root: Root,
  event: Event,
  surfaces: Readonly<Record<string, MaterialSurface>>,
): Event {
  const shown = Object.entries(surfaces).filter(([field]) => Object.hasOwn(event, field))
  return {
    ...event,
    ...Object.fromEntries(shown.map(([field, surface]) => [field, asItTurns(root, ownField(event, field), surface)])),
  }
}

export function directionSceneWithTurns(root: Root, event: SceneEvent, directionId: DirectionId): SceneEvent {
  const [preview, program] = [directionSurface(directionId, 'preview'), directionSurface(directionId, 'program')]
  const presentation = ownField(event, 'surface') === 'program' ? program : preview
  return withTurns(root, event, { presentation, previewPresentation: preview, programPresentation: program })
}
