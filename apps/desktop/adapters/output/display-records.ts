import type { DisplayRecord } from '#ports/output/display-output.ts'
import type { Display, Displays } from '#platform/shell.ts'

export const displayRecordOf = ({ id, label, size, bounds, scaleFactor, primary, internal }: Display): DisplayRecord =>
  Object.freeze({
    id: String(id),
    name: label || `Экран ${id}`,
    bounds: { ...bounds },
    width: size.width,
    height: size.height,
    scaleFactor,
    primary,
    internal,
  })

export const listDisplayRecords = (displays: Pick<Displays, 'all'>): readonly DisplayRecord[] =>
  displays.all().map(displayRecordOf)
