import { mediaUrl } from '#platform/page/media-address.ts'

interface Thumbnails {
  readonly urls: Map<string, string>
  readonly listeners: Set<(materialId: string) => void>
}

const registries = new WeakMap<Document, Thumbnails>()

function thumbnailsOf(document: Document): Thumbnails {
  const thumbnails = registries.get(document) ?? { urls: new Map(), listeners: new Set() }
  registries.set(document, thumbnails)
  return thumbnails
}

/** Gives a material the picture that every pane shows for it; an empty address takes it back. */
export function publishMaterialThumbnail(document: Document, materialId: string, url: string): void {
  const { urls, listeners } = thumbnailsOf(document)
  if (url === (urls.get(materialId) ?? '')) return
  if (url === '') urls.delete(materialId)
  else urls.set(materialId, url)
  for (const listener of [...listeners]) listener(materialId)
}

export function subscribeMaterialThumbnail(document: Document, listener: (materialId: string) => void): () => void {
  const { listeners } = thumbnailsOf(document)
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

export function readMaterialThumbnail(document: Document, materialId: string): string {
  return thumbnailsOf(document).urls.get(materialId) ?? ''
}

/** The picture of a material as the operator knows it: the published one, else the one on its card. */
export function readCatalogueMaterialThumbnail(document: Document, materialId: string): string {
  const published = readMaterialThumbnail(document, materialId)
  if (published !== '') return published
  const card = `#materialsWorkspacePane .media-item[data-material-id="${CSS.escape(materialId)}"]`
  const picture = document.querySelector(`${card} [data-material-poster]`)
  return mediaUrl(picture?.getAttribute(picture.tagName === 'VIDEO' ? 'poster' : 'src') ?? '')
}
