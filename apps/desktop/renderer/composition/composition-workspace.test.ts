// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { normalizeComposition } from '#contracts/composition/composition.ts'
import type { Material } from '#contracts/project/project-document.ts'
import { createEmptyProject } from '#domain/project/empty-project.ts'
import { getStudioWorkspaceNavigation } from '../toolkit/studio-workspace-navigation.ts'
import { createCompositionWorkspace, type CompositionWorkspace } from './composition-workspace.ts'

interface SentCommand {
  readonly type: string
  readonly payload: { readonly materialId: string | null; readonly label: string }
}

let workspace: CompositionWorkspace
let tellProject: (event: { type: string; project?: unknown }) => void
/** Answers a composition command when the test likes. */
let answer: (result: object) => void
const compositions = vi.fn((_command: SentCommand) => new Promise<object>((resolve) => (answer = resolve)))
const captures = vi.fn(async (_command: object) => ({ ok: true, materialId: 'new camera' }))

const now = () => '2026-01-01T00:00:00.000Z'
const settled = () => new Promise((resolve) => setTimeout(resolve))
const status = () => document.querySelector('[role="status"]')?.textContent
const button = (text: string) => [...document.querySelectorAll('button')].find(({ textContent }) => textContent?.includes(text))!
const submit = () => document.querySelector('.composition-editor')!.dispatchEvent(new Event('submit', { cancelable: true }))

function enter(field: HTMLInputElement | HTMLSelectElement, value: string, event: 'input' | 'change') {
  field.value = value
  field.dispatchEvent(new Event(event))
}

const material = (id: string, more: object = {}): Material => ({
  ...{ id, kind: 'image', name: id, source: { uri: '' }, settings: {} },
  ...more,
})
const window = { id: 'w', materialId: 'photo', x: 4, y: 8, width: 44, height: 40 }
const composed = material('both', { kind: 'composition', composition: normalizeComposition({ windows: [window] }) })
const known = material('known camera', { kind: 'capture', source: { uri: '', captureId: 'camera 1', captureKind: 'device' } })

function openProject(projectId: string, materials = [material('photo'), known, composed], type = 'project-shell.activated.v1') {
  const project = createEmptyProject({ projectId, now })
  tellProject({ type, project: { ...project, workspace: { ...project.workspace, materials } } })
}

function openComposition() {
  button('both').click()
  document.querySelector<HTMLElement>('.layer-name')!.click()
}

beforeEach(async () => {
  vi.clearAllMocks()
  document.body.innerHTML = `<button id="materialsModeBtn"></button><button id="compositionModeBtn"></button>
    <div id="lowerWorkspace"><section id="materialsWorkspacePane"></section></div><button id="compositionAdd"></button>`
  let count = 0
  workspace = createCompositionWorkspace({
    document,
    navigation: getStudioWorkspaceNavigation(document),
    bridge: {
      projectEvents: { subscribe: (listener) => ((tellProject = listener as never), () => {}) },
      compositionCommands: { handle: compositions as never },
      captureCommands: { handle: captures as never },
    },
    captures: { listWorkspaceSources: async () => ['camera 1', 'camera 2'].map((id) => ({ id, kind: 'device', name: id })) },
    idFactory: () => `id ${(count += 1)}`,
    now,
  })
  openProject('evening')
  document.getElementById('compositionModeBtn')!.click()
  await settled()
  openComposition()
})
afterEach(() => workspace.dispose())

const left = () => document.querySelector<HTMLInputElement>('[aria-label="Положение и размер · Слева, %"]')!

test('what is edited while a save runs stays unsaved, and the next save takes it', async () => {
  enter(left(), '10', 'input')
  submit()
  enter(left(), '20', 'input')
  answer({ ok: true, materialId: 'both' })
  await settled()
  expect(status()).toBe('Есть несохранённые изменения.')
  submit()
  answer({ ok: true, materialId: 'both' })
  await settled()
  expect(status()).toBe('Композиция сохранена.')
  submit()
  expect(compositions).toHaveBeenCalledTimes(2)
})

test('the answer to a save says nothing in the next project', async () => {
  enter(left(), '10', 'input')
  submit()
  openProject('morning', [])
  answer({ ok: false, error: { message: 'Слишком поздно.' } })
  await settled()
  expect(status()).toBe('')
  expect(document.querySelector('.color-row')).toBeNull()
})

test('saving the project takes every edited composition along, but no empty new one', async () => {
  enter(left(), '10', 'input')
  button('Новая композиция').click()
  const flushed = workspace.flush()
  await settled()
  answer({ ok: true, materialId: 'both' })
  await flushed
  expect(compositions.mock.calls.map(([{ payload }]) => payload.label)).toEqual(['both'])
  openComposition()
  enter(left(), '12', 'input')
  const refused = workspace.flush()
  await settled()
  answer({ ok: false, error: { message: 'Диск полон.' } })
  await expect(refused).rejects.toMatchObject({ errors: [new Error('Композиция «both» не сохранена. Диск полон.')] })
})

test('a composition whose material was removed can still be edited and saved', async () => {
  openProject('first')
  openComposition()
  const project = createEmptyProject({ projectId: 'first', now })
  const workspaceWithout = { ...project.workspace, materials: [known, composed] }
  tellProject({ type: 'project-shell.updated.v1', project: { ...project, workspace: workspaceWithout } })
  enter(left(), '12', 'input')
  void workspace.flush()
  await settled()
  expect(compositions.mock.lastCall?.[0].payload).toMatchObject({ composition: { windows: [{ materialId: null, x: 12 }] } })
})

test('songs and web pages of the same name are offered with the numbers of their cards', () => {
  const { workspace: empty, ...project } = createEmptyProject({ projectId: 'gala', now })
  const names = { photo: 'photo', hers: 'Track 01', his: 'Track 01', votes: 'Браузер 1', score: 'Браузер 1' }
  const materials = [composed, ...Object.entries(names).map(([id, name]) => material(id, { name }))]
  const catalog = { ...empty.catalog, materialOrder: ['his', 'photo', 'both', 'hers', 'votes', 'score'] }
  tellProject({ type: 'project-shell.activated.v1', project: { ...project, workspace: { ...empty, catalog, materials } } })
  openComposition()
  const offered = [...document.querySelectorAll<HTMLElement>('[aria-label="Материал слоя"] option')].slice(1, 6)
  expect(offered.map(({ textContent }) => textContent)).toEqual([
    'photo',
    'Track 01 · 4',
    'Track 01 · 1',
    'Браузер 1 · 5',
    'Браузер 1 · 6',
  ])
  expect(offered.map((option) => option.getAttribute('translate'))).toEqual(['no', 'no', 'no', null, null])
})

test('a window stays in the hand that drags it while materials join the project', () => {
  const tile = document.querySelector<HTMLElement>('.layout-tile')!
  tile.parentElement!.getBoundingClientRect = () => new DOMRect(0, 0, 100, 100)
  const point = (type: string, clientX: number) => tile.dispatchEvent(new PointerEvent(type, { clientX }))
  point('pointerdown', 0)
  point('pointermove', 10)
  openProject('evening', [material('photo'), composed, material('new photo')], 'project-shell.updated.v1')
  point('pointermove', 20)
  expect(left().value).toBe('24')
})

test('a connected camera becomes a material once, and then a layer', async () => {
  const choice = document.querySelector('select')!
  enter(choice, 'capture-source:camera 1', 'change')
  await settled()
  expect([choice.value, captures.mock.calls.length]).toEqual(['known camera', 0])
  enter(choice, 'capture-source:camera 2', 'change')
  await settled()
  expect(captures.mock.calls).toMatchObject([[{ type: 'capture.source.add.v1', payload: { source: { id: 'camera 2' } } }]])
  expect(choice.value).toBe('new camera')
})
