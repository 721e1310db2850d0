const MOST_ENTRIES = 160
const MOST_MS = 2_200

export type NoteStartup = (event: string, fields?: Readonly<Record<string, unknown>>) => void

/** What happened in the first moments, for whoever looks for a slow start. Without `enabled` it keeps nothing. */
export function createStartupTrace(enabled: boolean) {
  const start = performance.now()
  const entries: Readonly<Record<string, unknown>>[] = []
  const note: NoteStartup = (event, fields = {}) => {
    const ms = performance.now() - start
    if (enabled && ms <= MOST_MS && entries.length < MOST_ENTRIES) entries.push({ event, ms: Number(ms.toFixed(2)), ...fields })
  }
  return { entries, note }
}
