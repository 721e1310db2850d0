import { spawnSync } from 'node:child_process'
import { closeSync, openSync } from 'node:fs'

/**
 * Makes a folder the place of a network share that does not answer. Once what this gives is closed, the share is gone.
 * Nothing where only a superuser may mount, and this one is none.
 */
export function mountSilentShare(folder: string): number | undefined {
  try {
    const server = openSync('/dev/fuse', 'r+')
    const options = 'fd=3,rootmode=40000,user_id=0,group_id=0'
    const mounting = spawnSync('mount', ['-i', '-t', 'fuse', '-o', options, 'share', folder], {
      stdio: ['ignore', 'ignore', 'ignore', server],
    })
    if (mounting.status === 0) return server
    closeSync(server)
  } catch {
    // This machine has no such shares.
  }
  return undefined
}
