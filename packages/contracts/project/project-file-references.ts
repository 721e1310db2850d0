import { isText, ownField } from '../core/shape.ts'
import type { ProjectDocument, ProjectFileSource } from './project-document.ts'

/** A material or an overlay that shows a file: the record of the document itself, so that its source can be rewritten in place. */
export interface ProjectFileEntry {
  id?: string
  slot?: number
  kind?: string
  name?: string
  source: ProjectFileSource
  sourceUrl?: string
}

export interface ProjectFileReference {
  readonly key: string
  readonly entry: ProjectFileEntry
  readonly scope: 'material' | 'studio-overlay' | 'stream-overlay'
}

/** Every record of a project that points to a file: materials, studio overlays, stream overlays. */
export function projectFileReferences({ workspace }: ProjectDocument): ProjectFileReference[] {
  return [
    ...references('material', workspace.materials),
    ...references('studio-overlay', workspace.overlays),
    ...references('stream-overlay', workspace.streamScene.overlays),
  ]
}

function references(scope: ProjectFileReference['scope'], entries: unknown): ProjectFileReference[] {
  if (!Array.isArray(entries)) return []
  return entries.flatMap((entry: unknown, index) =>
    isFileEntry(entry) ? [{ key: `${scope}:${entry.id ?? entry.slot ?? index}`, entry, scope }] : [],
  )
}

function isFileEntry(entry: unknown): entry is ProjectFileEntry {
  const uri = ownField(ownField(entry, 'source'), 'uri')
  return isText(uri) && /^(external-file|external-folder|project-file):/.test(uri)
}
