import { basename, dirname, isAbsolute, join, parse } from 'node:path'
import { codedError } from '#contracts/core/coded-error.ts'
import {
  AUDIO_EXTENSIONS,
  IMAGE_EXTENSIONS,
  MATERIAL_EXTENSIONS,
  OVERLAY_IMAGE_EXTENSIONS,
  PREVIOUS_PROJECT_EXTENSION,
  PROJECT_EXTENSION,
  VIDEO_EXTENSIONS,
  fileExtension,
} from '#contracts/material/file-extensions.ts'
import type { Dialogs, FileDialogOptions, OpenDialogOptions, StudioWindow } from '#platform/shell.ts'

const LONGEST_SUGGESTION = 180
const UNTITLED = 'Новый проект'

export interface StudioFileDialogsOptions {
  readonly dialogs: Pick<Dialogs, 'open' | 'save'>
  readonly getWindow: () => StudioWindow | undefined
  /** Place of the project opened last. */
  readonly lastLocation: () => string | undefined
  readonly translate: (text: string) => string
  /** Runs a dialog after whatever else occupies the desktop. */
  readonly runDialog?: <Result>(run: () => Promise<Result>) => Promise<Result>
}

type DialogKind = 'open' | 'save' | 'open-bundle' | 'save-bundle' | 'pptx-pdf' | 'overlay-image' | 'overlay-video'

const OVERLAY_DIALOGS = {
  image: { title: 'Выберите изображение для оверлея', name: 'Изображения', extensions: OVERLAY_IMAGE_EXTENSIONS },
  video: { title: 'Выберите видео для оверлея', name: 'Видеофайлы', extensions: VIDEO_EXTENSIONS },
} as const

/** The name a new file is offered: free of separators and endings, never empty. */
export function suggestedProjectName(suggestion: unknown): string {
  if (typeof suggestion !== 'string') return UNTITLED
  const name = suggestion
    .trim()
    .replace(/[\\/:]/g, '-')
    .replace(/\.lyrstudio2?$/i, '')
    .slice(0, LONGEST_SUGGESTION)
  return name === '' ? UNTITLED : name
}

export function createStudioFileDialogs({
  dialogs,
  getWindow,
  lastLocation,
  translate,
  runDialog = (run) => run(),
}: StudioFileDialogsOptions) {
  let pending: { readonly kind: DialogKind; readonly answer: Promise<unknown> } | undefined

  function localized<Options extends FileDialogOptions>(options: Options): Options {
    const texts: Record<string, string> = {}
    for (const key of ['title', 'message', 'buttonLabel', 'nameFieldLabel'] as const) {
      const text = options[key]
      if (typeof text === 'string') texts[key] = translate(text)
    }
    const filters = options.filters?.map((filter) => ({ ...filter, name: translate(filter.name) }))
    return { ...options, ...texts, ...(filters ? { filters } : {}) }
  }

  async function openPaths(options: OpenDialogOptions): Promise<readonly string[]> {
    const { cancelled, paths } = await dialogs.open(getWindow(), localized(options))
    return cancelled ? [] : paths
  }

  async function openOne(options: OpenDialogOptions): Promise<string | null> {
    return (await openPaths(options))[0] ?? null
  }

  async function savePath(options: FileDialogOptions): Promise<string | null> {
    const { cancelled, path } = await dialogs.save(getWindow(), localized(options))
    return cancelled || !path ? null : path
  }

  function showWindow(): void {
    const window = getWindow()
    if (!window || window.isDestroyed()) throw codedError('PROJECT_WINDOW_CLOSED', 'Окно студии закрыто.')
    if (window.isMinimized()) window.restore()
    if (!window.isVisible()) window.show()
    window.focus()
  }

  /** One such dialog at a time; the same question asked twice gets one dialog and one answer. */
  function alone<Result>(kind: DialogKind, show: () => Promise<Result>): Promise<Result> {
    if (pending?.kind === kind) return pending.answer as Promise<Result>
    if (pending)
      return Promise.reject(codedError('PROJECT_DIALOG_ALREADY_OPEN', 'Сначала закройте открытое окно выбора проекта.'))
    const answer = Promise.resolve()
      .then(() =>
        runDialog(async () => {
          showWindow()
          return show()
        }),
      )
      .finally(() => {
        if (pending?.answer === answer) pending = undefined
      })
    pending = { kind, answer }
    return answer
  }

  const openProject = () =>
    alone('open', async () => {
      const last = lastLocation()
      const path = await openOne({ files: true, ...(last ? { defaultPath: last } : {}) })
      if (path === null) return null
      if (![PROJECT_EXTENSION, PREVIOUS_PROJECT_EXTENSION].includes(fileExtension(path)))
        throw new Error(`[PROJECT_FILE_TYPE_INVALID] Выберите проект .${PROJECT_EXTENSION} или .${PREVIOUS_PROJECT_EXTENSION}.`)
      return path
    })

  /** Without one, wherever the last dialog ended. */
  function besideLastProject(name: string): string {
    const last = lastLocation()
    return last && isAbsolute(last) ? join(dirname(last), name) : name
  }

  const saveProject = (suggestion: unknown) =>
    alone('save', () => {
      const own = suggestedProjectName(suggestion)
      const name = own === UNTITLED ? translate(own) : own
      return savePath({
        title: 'Сохранить проект как',
        defaultPath: besideLastProject(`${name}.${PROJECT_EXTENSION}`),
        filters: [{ name: 'Проекты ЛИР Darave 2.0', extensions: [PROJECT_EXTENSION] }],
      })
    })

  const saveBundle = (portable: boolean) =>
    alone('save-bundle', () => {
      const [name, extension] = portable ? ['Набор с материалами', 'lyrpack'] : ['Набор со ссылками', 'lyrset']
      return savePath({
        title: 'Сохранить набор Студии',
        defaultPath: besideLastProject(`Набор Студии.${extension}`),
        filters: [{ name, extensions: [extension] }],
      })
    })

  const openBundle = () =>
    alone('open-bundle', () =>
      openOne({
        title: 'Открыть набор Студии',
        files: true,
        filters: [{ name: 'Наборы Студии', extensions: ['lyrset', 'lyrpack'] }],
      }),
    )

  /** Where the PDF of a deck goes: beside the deck, unless the operator says otherwise. */
  const savePresentationPdf = (deckPath: string) =>
    alone('pptx-pdf', () => {
      const { dir, name } = parse(deckPath)
      return savePath({
        title: 'Сохранить презентацию как PDF',
        defaultPath: join(dir, `${name}.pdf`),
        filters: [{ name: 'PDF', extensions: ['pdf'] }],
      })
    })

  async function openOverlay(kind: unknown): Promise<{ readonly path: string; readonly name: string } | null> {
    if (kind !== 'image' && kind !== 'video') throw new TypeError('Некорректный тип файла оверлея.')
    const { title, name, extensions } = OVERLAY_DIALOGS[kind]
    return alone(`overlay-${kind}`, async () => {
      const path = await openOne({ title, files: true, filters: [{ name, extensions }] })
      if (path === null) return null
      if (!(extensions as readonly string[]).includes(fileExtension(path)))
        throw codedError('OVERLAY_FILE_TYPE_INVALID', 'Формат этого файла не поддерживается для оверлея.')
      return { path, name: basename(path) }
    })
  }

  return Object.freeze({
    openProject,
    saveProject,
    openBundle,
    saveBundle,
    savePresentationPdf,
    openOverlay,
    openImage: () => openOne({ files: true, filters: [{ name: 'Изображения', extensions: IMAGE_EXTENSIONS }] }),
    openPdf: () => openOne({ files: true, filters: [{ name: 'Документы PDF', extensions: ['pdf'] }] }),
    openVideo: () => openOne({ files: true, filters: [{ name: 'VIDEO', extensions: VIDEO_EXTENSIONS }] }),
    openImageFolder: () => openOne({ title: 'Выберите папку с фотографиями', folders: true }),
    openRecordFolder: () => openOne({ title: 'Папка для записей', folders: true, createFolder: true }),
    openMusic: () =>
      openPaths({
        title: 'Добавить музыку',
        files: true,
        folders: true,
        multiple: true,
        filters: [{ name: 'Аудиофайлы', extensions: AUDIO_EXTENSIONS }],
      }),
    openMaterials: () =>
      openPaths({
        title: 'Добавить материал',
        message: 'Слайды: PPTX, PPT или PDF.',
        files: true,
        folders: true,
        multiple: true,
        filters: [{ name: 'Поддерживаемые материалы', extensions: MATERIAL_EXTENSIONS }],
      }),
  })
}

export type StudioFileDialogs = ReturnType<typeof createStudioFileDialogs>
