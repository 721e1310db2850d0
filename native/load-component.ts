import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

/** From the sources and from the bundles in build/, whichever runs. */
const FOLDERS = ['../build/native/', '../native/']

const pathOf = (name: string) =>
  FOLDERS.map((folder) => fileURLToPath(new URL(`${folder}${name}.node`, import.meta.url))).find((path) => existsSync(path))

export const hasComponent = (name: string): boolean => pathOf(name) !== undefined

/**
 * Where this run of the studio keeps everything that lies in shared memory. The first process names the run and its children
 * inherit the name. Whatever is left there when none of them lives any more goes with the next start of any studio.
 */
export function runFolder(): string {
  process.env['LYR_FRAME_RUN'] ??= `lyr-frames-${randomBytes(8).toString('hex')}`
  return join('/dev/shm', process.env['LYR_FRAME_RUN'])
}

/** Loads one component of build/native. Throws when it is not there or does not fit this machine. */
export function loadComponent<Component>(name: string): Component {
  runFolder()
  const path = pathOf(name)
  if (!path) throw new Error(`The native component ${name} has not been built.`)
  return createRequire(import.meta.url)(path)
}
