import { basename, dirname, resolve } from 'node:path'
import type { UnresolvedFile } from '#application/project/project-state-coordinator.ts'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import { projectFileReferences, type ProjectFileEntry } from '#contracts/project/project-file-references.ts'
import { createProjectFileUri, parseProjectSourceUri } from '#contracts/project/project-source-uri.ts'
import { cloneProjectDocument } from '#contracts/project/validate-project-document.ts'
import { projectAssetDirectory } from './asset-name.ts'
import { resolveProjectFileUri } from './resolve-project-file-uri.ts'

export interface ProjectPathResolverOptions {
  /** Finds a file outside the project folder by what is remembered of it. */
  readonly fileReferenceIndex: {
    resolve(id: string, fingerprint: unknown, lastKnownPath: string | null): Promise<string | undefined> | string | undefined
  }
  readonly exists: (path: string, entry: ProjectFileEntry) => Promise<boolean>
}

export interface ProjectPlace {
  readonly projectDirectory?: string
  readonly location?: string
}

/** Finds on this machine what the sources of an opened project point to. A missing file stays in the project. */
export function createProjectPathResolver({ fileReferenceIndex, exists }: ProjectPathResolverOptions) {
  if (typeof fileReferenceIndex?.resolve !== 'function' || typeof exists !== 'function')
    throw new TypeError('Нужны FileReferenceIndex.resolve() и exists().')

  const isThere = (path: string, entry: ProjectFileEntry) => exists(path, entry).catch(() => false)

  /** What lies in the project folder is where the project is, wherever it was copied from. */
  async function findInProject(entry: ProjectFileEntry, folder: string): Promise<string | undefined> {
    const { source } = entry
    const path = resolveProjectFileUri(source.uri, folder)
    const itemPaths = Array.isArray(source.itemFiles)
      ? source.itemFiles.map((uri: unknown) => resolveProjectFileUri(String(uri), folder))
      : undefined
    if (!(await isThere(path, entry))) return undefined
    if (itemPaths) source.itemPaths = itemPaths
    return path
  }

  /** Whoever renames a project on his disk renames the folder of its media, too: the project itself only knows the old name. */
  async function findInRenamed(entry: ProjectFileEntry, folder: string, location: string): Promise<string | undefined> {
    const { uri, itemFiles, ...others } = entry.source
    const name = basename(projectAssetDirectory(location))
    const rename = (old: string) => createProjectFileUri(parseProjectSourceUri(old).value.replace(/^[^/]+(?=\/)/, () => name))
    const source = { ...others, uri: rename(uri), ...(itemFiles && { itemFiles: itemFiles.map(rename) }) }
    const path = await findInProject({ ...entry, source }, folder)
    if (path !== undefined) entry.source = source
    return path
  }

  async function find(entry: ProjectFileEntry, folder: string, location: string): Promise<string | undefined> {
    const { source } = entry
    const { scheme, value } = parseProjectSourceUri(source.uri)
    const own =
      scheme === 'project-file'
        ? ((await findInProject(entry, folder)) ?? (await findInRenamed(entry, folder, location)))
        : undefined
    if (own !== undefined) return own
    const lastSeen = typeof source.lastKnownPath === 'string' ? source.lastKnownPath : null
    // A save that can't reach a file of the project leaves it where it was last seen.
    const path =
      scheme === 'project-file' ? lastSeen : await fileReferenceIndex.resolve(value, source.fingerprint ?? null, lastSeen)
    return path && (await isThere(path, entry)) ? path : undefined
  }

  return async function resolveProjectPaths(document: ProjectDocument, { projectDirectory, location = '' }: ProjectPlace) {
    const folder = projectDirectory ?? dirname(resolve(location))
    const project = cloneProjectDocument(document)
    const bindings: { materialId: string; resolvedPath: string }[] = []
    const unresolved: UnresolvedFile[] = []
    for (const { entry } of projectFileReferences(project)) {
      const materialId = entry.id ?? ''
      const path = await find(entry, folder, location)
      if (path !== undefined) {
        entry.source.lastKnownPath = path
        bindings.push({ materialId, resolvedPath: path })
      } else unresolved.push({ materialId, uri: entry.source.uri, name: entry.name ?? '' })
    }
    return { project, bindings, unresolved }
  }
}
