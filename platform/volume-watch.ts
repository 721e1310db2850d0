import { existsSync, watch } from 'node:fs'
import { userInfo } from 'node:os'
import { join } from 'node:path'
import type { Unsubscribe } from './shell.ts'

/** Desktops make a folder for every disk and card that is plugged in, and take it away again. */
const MOUNT_FOLDERS = ['/media', '/run/media']

/** Tells each time that a disk came or went. Keeps no process alive; fails when nothing can be watched. */
export function watchVolumes(listener: () => void): Unsubscribe {
  const { username } = userInfo()
  const folders = MOUNT_FOLDERS.flatMap((folder) => [folder, join(folder, username)]).filter(existsSync)
  if (folders.length === 0) throw new Error('There is no folder for mounted disks')
  const watchers = folders.map((folder) => {
    const watcher = watch(folder, { persistent: false }, listener)
    // The user's own folder may go with his last disk.
    watcher.on('error', () => watcher.close())
    return watcher
  })
  return () => {
    for (const watcher of watchers) watcher.close()
  }
}
