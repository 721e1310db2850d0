import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import { fileURLToPath } from 'node:url'

/** From the sources and from the bundles in build/, whichever runs. */
const FOLDERS = ['../build/native/', '../native/']

const pathOf = (name: string) =>
  FOLDERS.map((folder) => fileURLToPath(new URL(`${folder}${name}.node`, import.meta.url))).find((path) => existsSync(path))

export const hasComponent = (name: string): boolean => pathOf(name) !== undefined

/**
 * Loads one component of build/native. All processes of a run share its pictures, so the first one names the run and its
 * children inherit the name. Throws when the component is not there or does not fit this machine.
 */
export function loadComponent<Component>(name: string): Component {
  process.env['LYR_FRAME_RUN'] ??= `lyr-frames-${randomBytes(8).toString('hex')}`
  const path = pathOf(name)
  if (!path) throw new Error(`The native component ${name} has not been built.`)
  return createRequire(import.meta.url)(path)
}
