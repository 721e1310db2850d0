import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import { isStudioMadeName } from '../../localization/studio-made-name.ts'

/**
 * The materials by their ids, as they are named where one is chosen from a list. Songs from several sticks may all be called
 * "Track 01": these bear the numbers of their cards, too.
 */
export function tellApart({ materials, catalog }: ProjectDocument['workspace']): ReadonlyMap<string, Material> {
  const bearers = new Map<string, number>()
  for (const { name } of materials) bearers.set(name, (bearers.get(name) ?? 0) + 1)
  return new Map(
    materials.map((material) => {
      const { id, kind, name } = material
      // Compositions are renamed under the name that they have here.
      if (bearers.get(name) === 1 || kind === 'composition') return [id, material]
      const numbered = `${name} · ${(catalog.materialOrder?.indexOf(id) ?? -1) + 1}`
      // What was translated still has to be.
      return [id, isStudioMadeName(name) && !isStudioMadeName(numbered) ? material : { ...material, name: numbered }]
    }),
  )
}
