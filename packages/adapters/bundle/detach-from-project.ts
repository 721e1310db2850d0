import { isAbsolute } from 'node:path'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import { projectFileReferences } from '#contracts/project/project-file-references.ts'

/**
 * A bundle does not carry the folder of its project: what was named by its place there is from now on named by where it was
 * last found. Changes the document.
 */
export function detachFromProject(project: ProjectDocument, { needsFiles }: { readonly needsFiles: boolean }): void {
  for (const { key, entry } of projectFileReferences(project)) {
    const { uri, lastKnownPath, itemFiles: _, ...source } = entry.source
    if (!uri.startsWith('project-file:')) continue
    if (needsFiles && !(lastKnownPath && isAbsolute(lastKnownPath)))
      throw new Error(`Не найден файл для материала «${entry.name || entry.id}».`)
    const kind = entry.kind === 'image-folder' ? 'folder' : 'file'
    entry.source = { ...source, uri: `external-${kind}:bundle-${key}`, ...(lastKnownPath && { lastKnownPath }) }
  }
}
