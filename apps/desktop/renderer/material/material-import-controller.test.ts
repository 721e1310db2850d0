import { expect, test } from 'vitest'
import { validateAudioMaterialCommand } from '#contracts/material/audio-material-command.ts'
import { validateImageCommand } from '#contracts/material/image-command.ts'
import { validateImageFolderCommand } from '#contracts/material/image-folder-command.ts'
import type { MaterialSelection } from '#contracts/material/material-selection.ts'
import { validatePdfCommand } from '#contracts/pdf/pdf-command.ts'
import { validatePresentationCommand } from '#contracts/presentation/presentation-command.ts'
import { validateVideoImportCommand } from '#contracts/video/video-command.ts'
import { describeMaterialImportFailure } from './describe-material-import-failure.ts'
import { createMaterialImportCommandRouter } from './material-import-command-router.ts'
import { createMaterialImportController, type MaterialImportResult } from './material-import-controller.ts'
import { createMaterialsUnderWay } from './materials-under-way.ts'

const video = (location: string): MaterialSelection => ({ location, kind: 'video' })

function setUp(importSelection: (location: string, pageId?: string) => Promise<unknown>, whenOpened = async () => {}) {
  const results: MaterialImportResult[] = []
  const onTheirWay: (string | null)[] = []
  const state = { session: 'a:1', page: 'page-2', receive: (_files: readonly File[]): unknown => undefined }
  const dialogs: ((selections: readonly MaterialSelection[]) => void)[] = []
  const controller = createMaterialImportController({
    view: {
      bindMaterialImportAction: () => () => {},
      bindMaterialDropAction(receive) {
        state.receive = receive
        return () => {}
      },
      showMaterialImport: (location) => void onTheirWay.push(location),
    },
    dialogs: {
      openMaterial: () => new Promise((resolve) => dialogs.push(resolve)),
      resolvePaths: async (paths) => paths.map(video),
    },
    importSelection: ({ location }, place) => importSelection(location, place?.pageId),
    receivingPage: () => state.page,
    getSession: () => state.session,
    filePath: (file) => file.name,
    underWay: createMaterialsUnderWay(whenOpened),
    onResult: (result) => void results.push(result),
  })
  const told = () => results.map((result) => [result.location, result.ok ? 'ok' : result.error.code])
  return { controller, state, dialogs, told, onTheirWay }
}

test('drops are imported one after another, and one bad file stops none of the others', async () => {
  const log: string[] = []
  const { controller, state, told } = setUp(async (location) => {
    log.push(`+${location}`)
    await new Promise((resolve) => setTimeout(resolve, 1))
    log.push(`-${location}`)
    if (location === 'b') throw new Error('Плохо')
    return location === 'c' ? null : { ok: true }
  })
  await Promise.all([state.receive(['a', 'b'].map((name) => new File([], name))), controller.importLocations(['c', 'd'])])
  expect(log.join(' ')).toBe('+a -a +b -b +c -c +d -d')
  expect(told()).toEqual([
    ['a', 'ok'],
    ['b', 'MATERIAL_IMPORT_FAILED'],
    ['c', 'MATERIAL_IMPORT_FAILED'],
    ['d', 'ok'],
  ])
})

test('what was chosen for one project never lands in the next', async () => {
  const { controller, state, told, onTheirWay } = setUp(async () => {
    state.session = 'b:2'
    return { ok: true }
  })
  await controller.importSelections(['1', '2', '3'].map(video))
  expect(told()).toEqual([
    ['1', 'ok'],
    ['2', 'MATERIAL_IMPORT_PROJECT_REPLACED'],
  ])
  expect(onTheirWay).toEqual(['1', null])

  // Also when its page has ended since.
  await controller.importLocations(['4'], { catalogScope: 'studio' }, 'a')
  expect(told().slice(2)).toEqual([['4', 'MATERIAL_IMPORT_PROJECT_REPLACED']])
})

test('a file that waits until the project is open is named meanwhile', async () => {
  let finish = () => {}
  const opening = new Promise<void>((resolve) => (finish = resolve))
  const { controller, told, onTheirWay } = setUp(
    async () => ({ ok: true }),
    () => opening,
  )
  const importing = controller.importSelections([video('a')])
  await new Promise((resolve) => setTimeout(resolve))
  expect([onTheirWay, told()]).toEqual([['a'], []])
  finish()
  await importing
  expect([onTheirWay, told()]).toEqual([['a', null], [['a', 'ok']]])
})

test('a second press joins the open dialog, and a later one opens the next while files are still on their way', async () => {
  const { controller, dialogs, told } = setUp(() => new Promise(() => {}))
  void controller.open()
  void controller.open()
  expect(dialogs).toHaveLength(1)
  dialogs[0]?.([video('a')])
  await new Promise((resolve) => setTimeout(resolve))
  void controller.open()
  expect(dialogs).toHaveLength(2)
  expect(told()).toEqual([])
})

test('every kind of file becomes a command that its service takes', async () => {
  const validators = {
    image: validateImageCommand,
    pdf: validatePdfCommand,
    'image-folder': validateImageFolderCommand,
    presentation: validatePresentationCommand,
    video: validateVideoImportCommand,
    audio: validateAudioMaterialCommand,
  }
  const ports = Object.fromEntries(
    Object.entries(validators).map(([kind, validate]) => [kind, { handle: async (command: object) => validate(command) }]),
  )
  const importSelection = createMaterialImportCommandRouter({ ports, idFactory: () => 'id', now: () => 'now' })
  for (const kind of Object.keys(validators) as (keyof typeof validators)[]) {
    const command = await importSelection({ location: '/a', kind }, { catalogScope: 'stream' })
    expect(command).toMatchObject({ commandId: 'id', createdAt: 'now', payload: { location: '/a', catalogScope: 'stream' } })
  }
})

test.each([
  ['/a.mkv', { code: 'OPERATION_TIMEOUT', message: '' }, 'Файл видео недоступен', /вовремя/],
  ['/a.PDF', { code: 'PDF_PASSWORD_REQUIRED', message: '' }, 'PDF недоступен', /паролем/],
  ['/a', { code: 'IMAGE_FILE_UNAVAILABLE', message: 'Нет доступа к файлу изображения.' }, 'Материал недоступен', /разрешения/],
  ['/a', { code: '', message: 'ENOENT: no such file or directory' }, 'Материал недоступен', /не найден/],
  [undefined, { code: '', message: 'Error: Неверный список материалов.' }, 'Материал недоступен', /не больше 1000/],
  [
    '/a.png',
    { code: '', message: "Error invoking remote method 'x': Error: [IMAGE_MEMORY_LIMIT] Нужно слишком много памяти." },
    'Материал недоступен',
    /^Нужно слишком/,
  ],
  ['/a.png', { code: 'FILE_PLACE_SILENT', message: 'Папка не отвечает.' }, 'Материал недоступен', /не отвечает/],
  ['/a.pptx', { code: 'ENOSPC', message: 'ENOSPC: no space left on device' }, 'Материал недоступен', /закончилось место/],
  ['/a.png', { code: 'X', message: 'x' }, 'Материал недоступен', /повреждён/],
])('a failure with %s is told in words', (location, error, heading, reason) => {
  const words = describeMaterialImportFailure({ ok: false, location, error })
  expect(words).toEqual({ heading, reason: expect.stringMatching(reason) })
})

test('files stay together on the page on which they were dropped, whichever is turned to meanwhile', async () => {
  const landed: string[] = []
  const { state } = setUp(async (location, pageId) => {
    landed.push(`${location} ${pageId}`)
    state.page = 'page-4'
    return { ok: true }
  })
  const drop = (...names: readonly string[]) => state.receive(names.map((name) => new File([], name)))
  await Promise.all([drop('a', 'b'), drop('c')])
  await drop('d')
  expect(landed).toEqual(['a page-2', 'b page-2', 'c page-2', 'd page-4'])
})
