import { isFilledText, isRecord, ownField } from '#contracts/core/shape.ts'
import {
  DIRECTION_IDS,
  directionName,
  MAIN_DIRECTION_ID,
  type DirectionId,
  type OutputSourceMode,
} from '#contracts/output/directions.ts'
import type { OutputTransform } from '#contracts/output/output-snapshot.ts'
import { normalizeOutputTransform } from '#contracts/output/output-transform.ts'

/** What is kept of an output from one start to the next. */
export interface StoredOutput {
  readonly id: DirectionId
  readonly name: string
  /** Empty for automatic. */
  readonly displayId: string
  readonly transform: OutputTransform
  readonly sourceMode: OutputSourceMode
}

export const STORED_OUTPUTS_VERSION = 3
const LONGEST_NAME = 128

/** Names that the studio once gave by itself. In the third version they are the operator's own. */
const OLD_DEFAULT_NAME = /суфл[её]р|зал/i

/** In the first version the outputs were counted from one, the main one included. */
const FIRST_VERSION_IDS: Readonly<Record<DirectionId, string>> = {
  main: 'physical-1',
  'physical-1': 'physical-2',
  'physical-2': 'physical-3',
}

export const cutOutputName = (name: string): string => name.trim().slice(0, LONGEST_NAME)

/** Always answers all outputs in their order, whatever the document holds. */
export function readStoredOutputs(entries: unknown, version: number): readonly StoredOutput[] {
  const known = Array.isArray(entries) ? entries.filter(isRecord) : []
  const find = (id: string) => known.find((entry) => ownField(entry, 'id') === id)
  const isFirstVersion = version < 2 && !find(MAIN_DIRECTION_ID)
  const isOwn = (name: string) => !isFirstVersion && (version > 2 || !OLD_DEFAULT_NAME.test(name))

  return DIRECTION_IDS.map((id) => {
    const entry = find(isFirstVersion ? FIRST_VERSION_IDS[id] : id)
    const name = ownField(entry, 'name')
    const displayId = ownField(entry, 'displayId')
    const given = isFilledText(name) && isOwn(name) ? cutOutputName(name) : ''
    return {
      id,
      name: given || directionName(id),
      displayId: isFilledText(displayId) || typeof displayId === 'number' ? String(displayId) : '',
      transform: normalizeOutputTransform(ownField(entry, 'transform')),
      sourceMode: id !== MAIN_DIRECTION_ID && ownField(entry, 'sourceMode') === 'main' ? 'main' : 'independent',
    }
  })
}
