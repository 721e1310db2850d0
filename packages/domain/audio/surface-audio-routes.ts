import type { AudioRouteMix, AudioRouteMixEntry } from '#contracts/audio/audio-route-mix.ts'
import { materialAudioRoutes, type MaterialAudioRoutes } from '#contracts/audio/material-audio-routes.ts'
import { isAdditionalDirection, outputAudioDestination, surfaceDirection } from '#contracts/output/directions.ts'
import type { StreamSceneMode } from '#contracts/scene/scene-activation.ts'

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
  const isOwnProgram = surface === 'stream-program' || physicalMaterialAudioDestination(surface) !== null
  return surface === 'program' ? 'air' : isOwnProgram ? 'custom' : 'shared'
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

/** A material on a physical output is heard there alone, and by whoever streams or records that output's program. */
export function physicalMaterialAudioRoutes(surfaceOrKey: string, routes?: unknown): SurfaceAudioRoutes {
  const destination = physicalMaterialAudioDestination(surfaceOrKey)
  if (!destination) return NOWHERE
  const { air, record, stream } = materialAudioRoutes(routes)
  return { ...NOWHERE, [destination]: air, record, stream }
}

/** What a material's routes come to on a surface. */
export function materialAudioRoutesForScene(
  routes?: unknown,
  { surface = 'program', streamMode = 'mirror' }: { readonly surface?: string; readonly streamMode?: StreamSceneMode } = {},
): SurfaceAudioRoutes {
  const output = physicalMaterialAudioDestination(surface)
  if (output || isAdditionalDirection(surfaceDirection(surface))) {
    const isStreamed = isAdditionalDirection(streamMode) && outputAudioDestination(streamMode) === output
    return { ...physicalMaterialAudioRoutes(surface, routes), ...(!isStreamed && { record: false, stream: false }) }
  }
  const wanted = materialAudioRoutes(routes)
  if (surface === 'preview' || surface === 'stream-preview') return { ...NOWHERE, monitor: wanted.monitor }
  if (surface === 'stream-program') return { ...NOWHERE, record: wanted.record, stream: wanted.stream }
  // Recording and stream then carry another program.
  if (surface === 'program' && streamMode !== 'mirror') return { ...wanted, record: false, stream: false }
  return wanted
}
