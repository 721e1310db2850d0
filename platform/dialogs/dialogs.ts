import { homedir } from 'node:os'
import { dirname } from 'node:path'
import type { Dialogs, DialogTexts, FileDialogOptions, Rectangle, StudioWindow } from '../shell.ts'
import { FILE_DIALOG_TEXTS, type DialogPlace, type FileDialogTexts, type FileTask } from './dialog-link.ts'
import type { DialogParent, DialogRequest } from './dialog-window.ts'
import { mountedVolumes, splitDefaultPath, type AskPlace } from './folders.ts'

export interface DialogsOptions {
  readonly openWindow: (request: DialogRequest) => Promise<number | readonly string[] | null>
  readonly parentOf: (window: StudioWindow) => Promise<DialogParent | undefined>
  /** Where a dialog without a parent stands. */
  readonly area: () => Rectangle
  readonly videosFolder: string
  readonly askPlace: AskPlace
}

const MESSAGE_SIZE = { width: 480, height: 200 }
const FILES_SIZE = { width: 880, height: 600 }

/** The studio's own dialogs, alike on every desktop, with or without a screen. */
export function createDialogs({ openWindow, parentOf, area, videosFolder, askPlace }: DialogsOptions): Dialogs {
  let spoken: DialogTexts = { text: (source) => source, language: () => 'ru' }
  /** Where the operator chose something last: most of what he looks for lies together. */
  let lastFolder = homedir()

  const ask = async (parent: StudioWindow | undefined, request: Omit<DialogRequest, 'parent' | 'area' | 'texts'>) =>
    openWindow({ ...request, texts: spoken, area: area(), parent: parent && (await parentOf(parent)) })

  const translated = () =>
    Object.fromEntries(Object.entries(FILE_DIALOG_TEXTS).map(([key, text]) => [key, spoken.text(text)])) as FileDialogTexts

  async function places(texts: FileDialogTexts): Promise<readonly DialogPlace[]> {
    return [
      { name: texts.home, path: homedir(), sign: 'folder' },
      { name: texts.videos, path: videosFolder, sign: 'video' },
      ...(await mountedVolumes()).map((volume) => ({ ...volume, sign: 'save' })),
    ]
  }

  async function chooseFiles(
    parent: StudioWindow | undefined,
    options: FileDialogOptions,
    kind: Pick<FileTask, 'kind' | 'files' | 'folders' | 'multiple' | 'createFolder'>,
  ): Promise<readonly string[]> {
    const texts = translated()
    const { folder, name } = await splitDefaultPath(options.defaultPath ?? '', lastFolder, askPlace)
    const title = options.title ?? (kind.kind === 'save' ? texts.save : texts.open)
    const task: FileTask = {
      ...kind,
      message: options.message ?? '',
      texts: {
        ...texts,
        [kind.kind]: options.buttonLabel ?? texts[kind.kind],
        fileName: options.nameFieldLabel ?? texts.fileName,
      },
      places: await places(texts),
      folder,
      fileName: options.defaultPath === undefined ? '' : name,
      filters: options.filters ?? [],
    }
    const result = await ask(parent, { title, size: FILES_SIZE, task })
    const paths: readonly string[] = Array.isArray(result) ? result : []
    if (paths[0] !== undefined) lastFolder = dirname(paths[0])
    return paths
  }

  return Object.freeze({
    useTexts(next: DialogTexts) {
      spoken = next
    },

    async open(parent, { folders = false, files = !folders, multiple = false, createFolder = false, ...options }) {
      const paths = await chooseFiles(parent, options, { kind: 'open', files, folders, multiple, createFolder })
      return { cancelled: paths.length === 0, paths }
    },

    async save(parent, options) {
      const kind = { kind: 'save', files: true, folders: false, multiple: false, createFolder: true } as const
      const [path] = await chooseFiles(parent, options, kind)
      return path === undefined ? { cancelled: true } : { cancelled: false, path }
    },

    async message(parent, { message, detail = '', warning = false, buttons, defaultIndex = 0, cancelIndex = defaultIndex }) {
      const goOn = buttons.length - 1
      const result = await ask(parent, {
        title: message,
        size: MESSAGE_SIZE,
        task: {
          kind: 'message',
          message,
          detail,
          warning,
          // The last button goes on; where that may cost something it wears the colour of loss.
          buttons: buttons.map((label, index) => ({
            label,
            kind:
              index !== goOn || (index === cancelIndex && buttons.length > 1) ? 'plain' : warning && goOn > 0 ? 'danger' : 'main',
          })),
          defaultIndex,
          cancelIndex,
        },
      })
      return typeof result === 'number' ? result : cancelIndex
    },
  } satisfies Dialogs)
}
