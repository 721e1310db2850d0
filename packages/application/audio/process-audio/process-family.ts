import type { AudioProcessRow } from '#contracts/audio/process-audio-protocol.ts'

export interface FamilyOptions {
  /** Only the process and what it started, no others of its application. */
  readonly treeOnly?: boolean
  readonly coalitionId?: string
}

const isSame = (one: string | undefined, other: string | undefined) => Boolean(one) && one === other

/** The processes that make an application's sound together with this one. */
export function processFamily(
  rows: readonly AudioProcessRow[],
  pid: number,
  { treeOnly = false, coalitionId = '' }: FamilyOptions = {},
): readonly AudioProcessRow[] {
  if (coalitionId && !treeOnly) return rows.filter((row) => row.ownerCoalitionId === coalitionId)
  const root = rows.find((row) => row.pid === pid)
  const members = new Set([pid])
  const isRelated = (row: AudioProcessRow) =>
    (!treeOnly && (isSame(root?.ownerCoalitionId, row.ownerCoalitionId) || isSame(root?.bundleId, row.bundleId))) ||
    members.has(row.parentPid) ||
    row.ancestors.some((ancestor) => members.has(ancestor))
  // A relative may bring relatives that stood before it in the list.
  for (let known = 0; known < members.size;) {
    known = members.size
    for (const row of rows) if (isRelated(row)) members.add(row.pid)
  }
  return rows.filter((row) => members.has(row.pid))
}

const keyOf = ({ pid, startedAt }: AudioProcessRow) => `${pid}:${startedAt}`

/** The same text for the same processes. */
export const familySignature = (rows: readonly AudioProcessRow[]) => rows.map(keyOf).toSorted().join('|')

export const haveCommonProcess = (some: readonly AudioProcessRow[], others: readonly AudioProcessRow[]) => {
  const keys = new Set(some.map(keyOf))
  return others.some((row) => keys.has(keyOf(row)))
}

export const uniqueProcesses = (rows: readonly AudioProcessRow[]) =>
  [...new Map(rows.toReversed().map((row) => [keyOf(row), row])).values()].toReversed()
