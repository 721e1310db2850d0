import { deepCopy } from '#contracts/core/deep-copy.ts'
import { deepEqual } from '#contracts/core/deep-equal.ts'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import { projectFileReferences } from '#contracts/project/project-file-references.ts'
import { validateProjectDocument } from '#contracts/project/validate-project-document.ts'
import { removeMaterialsFromProject } from '../scene/remove-materials.ts'
import { workOf } from './is-same-work.ts'

/** What stands on the surfaces leaves them with the project anyhow. */
function withoutScenes(document: ProjectDocument) {
  const { scene: _scene, directionScenes: _directionScenes, streamScene, ...work } = workOf(document)
  const { previewMaterialId: _previewMaterialId, liveMaterialId: _liveMaterialId, ...stream } = streamScene
  return { ...work, stream }
}

/** Whether an operator has worked on a project since it looked like `before`: more than an import that still brings files. */
export function hasNewWork(before: ProjectDocument, now: ProjectDocument): boolean {
  const known = new Set(before.workspace.materials.map(({ id }) => id))
  const imported = projectFileReferences(now).flatMap(({ scope, entry: { id = '' } }) =>
    scope === 'material' && !known.has(id) ? [id] : [],
  )
  const rest = deepCopy(now)
  removeMaterialsFromProject(rest, new Set(imported))
  return !deepEqual(withoutScenes(before), withoutScenes(validateProjectDocument(rest)))
}
