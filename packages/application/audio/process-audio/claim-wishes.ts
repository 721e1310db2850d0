import { materialAudioRoutes } from '#contracts/audio/material-audio-routes.ts'
import type { PlainRecord } from '#contracts/core/shape.ts'
import type { ClaimWish } from './process-audio-claim.ts'

/** The settings of a material as far as its sound is concerned. */
export type SoundSettings = Readonly<PlainRecord>

/** Below that nobody hears a layer of a composition. */
export const SILENT_GAIN = -90

/** How loud a material is, and where it may be heard. */
export function materialWish({ volume, audioRoutes }: SoundSettings): Pick<ClaimWish, 'level' | 'routes'> {
  const percent = volume === undefined ? 100 : Number(volume)
  return {
    level: Number.isFinite(percent) ? Math.min(1, Math.max(0, percent / 100)) : 1,
    routes: materialAudioRoutes(audioRoutes),
  }
}

export interface FilmSound {
  readonly pid: number
  readonly materialId?: string
  /** As the operator knows it. */
  readonly name?: string | undefined
  readonly enabled: boolean
  readonly settings?: SoundSettings
  readonly surface?: string
}

/** The sound of a film, out of its decoder and whatever that has started. */
export function filmWish({ pid, materialId = '', name, enabled, settings = {}, surface = 'program' }: FilmSound): ClaimWish {
  const { compositionGainDb, muted } = settings
  const { routes, level = 1 } = materialWish(settings)
  const gainDb = typeof compositionGainDb === 'number' ? compositionGainDb : undefined
  return {
    pid,
    ownerRootPid: pid,
    ...(name !== undefined && { ownerName: name }),
    materialId,
    originSurface: surface,
    enabled: enabled && !muted && gainDb !== SILENT_GAIN,
    automatic: true,
    bus: 'material',
    routes: surface === 'stream-program' ? { ...(routes as object), air: false, monitor: false } : routes,
    level,
    gainDb,
  }
}
