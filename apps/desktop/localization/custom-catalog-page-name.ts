import { isPinnedPageId } from '#contracts/project/normalize-catalog.ts'
import { ALL_MATERIALS } from '#contracts/project/project-document.ts'

/** Whether the operator gave a page its name. The studio's own names are translated, his are not. */
export function isCustomCatalogPageName({ id, name }: { readonly id: string; readonly name: string }): boolean {
  if (id === ALL_MATERIALS || isPinnedPageId(id)) return false
  const number = /^page-(\d+)$/.exec(id)?.[1]
  return number === undefined || name !== `Страница ${number}`
}
