import { isRecord } from '../core/shape.ts'
import { refuse } from './player-contract.ts'

export const PLAYER_CUE_COUNT = 8

/** The part of a track that is played and the points in it from which it can start, in seconds of the file. */
export interface PlayerTrackEdit {
  readonly start: number
  /** Null for the end of the track. */
  readonly end: number | null
  /** Null for a point that is not set. */
  readonly cues: readonly (number | null)[]
}

const isFinite = (value: unknown): value is number => Number.isFinite(value)

/** Answers a copy of the edit, or refuses what does not fit into a track of `duration` seconds; 0 when that is unknown. */
export function validatePlayerTrackEdit(edit: unknown, duration = 0): PlayerTrackEdit {
  const ensure: (holds: boolean, message: string) => asserts holds = (holds, message) => {
    if (!holds) throw refuse('PLAYER_TRACK_EDIT_INVALID', message)
  }
  ensure(isRecord(edit), 'Настройки трека не указаны.')
  const { start, end, cues } = edit
  ensure(isFinite(start) && start >= 0, 'Начало трека должно быть неотрицательным числом.')
  ensure(end === null || (isFinite(end) && end > start), 'Конец трека должен быть позже начала.')
  if (duration > 0) ensure(start < duration && (end ?? 0) <= duration, 'Границы должны быть в пределах трека.')
  ensure(Array.isArray(cues) && cues.length <= PLAYER_CUE_COUNT, 'У трека может быть до восьми точек запуска.')

  const limit = end ?? (duration > 0 ? duration : Infinity)
  const isInside = (cue: unknown): cue is number | null => cue === null || (isFinite(cue) && cue >= start && cue < limit)
  const points: readonly unknown[] = [...(cues as readonly unknown[])]
  ensure(points.every(isInside), 'Точки запуска должны быть внутри выбранного отрезка.')
  return { start, end, cues: points }
}
