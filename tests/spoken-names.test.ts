import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { openOperatorPage } from './operator-page.ts'

const SCRIPT = `
import { createStudioBundleDialog } from './apps/desktop/renderer/bundle/studio-bundle-dialog.ts'
import { createPermissionDialog, createPermissionRow } from './apps/desktop/renderer/permissions/permission-dialog.ts'
import { createDomProjectShellView } from './apps/desktop/renderer/project/project-shell-view.ts'
import { openContextMenu } from './apps/desktop/renderer/toolkit/context-menu.ts'
import { showStudioDialog } from './apps/desktop/renderer/toolkit/studio-dialog.ts'
const view = createDomProjectShellView(document)
document.body.inert = false
const kinds = ['image', 'pdf', 'video', 'audio']
const entries = kinds.map((kind) => ({ material: { id: kind, kind, name: 'Зал', source: { uri: '' }, metadata: { hasAudio: true }, settings: {} }, status: 'ready' }))
view.renderImages(entries.slice(0, 1))
view.renderPdfs(entries.slice(1, 2))
view.renderVideos(entries.slice(2, 3))
view.renderAudioMaterials(entries.slice(3))
view.render({ status: 'ready', title: 'Показ', recentProjects: [], error: null, warning: null, catalog: { activePageId: 'page-1', materialOrder: kinds, compactMaterialIds: [], pages: [{ id: 'page-1', name: 'Открытие', materialIds: kinds }] } })
const permissions = createPermissionDialog(document, 'Студия')
permissions.querySelector('ul').append(createPermissionRow(document, 'camera', 'Камера', 'needed').row)
const open = (dialog) => (document.body.append(dialog), dialog.showModal())
Object.assign(globalThis, {
  places: {
    'the desk with every pane': () => document.querySelectorAll('#lowerWorkspace [hidden]').forEach((pane) => pane.hidden = false),
    'a menu': () => openContextMenu(document, { at: { clientX: 9, clientY: 9 }, items: [{ label: 'Переименовать', act() {} }] }),
    'the question before an unsaved project is left': () => void showStudioDialog(document, { filename: 'Форум', finderLabel: 'Выбрать…' }),
    'the permissions': () => open(permissions),
    'the sets': () => open(createStudioBundleDialog(document).dialog),
  },
})`

type Probe = typeof globalThis & { places: Readonly<Record<string, () => void>> }

const SPOKEN = new Set([
  ...['button', 'checkbox', 'combobox', 'link', 'listbox', 'menuitem', 'option', 'radio', 'searchbox', 'slider', 'spinbutton'],
  ...['switch', 'tab', 'textbox', 'dialog', 'alertdialog', 'region', 'toolbar'],
])

let desk: Awaited<ReturnType<typeof openOperatorPage>>
beforeAll(async () => {
  desk = await openOperatorPage(SCRIPT)
  await desk.page.waitForFunction(() => 'places' in globalThis)
})
afterAll(() => desk?.dispose())

/** What a screen reader would announce without saying what it is. */
async function nameless(page: Page): Promise<readonly string[]> {
  const session = await page.context().newCDPSession(page)
  const { nodes } = await session.send('Accessibility.getFullAXTree')
  const spoken = nodes.filter(({ ignored, role }) => !ignored && SPOKEN.has(role?.value))
  expect(spoken.length).toBeGreaterThan(0)
  const unnamed = spoken.filter(({ name }) => !name?.value.trim())
  const found = await Promise.all(
    unnamed.map(({ backendDOMNodeId: backendNodeId }) =>
      session.send('DOM.getOuterHTML', backendNodeId ? { backendNodeId } : {}),
    ),
  )
  return found.map(({ outerHTML }) => outerHTML)
}

test('whatever can be used or entered has a name for those who hear the page', async () => {
  const { page } = desk
  for (const place of await page.evaluate(() => Object.keys((globalThis as Probe).places))) {
    await page.evaluate((name) => (globalThis as Probe).places[name]?.(), place)
    expect(await nameless(page), place).toEqual([])
  }
})
