// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest'
import { DISPLAY_INVENTORY_CHANGED } from '#contracts/channels/project-shell-channels.ts'
import { CAPTURE_PROBLEM } from '../capture/capture-problems.ts'
import { createMaterialsUnderWay } from '../material/materials-under-way.ts'
import { createDirectionWorkspaceController } from './direction-workspace-controller.ts'

let workspace: ReturnType<typeof createDirectionWorkspaceController>
afterEach(() => workspace.dispose())

const tell = (materialId: string, problem: string) =>
  document.dispatchEvent(new CustomEvent(CAPTURE_PROBLEM, { detail: { materialId, problem } }))

/** Two outputs with the same on Preview, and one camera. Whatever is asked of them waits until the test refuses it. */
function openDesk(previewPresentation: object | null) {
  const asked: { readonly of: string; readonly type: string; readonly refuse: (error: Error) => void }[] = []
  const ask = (of: string, type: string) => new Promise<never>((_, refuse) => void asked.push({ of, type, refuse }))
  const quiet = { subscribe: () => () => {} }
  const onError = vi.fn()
  let hearOutput = (_event: object) => {}
  let hearDisplays = (_event: object) => {}
  const groups: Readonly<Record<string, object>> = {
    captureCommands: { handle: async () => ({ materialId: 'camera' }) },
    sceneCommands: {
      handle: ({ directionId, type }: { readonly directionId: string; readonly type: string }) => ask(directionId, type),
    },
    output: {
      command: async ({ type, outputId }: { readonly type: string; readonly outputId: string }) =>
        type === 'attach' ? ask(outputId, type) : { state: 'detached' },
      subscribe(listener: typeof hearDisplays) {
        hearDisplays = listener
        return () => {}
      },
    },
    directionViews: {
      connect: async () => ({
        scene: { revision: 1, previewMaterialId: previewPresentation && 'a', programMaterialId: null },
        previewPresentation,
      }),
      disconnect: async () => {},
      preview: async () => {},
      layout() {},
      subscribe: quiet.subscribe,
      subscribeReady: quiet.subscribe,
      subscribeOutput(listener: typeof hearOutput) {
        hearOutput = listener
        return () => {}
      },
    },
  }
  workspace = createDirectionWorkspaceController({
    document,
    bridge: new Proxy({}, { get: (_, name) => groups[String(name)] ?? quiet }) as never,
    captures: () => ({
      listWorkspaceSources: async () => [{ id: 'camera', kind: 'device', name: 'Камера' }] as never,
      readSourceThumbnail: async () => '',
      presentVisual: async () => false,
      releaseVisual() {},
    }),
    outputSettings: { getDirectionSettings: () => ({}) } as never,
    materialMenu: () => undefined,
    importSelection: async () => undefined,
    reportImportFailure() {},
    underWay: createMaterialsUnderWay(),
    getSession: () => 'project',
    idFactory: () => crypto.randomUUID(),
    now: () => new Date().toISOString(),
    onError,
  })
  const find = <Type extends HTMLElement>(id: string) => document.querySelector<Type>(`#${id}`)!
  return {
    asked,
    find,
    onError,
    tellOutput: (event: object) => hearOutput(event),
    changeDisplays: () => hearDisplays({ type: DISPLAY_INVENTORY_CHANGED }),
  }
}

test('what one output still waits for holds up no button of another, and is no trouble there', async () => {
  const { asked, find, onError } = openDesk({ kind: 'image', url: 'lyr-image://frame/a' })
  const buttons = ['directionTakeBtn', 'directionAirBtn'].map((id) => find<HTMLButtonElement>(id))
  const areDisabled = () => buttons.map(({ disabled }) => disabled)
  for (const output of ['physical-1', 'physical-2']) {
    await workspace.open(output)
    await expect.poll(areDisabled).toEqual([false, false])
    for (const button of buttons) button.click()
    expect(areDisabled()).toEqual([true, true])
  }
  expect(asked.map(({ of }) => of)).toEqual(['physical-1', 'physical-1', 'physical-2', 'physical-2'])
  for (const one of asked.slice(0, 2)) one.refuse(new Error('Источник не ответил.'))
  await expect.poll(() => onError.mock.calls.length).toBe(2)
  expect(find('directionStatus').textContent).not.toContain('Источник')
  expect(areDisabled()).toEqual([true, true])
})

test('a source is taken right after it was picked, also where there was nothing to take before', async () => {
  const { asked, find } = openDesk(null)
  await workspace.open('physical-1')
  find('directionMaterials').querySelector<HTMLElement>('[data-stream-workspace-tab=capture]')?.click()
  const card = () => find('directionCaptureList').querySelector<HTMLElement>('.capture-source-card')
  await expect.poll(card).toBeTruthy()
  card()?.click()
  find('directionTakeBtn').click()
  await expect.poll(() => asked.map(({ type }) => type)).toEqual(['scene.preview.assign.v1', 'scene.take.v1'])
})

test('that a source is away is said of a press only until it is back', async () => {
  const { asked, find } = openDesk({ kind: 'image', url: 'lyr-image://frame/a' })
  await workspace.open('physical-1')
  await expect.poll(() => find('directionTakeBtn').matches(':disabled')).toBe(false)
  find('directionTakeBtn').click()
  tell('camera', 'Источник отключён.')
  asked[0]?.refuse(new Error('CAPTURE_SOURCE_UNAVAILABLE'))
  const status = () => find('directionStatus').textContent
  await expect.poll(status).toContain('временно недоступен')
  tell('camera', '')
  expect(status()).not.toContain('временно недоступен')
})

test('of several sources that are away from a composition on Preview, each comes back by itself', async () => {
  const layers = ['left', 'right'].map((id) => ({ id, materialId: id, presentation: { kind: 'capture' } }))
  const { find } = openDesk({ kind: 'composition', layers })
  const picture = () => find('directionWorkspacePreviewMedia').querySelector('[data-composition-visual]')
  for (const { id } of layers) tell(id, 'Источник отключён.')
  await workspace.open('physical-1')
  await expect.poll(picture).toBeTruthy()
  for (const id of ['right', 'left']) {
    const before = picture()
    tell(id, '')
    expect(picture()).not.toBe(before)
  }
})

test('an output that is told in its settings to follow the main one leaves the keys there', async () => {
  const { find, tellOutput } = openDesk({ kind: 'image', url: 'lyr-image://frame/a' })
  await workspace.open('physical-1')
  expect(document.activeElement).toBe(find('directionWorkspacePanel'))
  const setting = document.body.appendChild(document.createElement('select'))
  setting.focus()
  tellOutput({ outputId: 'physical-1', snapshot: { state: 'detached', sourceMode: 'main' } })
  await expect.poll(() => find('directionTakeBtn').matches(':disabled')).toBe(true)
  await expect.poll(() => find('directionWorkspacePanel').matches('.hidden')).toBe(false)
  expect(document.activeElement).toBe(setting)
})

test('why an output could not go on air is said only until other displays are there', async () => {
  const { asked, find, changeDisplays } = openDesk(null)
  await workspace.open('physical-1')
  const status = () => find('directionStatus').textContent
  find('directionAirBtn').click()
  asked[0]?.refuse(new Error('Экран не подключён.'))
  await expect.poll(status).toBe('Экран не подключён.')
  changeDisplays()
  expect(status()).not.toBe('Экран не подключён.')
})
