import { ownField, type PlainRecord } from '#contracts/core/shape.ts'
import { isLiveSlideShow } from '#contracts/project/normalize-catalog.ts'
import type { MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { PictureTransport, TimeTransport } from '../scene/stage-transport-state.ts'
import { projectVideoTransport, type VideoRuntime } from '../video/video-transport-projection.ts'
import {
  STREAM_SURFACES,
  type StageRole,
  type StreamCatalogItem,
  type StreamCatalogSnapshot,
} from './stream-catalog-read-model.ts'

/** In seconds for a film or a sound, else counted in pages from 1. */
export type StreamTransportState =
  | (TimeTransport & { readonly kind: 'video' | 'audio' })
  | (PictureTransport & { readonly kind: 'pdf' | 'image-folder' | 'presentation' })

export type SurfaceForRole = (role: StageRole) => MaterialSurface

export const streamSurface: SurfaceForRole = (role) => STREAM_SURFACES[role]

const COUNTED = [
  ['page', 'pageCount'],
  ['index', 'count'],
  ['slide', 'slideCount'],
] as const

/** The first number that one of the records has; what can't be counted is the first of one. */
function counted(place: 0 | 1, ...records: readonly unknown[]): number {
  const found = records.flatMap((record) => COUNTED.map((names) => ownField(record, names[place])))
  return Number(found.find((value) => value !== undefined && value !== null)) || 1
}

function timeOf(item: StreamCatalogItem, state: PlainRecord): TimeTransport {
  const { id, metadata } = item.material
  const durations = [state['duration'], item.frame?.['duration'], metadata?.['duration']]
  return {
    materialId: id,
    position: Number(state['position']) || 0,
    duration: Number(durations.find((value) => value !== undefined && value !== null && value !== 0)) || 0,
    min: 0,
    playing: state['playing'] === true,
  }
}

export function materialOn(
  { scene, items, unlisted = [] }: StreamCatalogSnapshot,
  role: StageRole,
): StreamCatalogItem | undefined {
  if (scene[`${role}Mode`] !== 'custom') return undefined
  return [...unlisted, ...items].find(({ material }) => material.id === scene[`${role}MaterialId`])
}

/** What can be steered on a stage: only a ready material of its own. */
export function projectStreamTransport(
  snapshot: StreamCatalogSnapshot,
  role: StageRole,
  surfaceForRole: SurfaceForRole = streamSurface,
): StreamTransportState | null {
  const item = materialOn(snapshot, role)
  if (item?.status !== 'ready') return null
  const { id: materialId, kind, metadata } = item.material
  const state: PlainRecord = { ...snapshot.presentations[role], ...item.surfaces[surfaceForRole(role)], materialId }
  if (kind === 'video') {
    const transport = projectVideoTransport(materialId, item, state as unknown as VideoRuntime)
    return transport && { ...transport, kind }
  }
  if (kind === 'audio') return { ...timeOf(item, state), kind }
  if (kind !== 'pdf' && kind !== 'image-folder' && kind !== 'presentation') return null
  return {
    kind,
    materialId,
    index: counted(0, state, item.frame),
    count: counted(1, state, item.frame, metadata),
    playing: state['playing'] === true,
    ...(isLiveSlideShow(item.material) && { stepsItself: true }),
  }
}
