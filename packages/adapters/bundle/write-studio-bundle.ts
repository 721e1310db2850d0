import { rename, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { validateStudioBundle, type StudioBundle } from '#contracts/bundle/studio-bundle.ts'
import { flushFolder, hiddenSibling, replaceFile } from '../files/private-files.ts'
import { collectBundleContents, type BundleContents } from './bundle-contents.ts'
import { MAX_MANIFEST_BYTES, packingLimit, tooLarge } from './bundle-limits.ts'
import { detachFromProject } from './detach-from-project.ts'
import { packArchive } from './pack-archive.ts'

export interface WrittenBundle {
  readonly location: string
  readonly portable: boolean
  /** Distinct files and folders that were copied. */
  readonly files: number
}

/**
 * Writes a set with links to media, or a pack that holds a copy of each. The file appears, or replaces another, only when it
 * is whole. It returns once a stick with the file on it may be pulled.
 */
export async function writeStudioBundle(
  target: string,
  manifest: unknown,
  { portable = false, signal: stop }: { readonly portable?: boolean; readonly signal?: AbortSignal } = {},
): Promise<WrittenBundle> {
  const bundle = validateStudioBundle(manifest)
  if (bundle.parts.materials) detachFromProject(bundle.parts.materials, { needsFiles: portable })
  if (!portable) {
    await replaceFile(target, serialize(bundle, { portable }))
    return { location: target, portable, files: 0 }
  }
  const signal = packingLimit(stop)
  const contents = await collectBundleContents(bundle, signal)
  await swapArchive(target, serialize(bundle, { portable }), contents, signal)
  return { location: target, portable, files: contents.count }
}

function serialize(bundle: StudioBundle, { portable }: { readonly portable: boolean }): Buffer {
  const text = Buffer.from(JSON.stringify({ ...bundle, portable, createdAt: new Date().toISOString() }))
  if (text.length > MAX_MANIFEST_BYTES) throw tooLarge()
  return text
}

async function swapArchive(target: string, manifest: Buffer, contents: BundleContents, signal: AbortSignal): Promise<void> {
  const temporary = hiddenSibling(target)
  try {
    await packArchive(temporary, manifest, contents, signal)
    await rename(temporary, target)
    await flushFolder(dirname(target))
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {})
    throw error
  }
}
