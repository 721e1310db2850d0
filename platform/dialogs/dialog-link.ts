import type { FileFilter } from '../shell.ts'

/** The dialogs' pages live apart from the studio's: a studio page that hangs can't hold them up. */
export const DIALOG_ORIGIN = 'http://dialogs.localhost'

/** What the page finds in its window: its task, and the way to ask the main process. */
export const DIALOG_TASK = '__studioDialog'
export const DIALOG_ASK = '__studioDialogAsk'
export const DIALOG_ANSWER = '__studioDialogAnswer'

export interface DialogButton {
  readonly label: string
  readonly kind: 'plain' | 'main' | 'danger'
}

export interface MessageTask {
  readonly kind: 'message'
  readonly message: string
  readonly detail: string
  readonly warning: boolean
  readonly buttons: readonly DialogButton[]
  readonly defaultIndex: number
  readonly cancelIndex: number
}

export interface FileTask {
  readonly kind: 'open' | 'save'
  readonly message: string
  readonly texts: FileDialogTexts
  readonly places: readonly DialogPlace[]
  readonly folder: string
  /** What the name field offers when a file is saved. */
  readonly fileName: string
  readonly filters: readonly FileFilter[]
  readonly files: boolean
  readonly folders: boolean
  readonly multiple: boolean
  readonly createFolder: boolean
}

export type DialogTask = MessageTask | FileTask

/** What the page finds in its window. */
export interface DialogOpening {
  readonly title: string
  readonly task: DialogTask
  readonly language: string
  /** Of the window once it has its place. */
  readonly width: number
}

export interface DialogPlace {
  readonly name: string
  readonly path: string
  /** The name of its sign in the studio's own typeface. */
  readonly sign: string
}

export interface FolderEntry {
  readonly name: string
  readonly folder: boolean
  readonly size: number
  /** Not known of disks and shares that are mounted there. */
  readonly modifiedAt?: number
}

export interface FolderListing {
  /** Without "..", links or a closing separator. */
  readonly path: string
  readonly parent: string | null
  readonly entries: readonly FolderEntry[]
}

/** What a name stands for in a folder. */
export type NameState = 'free' | 'file' | 'folder' | 'unusable'

/** Everything the file dialog asks of the main process; each fails with a sentence for the operator. */
export interface DialogQuestions {
  list(path: string): Promise<FolderListing>
  createFolder(parent: string, name: string): Promise<string>
  nameState(folder: string, name: string): Promise<NameState>
}

/** Messages from page to main process, each answered with a value or an error text. */
export type DialogCall =
  | { readonly id: number; readonly name: keyof DialogQuestions; readonly args: readonly string[] }
  /** The page has laid itself out and needs this much height. */
  | { readonly id: number; readonly name: 'fit'; readonly height: number }
  | { readonly id: number; readonly name: 'finish'; readonly result: DialogResult }

/** A button's index, or chosen paths; nothing when the dialog was left. */
export type DialogResult = number | readonly string[] | null

export const FILE_DIALOG_TEXTS = {
  up: 'На уровень выше',
  folderPath: 'Папка',
  places: 'Места',
  contents: 'Содержимое папки',
  newFolder: 'Новая папка',
  fileType: 'Тип файлов',
  fileName: 'Имя файла',
  empty: 'Здесь нет подходящих файлов.',
  cancel: 'Отмена',
  open: 'Открыть',
  save: 'Сохранить',
  create: 'Создать',
  replace: 'Заменить',
  replaceQuestion: 'Заменить файл?',
  replaceDetail: 'Файл с таким именем уже есть. Его содержимое будет потеряно.',
  badName: 'Такое имя не подходит.',
  home: 'Домашняя папка',
  videos: 'Видео',
} as const

export type FileDialogTexts = Readonly<Record<keyof typeof FILE_DIALOG_TEXTS, string>>
