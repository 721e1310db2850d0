import { constants } from 'node:fs'
import { access, mkdir, readFile, readdir, realpath, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'
import { errorCode } from '#contracts/core/coded-error.ts'
import type { DialogQuestions, FolderEntry, FolderListing, NameState } from './dialog-link.ts'

/** Asks a disk or share about what lies at a path, and fails when it stays silent: no dialog may wait for it. */
export type AskPlace = <Answer>(path: string, question: () => Promise<Answer>) => Promise<Answer>
export const askDirectly: AskPlace = (_path, question) => question()

const REASONS: Readonly<Record<string, string>> = {
  ENOENT: 'Такой папки нет.',
  ENOTDIR: 'Это не папка.',
  EACCES: 'К этой папке нет доступа.',
  EPERM: 'К этой папке нет доступа.',
  EROFS: 'На этот диск нельзя записать.',
  EEXIST: 'Такое имя уже есть.',
  ENAMETOOLONG: 'Имя слишком длинное.',
}

const isPlainName = (name: string) => name !== '' && name !== '.' && name !== '..' && !/[/\0]/.test(name)

/** Where disks and shares are mounted, as the system tells it without asking them. */
async function mountPoints(mounts?: string): Promise<readonly string[]> {
  const table = mounts ?? (await readFile('/proc/self/mounts', 'utf8').catch(() => ''))
  return table
    .split('\n')
    .map((line) => line.split(' ')[1] ?? '')
    .map((path) => path.replace(/\\(\d{3})/g, (_, octal: string) => String.fromCharCode(Number.parseInt(octal, 8))))
}

/** A link counts as what it leads to; one that leads nowhere is left out. */
async function describe(folder: string, name: string, mounts: readonly string[]): Promise<FolderEntry | undefined> {
  // A share may never answer, and would hold up the whole list.
  if (mounts.includes(join(folder, name))) return { name, folder: true, size: 0 }
  const found = await stat(join(folder, name)).catch(() => undefined)
  if (!found?.isDirectory() && !found?.isFile()) return undefined
  return { name, folder: found.isDirectory(), size: found.size, modifiedAt: found.mtimeMs }
}

async function list(path: string): Promise<FolderListing> {
  const folder = await realpath(path)
  const names = (await readdir(folder)).filter((name) => !name.startsWith('.'))
  const mounts = await mountPoints()
  const described = await Promise.all(names.map((name) => describe(folder, name, mounts)))
  const parent = dirname(folder)
  return {
    path: folder,
    parent: parent === folder ? null : parent,
    entries: described.filter((entry) => entry !== undefined),
  }
}

async function nameState(folder: string, name: string): Promise<NameState> {
  await access(folder, constants.W_OK)
  const found = await stat(join(folder, name)).catch((error: unknown) => errorCode(error))
  if (typeof found === 'object') return found.isDirectory() ? 'folder' : 'file'
  return found === 'ENOENT' ? 'free' : 'unusable'
}

export function createFolderQuestions(askPlace: AskPlace = askDirectly): DialogQuestions {
  const ask: AskPlace = (path, question) =>
    askPlace(path, question).catch((error: unknown) => {
      throw new Error(REASONS[errorCode(error) ?? ''] ?? 'Папка не отвечает.')
    })

  return {
    async list(path) {
      const wanted = resolve(path.replace(/^~(?=\/|$)/, homedir()))
      return ask(wanted, () => list(wanted))
    },

    async createFolder(parent, name) {
      if (!isPlainName(name)) throw new Error('Такое имя не подходит.')
      const path = join(parent, name)
      await ask(parent, () => mkdir(path))
      return path
    },

    async nameState(folder, name) {
      return isPlainName(name) ? ask(folder, () => nameState(folder, name)) : 'unusable'
    },
  }
}

const MOUNT_FOLDERS = ['/media/', '/run/media/', '/mnt/']

/** Disks and cards that somebody plugged in, by the names they carry. */
export async function mountedVolumes(mounts?: string): Promise<readonly { readonly name: string; readonly path: string }[]> {
  return (await mountPoints(mounts))
    .filter((path) => MOUNT_FOLDERS.some((folder) => path.startsWith(folder)))
    .map((path) => ({ name: basename(path), path }))
}

/** The nearest folder above a wished path that is there and answers, and what is left of the path's end. */
export async function splitDefaultPath(
  wished: string,
  home: string,
  askPlace: AskPlace = askDirectly,
): Promise<{ readonly folder: string; readonly name: string }> {
  const isFolder = (path: string) =>
    askPlace(path, () => stat(path)).then(
      (found) => found.isDirectory(),
      () => false,
    )
  const path = resolve(home, wished)
  if (await isFolder(path)) return { folder: path, name: '' }
  let folder = dirname(path)
  while (!(await isFolder(folder)) && folder !== '/') folder = dirname(folder)
  return { folder, name: basename(path) }
}
