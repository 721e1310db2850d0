import { deepEqual } from '#contracts/core/deep-equal.ts'
import type { ProjectDocument } from '#contracts/project/project-document.ts'

/** What the operator has made of a project: which page he looks at is none of it. */
export const workOf = ({ workspace }: ProjectDocument) => ({
  ...workspace,
  catalog: { ...workspace.catalog, activePageId: null },
})

/** Whether nothing would be lost if one of the two took the other's place. */
export const isSameWork = (one: ProjectDocument, other: ProjectDocument): boolean => deepEqual(workOf(one), workOf(other))
