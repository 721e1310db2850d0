import { dirname, isAbsolute, relative, sep } from 'node:path'
import type { MissingProjectFile, ProjectFileBinding } from '#application/project/project-state-coordinator.ts'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import { projectFileReferences, type ProjectFileReference } from '#contracts/project/project-file-references.ts'
import { createProjectFileUri } from '#contracts/project/project-source-uri.ts'
import { inParallel } from '../files/in-parallel.ts'
import { assertReadable, isMedium, lookAt } from '../files/media-files.ts'
import { createAssetBatch, type Asset, type ImageFolderLister, type Media } from './asset-batch.ts'
import { projectAssetDirectory } from './asset-name.ts'
import { resolveProjectFileUri } from './resolve-project-file-uri.ts'

export interface PortableProjectAssets {
  readonly fileBindings: readonly ProjectFileBinding[]
  readonly missingFiles: readonly MissingProjectFile[]
  /** Takes back what this save has copied. */
  cleanup(): Promise<void>
}

/**
 * Copies the media of a project beside its file, so that both can move to another machine, and makes the document refer
 * to the copies. What lies there already is not copied again; a reference whose media can't be had stays as it was.
 * `document` must be a validated copy of the caller's own, because it is changed.
 */
export async function preparePortableProjectAssets(
  document: ProjectDocument,
  projectFile: string,
  imageFolders: ImageFolderLister,
  signal: AbortSignal,
): Promise<PortableProjectAssets> {
  const projectFolder = dirname(projectFile)
  const assetFolder = projectAssetDirectory(projectFile)
  const batch = createAssetBatch(assetFolder, imageFolders)
  const fileBindings: ProjectFileBinding[] = []
  const missingFiles: MissingProjectFile[] = []

  const references = projectFileReferences(document)
  const found = new Map<ProjectFileReference, FoundMedia | null>()
  await inParallel(references, async (reference) => {
    found.set(reference, await findMedia(reference, projectFolder, assetFolder))
  })
  try {
    const assets = new Map<ProjectFileReference, Asset | null>()
    for (const reference of references) {
      const media = found.get(reference) ?? null
      assets.set(reference, media && (media.isInPlace ? media.asset : await batch.place(media)))
    }
    const { lost, deleted } = await batch.copy(signal)
    for (const reference of references) {
      const asset = assets.get(reference)
      const media = found.get(reference)
      if (!asset || lost.has(asset)) {
        missingFiles.push(describe(reference))
        continue
      }
      for (const name of deleted.get(asset) ?? []) missingFiles.push({ ...describe(reference), name })
      if (media?.isInPlace === false) origins.set(asset.location, media)
      fileBindings.push(bind(reference, asset, projectFolder))
    }
  } catch (error) {
    await batch.remove().catch(() => {})
    throw error
  }
  return { fileBindings, missingFiles, cleanup: batch.remove }
}

type OutsideMedia = Media & { readonly isInPlace: false }
type FoundMedia = OutsideMedia | { readonly isInPlace: true; readonly asset: Asset }

/** What the studio has copied since its start, by the place of each copy: the stick that holds a project may be pulled out. */
const origins = new Map<string, OutsideMedia>()

/** Looks where the media were last seen, then where the project file says, and at last where they were copied from. */
async function findMedia(
  { scope, entry }: ProjectFileReference,
  projectFolder: string,
  assetFolder: string,
): Promise<FoundMedia | null> {
  const { uri, lastKnownPath, itemPaths, itemFiles, assetId } = entry.source
  const isFolder = scope === 'material' && entry.kind === 'image-folder'
  const referred = uri.startsWith('project-file:') ? resolveProjectFileUri(uri, projectFolder) : undefined
  for (const path of new Set([lastKnownPath, referred])) {
    if (typeof path !== 'string' || !isAbsolute(path) || !(await isThere(path, isFolder))) continue
    const ownPictures =
      isFolder && path === referred && Array.isArray(itemFiles)
        ? itemFiles.map((file) => resolveProjectFileUri(file, projectFolder))
        : undefined
    if (path === referred && path.startsWith(assetFolder + sep))
      return { isInPlace: true, asset: { location: path, ...(ownPictures && { itemPaths: ownPictures }) } }
    if (!isFolder && !(await orUnavailable(isMedium(path)))) continue
    if (!(await isReadable(path))) continue
    const pictures = isFolder ? [itemPaths, ownPictures].find((list) => Array.isArray(list) && list.length > 0) : undefined
    const digest = !isFolder && typeof assetId === 'string' && /^[0-9a-f]{64}$/.test(assetId) ? assetId : null
    return { isInPlace: false, path, isFolder, itemPaths: pictures ?? null, digest }
  }
  for (let origin = origins.get(lastKnownPath ?? ''); origin; origin = origins.get(origin.path))
    if ((await isThere(origin.path, isFolder)) && (await isReadable(origin.path))) return origin
  return null
}

const isThere = (path: string, isFolder: boolean) =>
  orUnavailable(lookAt(path).then((found) => (isFolder ? found.isDirectory() : found.isFile())))

const isReadable = (path: string) => orUnavailable(assertReadable(path).then(() => true))

/** Whatever the file system has against it, a share that is gone too: media out of reach must not keep the work unsaved. */
const orUnavailable = (answer: Promise<boolean>): Promise<boolean> => answer.catch(() => false)

/** Makes the stored entry name the copy, and answers what the open project has to know of it. */
function bind({ key, scope, entry }: ProjectFileReference, asset: Asset, projectFolder: string): ProjectFileBinding {
  const uriOf = (path: string) => createProjectFileUri(relative(projectFolder, path))
  const { lastKnownPath: _lastKnownPath, itemPaths: _itemPaths, ...source } = entry.source
  source.uri = uriOf(asset.location)
  if (asset.itemPaths) source.itemFiles = asset.itemPaths.map(uriOf)
  entry.source = source
  const open = { ...source, lastKnownPath: asset.location, ...(asset.itemPaths && { itemPaths: asset.itemPaths }) }
  if (scope === 'material') return { key, source: open }
  entry.sourceUrl = ''
  return { key, source: open, sourceUrl: '' }
}

function describe({ key, entry }: ProjectFileReference): MissingProjectFile {
  return { id: String(entry.id ?? entry.slot ?? ''), name: entry.name || key, uri: entry.source.uri }
}
