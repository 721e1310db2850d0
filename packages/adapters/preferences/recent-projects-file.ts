import { mkdir, readFile, stat } from 'node:fs/promises'
import { dirname, resolve } from 'node:path'
import type { RecentProjectEntry } from '#application/project/recent-projects.ts'
import { ownField } from '#contracts/core/shape.ts'
import { replaceFile } from '../files/private-files.ts'

const MAX_BYTES = 64 * 1024

/** Where the list of recent projects survives a restart. Losing it costs a few clicks, so a damaged file counts as empty. */
export function createRecentProjectsFile({ filePath }: { readonly filePath: string }) {
  const path = resolve(filePath)

  async function load(): Promise<readonly unknown[]> {
    try {
      if ((await stat(path)).size > MAX_BYTES) return []
      const list = ownField(JSON.parse(await readFile(path, 'utf8')), 'recentProjects')
      return Array.isArray(list) ? list : []
    } catch {
      return []
    }
  }

  async function save(recentProjects: readonly RecentProjectEntry[]): Promise<void> {
    const text = `${JSON.stringify({ version: 1, recentProjects }, null, 2)}\n`
    if (Buffer.byteLength(text) > MAX_BYTES) throw new Error('RECENT_PROJECTS_PROFILE_TOO_LARGE')
    await mkdir(dirname(path), { recursive: true })
    await replaceFile(path, text)
  }

  return Object.freeze({ load, save })
}
