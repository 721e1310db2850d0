import type { AudioRouteMix, AudioRouteMixEntry } from '#contracts/audio/audio-route-mix.ts'
import { materialAudioRoutes, type MaterialAudioRoutes } from '#contracts/audio/material-audio-routes.ts'
import { isAdditionalDirection, outputAudioDestination, surfaceDirection } from '#contracts/output/directions.ts'

type DirectionDestination = Extract<ReturnType<typeof outputAudioDestination>, `custom-${string}`>

/** Routes of a surface; those of a physical output name its own destination as well. */
export type SurfaceAudioRoutes = MaterialAudioRoutes & Readonly<Partial<Record<DirectionDestination, boolean>>>

const NOWHERE: MaterialAudioRoutes = Object.freeze({
  air: false,
  record: false,
  stream: false,
  monitor: false,
  conference: false,
})

/** Whose sound a surface carries, for the mix of recording and stream. */
export function streamAudioGroup(surface: string): AudioRouteMixEntry['group'] {
  return surface === 'program' ? 'air' : surface === 'stream-program' ? 'custom' : 'shared'
}

/** A material that is heard at one place. */
export function materialAudioRouteMix(surface: string, gainDb?: number): AudioRouteMix {
  const entry = { group: streamAudioGroup(surface), level: 1, ...(gainDb !== undefined && { gainDb }) }
  return { air: [entry], record: [entry], stream: [entry], monitor: [entry], conference: [entry] }
}

/** The destination of a physical output, by its program surface or by the key of its sound, "physical-audio:physical-1:1". */
export function physicalMaterialAudioDestination(surfaceOrKey: string): DirectionDestination | null {
  const directionId = /^physical-audio:([^:]*)/.exec(surfaceOrKey)?.[1] ?? surfaceOrKey
  return isAdditionalDirection(directionId) ? outputAudioDestination(directionId) : null
}

/** A material on a physical output is heard there alone, as long as its air route is on. */
export function physicalMaterialAudioRoutes(surfaceOrKey: string, routes?: unknown): SurfaceAudioRoutes {
  const destination = physicalMaterialAudioDestination(surfaceOrKey)
  return destination ? { ...NOWHERE, [destination]: materialAudioRoutes(routes).air } : NOWHERE
}

/** What a material's routes come to on a surface. */
export function materialAudioRoutesForScene(
  routes?: unknown,
  { surface = 'program', streamMode = 'mirror' }: { readonly surface?: string; readonly streamMode?: string } = {},
): SurfaceAudioRoutes {
  if (physicalMaterialAudioDestination(surface) || isAdditionalDirection(surfaceDirection(surface)))
    return physicalMaterialAudioRoutes(surface, routes)
  const wanted = materialAudioRoutes(routes)
  if (surface === 'preview' || surface === 'stream-preview') return { ...NOWHERE, monitor: wanted.monitor }
  if (surface === 'stream-program') return { ...NOWHERE, record: wanted.record, stream: wanted.stream }
  // Recording and stream then carry the stream's own program.
  if (surface === 'program' && streamMode === 'custom') return { ...wanted, record: false, stream: false }
  return wanted
}
