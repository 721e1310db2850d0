import {
  AUDIO_DESTINATION_LABELS,
  AUDIO_DESTINATIONS,
  DIRECTION_AUDIO_SENDS,
  isCustomAudioDestination,
  isDirectionAudioDestination,
  isDirectionAudioSend,
  SOURCE_AUDIO_BUSES,
  type AudioDestinationId,
} from '#contracts/audio/audio-destination.ts'
import type { AudioGraphState } from '#contracts/audio/audio-graph-state.ts'
import { ownEntry } from '#contracts/core/shape.ts'
import { isStudioMadeName } from '../../../localization/studio-made-name.ts'

const ROW_LABELS: Readonly<Record<string, string>> = {
  preview: 'Предпросмотр',
  material: 'Материалы',
  player: 'Плеер',
  sampler: 'Сэмплер',
  capture: 'Захваты',
  microphone: 'Микрофоны',
  auxiliary: 'Приложение',
  'direction-material': 'Материалы выхода',
  'direction-capture': 'Захваты выхода',
}
const OUTPUT_LABELS: Readonly<Record<string, string>> = {
  'custom-1': 'Физический выход 1',
  'custom-2': 'Физический выход 2',
}

type Routes = Pick<AudioGraphState, 'routes'>

/** Where sound can be sent: outputs of the operator's own count once they have a device. */
export const matrixColumns = ({ routes }: Routes): readonly AudioDestinationId[] =>
  AUDIO_DESTINATIONS.filter((id) => !isCustomAudioDestination(id) || routes[id].deviceId)

/** What can be sent. Where a physical output plays sound, what it shows by itself has rows of its own. */
export function matrixRows(columns: readonly AudioDestinationId[]): readonly string[] {
  const hasDirections = columns.some(isDirectionAudioDestination)
  return SOURCE_AUDIO_BUSES.flatMap((bus) => {
    const own = hasDirections ? ownEntry<string>(DIRECTION_AUDIO_SENDS, bus) : undefined
    return own === undefined ? [bus] : [bus, own]
  })
}

export const rowLabel = (id: string): string => ROW_LABELS[id] ?? id

export function columnLabel({ routes }: Routes, id: AudioDestinationId): { readonly text: string; readonly isOwnName: boolean } {
  const fixed = isCustomAudioDestination(id) ? OUTPUT_LABELS[id] : AUDIO_DESTINATION_LABELS[id]
  const text = fixed ?? (routes[id].name || id)
  return { text, isOwnName: fixed === undefined && !isStudioMadeName(text) }
}

/** Materials and captures reach a physical output in two ways. */
const isSharedBus = (row: string, column: AudioDestinationId) =>
  isDirectionAudioDestination(column) && ownEntry<string>(DIRECTION_AUDIO_SENDS, row) !== undefined

export const hasCell = (row: string, column: AudioDestinationId): boolean =>
  !isDirectionAudioSend(row) || isDirectionAudioDestination(column)

export const cellRowName = (row: string, column: AudioDestinationId): string =>
  isSharedBus(row, column) ? `${rowLabel(row)} (общая шина)` : rowLabel(row)

export function cellHint({ routes }: Routes, row: string, column: AudioDestinationId): string {
  if (!routes[column].enabled) return 'Назначение выключено: включите его в заголовке столбца'
  if (isDirectionAudioSend(row)) return 'Звук собственного показа этого выхода'
  return isSharedBus(row, column) ? 'Дополнительный посыл общей шины' : ''
}
