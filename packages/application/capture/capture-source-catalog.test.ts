import { expect, test, vi } from 'vitest'
import type { DesktopWindow } from '#contracts/capture/desktop-windows.ts'
import { createCaptureSelection } from './capture-selection.ts'
import { createCaptureSourceCatalog } from './capture-source-catalog.ts'

const window = (windowId: number, title: string, more: Partial<DesktopWindow> = {}): DesktopWindow => ({
  ...{ windowId, title, pid: 10, ownerName: 'Editor', bundleId: 'editor', onScreen: true, regularApplication: true },
  ...more,
})

function desk(...windows: DesktopWindow[]) {
  const all = { windows }
  const catalog = createCaptureSourceCatalog({
    listSources: async () => [{ id: 'screen:1:0', name: 'HDMI-1', displayId: '1', thumbnailUrl: 'screen picture' }],
    registry: { listWindows: async () => all.windows },
    excludedPids: () => [99],
    ownSourceId: () => 'window:7:0',
    readThumbnail: async (number) => (number === 1 ? 'window picture' : ''),
    onError: vi.fn(),
  })
  return { all, catalog }
}

test('the operator chooses among screens and windows, none of them the studio or without a name', async () => {
  const { catalog } = desk(
    window(1, 'notes.txt'),
    window(2, 'EDITOR'),
    window(3, 'hidden', { onScreen: false }),
    window(4, ' ', { onScreen: false }),
    window(5, 'studio', { pid: 99 }),
    window(6, 'panel', { regularApplication: false }),
    window(7, 'own'),
    window(8, 'Software Cursor'),
  )
  expect((await catalog.list()).map(({ kind, name }) => [kind, name])).toEqual([
    ['screen', 'HDMI-1'],
    ['window', 'EDITOR'],
    ['window', 'Editor — hidden'],
    ['window', 'Editor — notes.txt'],
  ])
  expect(await Promise.all(['window:1:0', 'window:2:0', 'screen:1:0', 'window:5:0'].map(catalog.thumbnail))).toEqual([
    'window picture',
    '',
    'screen picture',
    '',
  ])
})

const stored = { bundleId: 'editor', ownerName: 'Editor', title: 'notes.txt', pid: 10 }

test.each([
  ['its number', [window(1, 'notes.txt'), window(2, 'notes.txt')], 'window:1:0'],
  ['its number and process, whatever its title is now', [window(1, 'notes.txt *')], 'window:1:0'],
  [
    'program and title when its number belongs to another program',
    [window(1, 'x', { bundleId: 'player' }), window(5, 'notes.txt', { pid: 11 })],
    'window:5:0',
  ],
  ['its process when others are called alike', [window(5, 'notes.txt', { pid: 11 }), window(6, 'notes.txt')], 'window:6:0'],
  ['nothing that is left', [window(5, 'letter.txt')], undefined],
])('a stored window is found by %s', async (_by, windows, id) => {
  const { catalog } = desk(...windows)
  expect((await catalog.resolveBinding({ captureId: 'window:1:0', windowIdentity: stored }))?.id).toBe(id)
})

test('two windows that could be meant are never guessed', async () => {
  const { catalog } = desk(window(5, 'notes.txt', { pid: 11 }), window(6, 'notes.txt', { pid: 12 }))
  const asked = { captureId: 'window:1:0', windowIdentity: stored }
  await expect(catalog.resolveBinding(asked)).rejects.toMatchObject({ code: 'CAPTURE_SOURCE_AMBIGUOUS' })
  await expect(catalog.resolveBinding({ ...asked, probe: true })).rejects.toThrow('Несколько окон соответствуют источнику.')
})

test('a minimised window is brought back under guard; a look, a quiet return and a card left since wake nobody', async () => {
  const { all, catalog } = desk(window(1, 'notes.txt', { onScreen: false }))
  const guard = vi.fn()
  let isPreparing = false
  const keepWindowVisible = vi.fn(async () => {
    all.windows = [window(1, 'notes.txt')]
    return { ok: true } as const
  })
  const selection = createCaptureSelection({
    catalog,
    guard,
    isPreparing: () => isPreparing,
    registry: { keepWindowVisible, activateApplication: async () => true },
  })
  expect(await selection.selectedSource()).toBeNull()
  expect(await selection.select({ captureId: 'window:1:0', probe: true })).toMatchObject({ id: 'window:1:0' })
  expect(await selection.selectedSource()).toBeNull()
  await selection.select({ captureId: 'window:1:0', background: true })
  await selection.select('window:1:0')
  expect([keepWindowVisible.mock.calls.length, guard.mock.calls.length]).toEqual([0, 0])

  isPreparing = true
  await selection.select('window:1:0')
  expect(await selection.selectedSource()).toMatchObject({ id: 'window:1:0', systemWindow: { onScreen: true } })
  expect(guard.mock.calls).toEqual([[true]])
  selection.finish('window:2:0')
  selection.finish('window:1:0')
  expect(guard.mock.calls).toEqual([[true], [false]])

  await expect(selection.select('window:3:0')).rejects.toMatchObject({ code: 'CAPTURE_SOURCE_UNAVAILABLE' })
  expect(await selection.selectedSource()).toBeNull()
})
