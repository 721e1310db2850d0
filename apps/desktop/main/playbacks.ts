import type { MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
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

/** A scene remembers how its film began. Whoever sees it only now has to know that it was paused meanwhile, and where. */
export function asItStands(root: Root, shown: ScenePresentation | null, surface: MaterialSurface): ScenePresentation | null {
  const playback = shown && playbackOn(root, shown.materialId, surface)
  if (!playback) return shown
  const { position, playing, ended = false } = playback
  const now = { position, playing, ended }
  return { ...shown, ...now }
}
