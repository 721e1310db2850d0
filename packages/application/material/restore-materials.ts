import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import { shownMaterials } from '#domain/scene/shown-materials.ts'

export interface RestoreMaterialsOptions {
  readonly kind: string
  /** Those that need no work: they don't wait for the others. */
  readonly comesAtOnce?: (material: Material) => boolean
  /** Those that the others need not wait for. */
  readonly takesLong?: (material: Material) => boolean
  /** Those that somebody waits for by now: they come next. */
  readonly isAwaited: (material: Material) => boolean
  /** False once another project is open, or the service is closed. */
  readonly isCurrent: () => boolean
  /** Told at once for every material, in the order of the project: each has its card while it waits. */
  readonly announce: (material: Material) => void
  /** Tells of its failures itself. */
  readonly restore: (material: Material) => Promise<void>
}

/**
 * Prepares the materials of one kind, one after another. Opening the project waits for those that a scene shows; the others
 * follow behind it, so that a large project neither opens slowly nor loses what a time limit would cut off.
 */
export async function restoreMaterials(
  project: ProjectDocument,
  { kind, comesAtOnce = () => false, takesLong = () => false, isAwaited, isCurrent, announce, restore }: RestoreMaterialsOptions,
): Promise<void> {
  async function inOrder(materials: readonly Material[]): Promise<void> {
    const left = [...materials]
    while (left.length > 0 && isCurrent()) {
      const [next] = left.splice(Math.max(0, left.findIndex(isAwaited)), 1)
      if (next) await restore(next)
    }
  }

  const shown = shownMaterials(project)
  const own = project.workspace.materials.filter((material) => material.kind === kind)
  own.forEach(announce)
  await inOrder(own.filter(comesAtOnce))
  const slow = own.filter((material) => !comesAtOnce(material))
  await inOrder(slow.filter(({ id }) => shown.has(id)))
  const hidden = slow.filter(({ id }) => !shown.has(id))
  void inOrder([...hidden.filter((material) => !takesLong(material)), ...hidden.filter(takesLong)])
}
