import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import type { AudioOwner, AudioProcessRow } from '#contracts/audio/process-audio-protocol.ts'
import type { AudioOwnership } from '#ports/audio/process-audio.ts'

const LIMITS = { timeout: 1500, maxBuffer: 262_144 }
const MOST_RECORDS = 256
const FORGOTTEN_AFTER = 1000

/** The application on whose behalf a process runs, out of what the system's service manager prints of it. */
export function parseAudioOwnership(text: string): AudioOwner | null {
  const block = /^[ \t]*resource coalition = .*\{$\n([^]*?)^[ \t]*\}$/m.exec(text)?.[1] ?? ''
  const id = /^\s*ID = (\d+)\s*$/m.exec(block)?.[1]
  const bundleId = /^\s*bundle ID = ([\w.-]+)\s*$/m.exec(block)?.[1]
  return id !== undefined && bundleId !== undefined ? { id, bundleId } : null
}

const isWebContent = ({ name, executable }: AudioProcessRow) =>
  name.startsWith('com.apple.WebKit.') && executable.includes('/XPCServices/')

async function printProcess(pid: number): Promise<string> {
  return (await promisify(execFile)('/bin/launchctl', ['print', `pid/${pid}`], LIMITS)).stdout
}

/** Web content runs in processes that the system starts for a browser: they are not its children. */
export function createMacAudioOwnership({ print = printProcess, now = Date.now } = {}): AudioOwnership {
  const records = new Map<string, { readonly owner: AudioOwner | null; readonly since: number }>()

  async function owner(pid: number, { identity = '', fresh = false } = {}): Promise<AudioOwner | null> {
    if (!Number.isSafeInteger(pid) || pid <= 1) return null
    const key = `${pid}:${identity}`
    const known = fresh ? undefined : records.get(key)
    if (known && (known.owner || now() - known.since < FORGOTTEN_AFTER)) return known.owner
    const found = await print(pid).then(parseAudioOwnership, () => null)
    if (!fresh) {
      const [oldest] = records.keys()
      if (records.size >= MOST_RECORDS && oldest !== undefined) records.delete(oldest)
      records.set(key, { owner: found, since: now() })
    }
    return found
  }

  async function annotated(row: AudioProcessRow): Promise<AudioProcessRow> {
    const found = isWebContent(row) ? await owner(row.pid, { identity: row.startedAt }) : null
    return found ? { ...row, ownerCoalitionId: found.id, ownerBundleId: found.bundleId } : row
  }

  return Object.freeze({ owner, annotate: (rows: readonly AudioProcessRow[]) => Promise.all(rows.map(annotated)) })
}
