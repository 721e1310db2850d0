// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { bindCatalogInteractions } from './catalog-interactions.ts'
import type { CatalogActions } from './project-shell-controller.ts'

// Two rounds run the same gestures. In the first the generation rises between beginning and
// finishing each one, so both results must be dropped; in the second it stands still, so both must
// arrive.
test('what is begun on a page does not reach the page of that name in the next project', async () => {
  document.body.innerHTML = `
    <button id="materialsModeBtn"></button><div id="lowerWorkspace"></div>
    <section id="materialsWorkspacePane">
      <div class="material-pages"><button data-material-page-id="page-2"><span>Гости</span></button></div>
      <button id="materialPageAdd"></button><div class="media-tray"></div>
    </section>`
  // The test page knows no popovers.
  Object.assign(HTMLElement.prototype, { showPopover() {} })
  const tab = document.querySelector('[data-material-page-id]') ?? expect.fail()
  const sent: string[] = []
  const actions = {
    removeCatalogPage: async (id: string) => void sent.push(`remove ${id}`),
    renameCatalogPage: async (id: string, name: string) => void sent.push(`rename ${id} ${name}`),
  } as unknown as CatalogActions
  // Both pages bear the same name, so only the id tells them apart. There have to be two, because
  // removal is disabled in the menu when a single page is left.
  const pages = ['page-1', 'page-2'].map((id) => ({ id, name: 'Гости', materialIds: [] }))
  let generation = 1
  bindCatalogInteractions({
    document,
    getCatalog: () => ({ pages }),
    getGeneration: () => generation,
    actions,
    onAdd: vi.fn(),
  })

  const press = (selector: string) => (document.querySelector<HTMLElement>(selector) ?? expect.fail(selector)).click()
  async function removeAndRename(meanwhile: () => void) {
    tab.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true }))
    press('[role=menu] .danger')
    // Called after the dialog is open and again after the name field is, since each action
    // remembers the generation it began in: 1 becomes 2 before the confirmation, then 2 becomes 3
    // before Enter.
    meanwhile()
    press('.app-confirm-ok')
    // The answer of the dialog arrives through promises, so a turn of the event loop lets the
    // removal settle before the renaming begins.
    await new Promise((resolve) => setTimeout(resolve))
    tab.dispatchEvent(new MouseEvent('dblclick', { bubbles: true }))
    const field = tab.querySelector('input') ?? expect.fail()
    field.value = 'Хор'
    meanwhile()
    field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }))
  }
  await removeAndRename(() => (generation += 1))
  expect(sent).toEqual([])
  await removeAndRename(() => {})
  expect(sent).toEqual(['remove page-2', 'rename page-2 Хор'])
})
