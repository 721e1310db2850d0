import { constants, copyFile, lstat, mkdir } from 'node:fs/promises'
import { basename, dirname, join, parse, resolve } from 'node:path'
import { patiently } from '#application/core/patiently.ts'
import type { ProjectVersion, ProjectWriteResult } from '#application/project/project-state-coordinator.ts'
import { errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import { namedErrors } from '#contracts/core/named-errors.ts'
import { fileExtension, PREVIOUS_PROJECT_EXTENSION, PROJECT_EXTENSION } from '#contracts/material/file-extensions.ts'
import { isFileSilence } from '#contracts/material/file-silence.ts'
import { MAX_PROJECT_BYTES, type ProjectDocument } from '#contracts/project/project-document.ts'
import { cloneProjectDocument, validateProjectDocument } from '#contracts/project/validate-project-document.ts'
import { assertReadable, readMedia } from '../files/media-files.ts'
import { flushFile, flushFolder, removeAbandonedSiblings, swapFile, writeNewFile } from '../files/private-files.ts'
import { shareOf, whileHeard, withinReach } from '../files/within-reach.ts'
import type { ImageFolderLister } from './asset-batch.ts'
import { preparePortableProjectAssets } from './portable-project-assets.ts'

export interface ProjectRecovery {
  readonly location: string
  readonly bytes: number
  /** Of the version that was brought back. */
  readonly revision: number
  readonly recovered: true
}

const ERROR_NAME = 'ProjectRepositoryError'
/** File systems take 255 bytes; the copies beside a project need some of them for the ends of their names. */
const MAX_NAME_BYTES = 255 - '.replaced-999'.length
const refusal = namedErrors(ERROR_NAME)
const tooLarge = (bytes: number) => refusal('PROJECT_TOO_LARGE', 'Файл проекта превышает допустимый размер.', { bytes })

/** The absolute path of a project file, with its extension. */
export function normalizeProjectLocation(location: string): string {
  const path = resolve(location)
  return fileExtension(path) === PROJECT_EXTENSION ? path : `${path}.${PROJECT_EXTENSION}`
}

/** As much of a name as a project can have. */
export function projectNameFrom(name: string): string {
  const room = MAX_NAME_BYTES - `.${PROJECT_EXTENSION}`.length
  // "stream" leaves out a letter of which only a part is there.
  return new TextDecoder().decode(Buffer.from(name).subarray(0, room), { stream: true })
}

/**
 * Reads and replaces project files. A file is always a whole project, and the ".previous" copy beside it a valid one, at
 * whatever moment the machine stops. Nothing is read or written through a symbolic link.
 */
export function createProjectRepository({ imageFolders }: { readonly imageFolders: ImageFolderLister }) {
  function read(location: string, options: { readonly raw: true }): Promise<unknown>
  function read(location: string, options?: { readonly raw?: false }): Promise<ProjectDocument>
  async function read(location: string, { raw = false }: { readonly raw?: boolean } = {}): Promise<unknown> {
    const isOlder = fileExtension(location) === PREVIOUS_PROJECT_EXTENSION
    const { value } = await load(isOlder ? resolve(location) : normalizeProjectLocation(location))
    return raw ? value : validateProjectDocument(value)
  }

  async function write(
    target: string,
    document: ProjectDocument,
    replaces: ProjectVersion | undefined,
    signal: AbortSignal,
  ): Promise<ProjectWriteResult> {
    // Its first save would work, and none after it.
    if (Buffer.byteLength(basename(target)) > MAX_NAME_BYTES)
      throw refusal('PROJECT_NAME_TOO_LONG', 'Имя файла проекта слишком длинное.', { target })
    const madeFolder = (await reach(target, () => mkdir(dirname(target), { recursive: true }))) !== undefined
    const isThere = await refuseLink(target)
    try {
      const stored = cloneProjectDocument(document)
      const { fileBindings, missingFiles, cleanup } = await preparePortableProjectAssets(stored, target, imageFolders, signal)
      const content = serialize(stored)
      let keptVersion: string | undefined
      try {
        if (content.length > MAX_PROJECT_BYTES) throw tooLarge(content.length)
        await swapFile(target, content, async () => {
          signal.throwIfAborted()
          const previous = await keepPrevious(target)
          if (previous && replaces && isForeignVersion(previous, replaces)) keptVersion = await keepReplaced(target)
          signal.throwIfAborted()
        })
      } catch (error) {
        await cleanup().catch(() => {})
        throw error
      }
      // The new file is in place and needs its media, whatever the flush says.
      await flushFolder(dirname(target))
      // On a share other machines may be writing.
      if (shareOf(target) === undefined) await removeAbandonedSiblings(target).catch(() => {})
      return {
        location: target,
        bytes: content.length,
        revision: stored.revision,
        fileBindings,
        missingFiles,
        ...(madeFolder && { madeFolder }),
        ...(!isThere && { madeFile: true }),
        ...(keptVersion !== undefined && { keptVersion }),
      }
    } catch (error) {
      if (error instanceof Error && error.name === ERROR_NAME) throw error
      const details = { target, cause: errorMessage(error) }
      throw refusal('PROJECT_ATOMIC_WRITE_FAILED', 'Не удалось атомарно сохранить проект.', details)
    }
  }

  /**
   * Puts the ".previous" copy in the place of the project file. That one is kept beside it under a name of its own, and so
   * is a later state of the project that was never saved.
   */
  async function recover(target: string, unsaved: ProjectDocument | null, signal: AbortSignal): Promise<ProjectRecovery> {
    await refuseLink(target)
    const document = validateProjectDocument((await load(previousOf(target))).value)
    const content = serialize(document)
    try {
      await swapFile(target, content, async () => {
        await keepReplaced(target)
        if (unsaved) await writeBeside(target, (path) => writeNewFile(path, serialize(unsaved)))
        signal.throwIfAborted()
      })
      await flushFolder(dirname(target))
    } catch (error) {
      const details = { target, cause: errorMessage(error) }
      throw refusal('PROJECT_RECOVERY_FAILED', 'Не удалось восстановить предыдущую версию проекта.', details)
    }
    return { location: target, bytes: content.length, revision: document.revision, recovered: true }
  }

  return Object.freeze({
    read,
    async writeAtomic(location: string, document: ProjectDocument, replaces?: ProjectVersion): Promise<ProjectWriteResult> {
      const target = normalizeProjectLocation(location)
      return whileHeard(target, (signal) => write(target, document, replaces, signal))
    },
    async recoverPrevious(location: string, unsaved: ProjectDocument | null = null): Promise<ProjectRecovery> {
      const target = normalizeProjectLocation(location)
      return whileHeard(target, (signal) => recover(target, unsaved, signal))
    },
  })
}

const previousOf = (target: string) => `${target}.previous`

/** Whether a project has a copy that `recoverPrevious` could try. */
export const hasPreviousCopy = (location: string): Promise<boolean> =>
  assertReadable(previousOf(normalizeProjectLocation(location))).then(
    () => true,
    () => false,
  )

/** The operator asked for this file himself: it is worth some waiting. */
const reach = <Answer>(target: string, question: () => Promise<Answer>): Promise<Answer> =>
  patiently(() => withinReach(target, question))

const serialize = (document: ProjectDocument) => Buffer.from(`${JSON.stringify(document, null, 2)}\n`)

/** Answers whether anything lies there. */
async function refuseLink(target: string): Promise<boolean> {
  const found = await reach(target, () => lstat(target)).catch((error: unknown) => {
    if (errorCode(error) !== 'ENOENT') throw error
  })
  if (found?.isSymbolicLink()) throw linkRefusal(target)
  return found !== undefined
}

const linkRefusal = (target: string) =>
  refusal('PROJECT_SYMLINK_FORBIDDEN', 'Файл проекта не может быть символической ссылкой.', { target })

async function load(target: string): Promise<{ readonly content: Buffer; readonly value: unknown }> {
  const found = await reach(target, () => lstat(target))
  if (found.isSymbolicLink()) throw linkRefusal(target)
  if (found.size > MAX_PROJECT_BYTES) throw tooLarge(found.size)
  try {
    const content = await patiently(() => readMedia(target))
    return { content, value: JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(content)) }
  } catch (error) {
    // That says nothing about the file.
    if (isFileSilence(error)) throw error
    throw refusal('PROJECT_READ_FAILED', 'Не удалось прочитать проект.', { target, cause: errorMessage(error) })
  }
}

/** Two machines may have the same project open: what the other one saved is nobody's to throw away. */
const isForeignVersion = (found: ProjectVersion, known: ProjectVersion): boolean =>
  found.projectId === known.projectId && (found.revision !== known.revision || found.updatedAt !== known.updatedAt)

/** Makes the saved version the ".previous" one. A damaged or foreign file never takes the place of a good copy. */
async function keepPrevious(target: string): Promise<ProjectVersion | undefined> {
  const saved = await loadValid(target)
  if (saved) await swapFile(previousOf(target), saved.content)
  return saved?.value
}

async function loadValid(target: string): Promise<{ content: Buffer; value: ProjectVersion } | undefined> {
  try {
    const { content, value } = await load(target)
    return isValid(value) ? { content, value } : undefined
  } catch (error) {
    if (['ENOENT', 'PROJECT_READ_FAILED', 'PROJECT_TOO_LARGE'].includes(errorCode(error) ?? '')) return undefined
    throw error
  }
}

function isValid(value: unknown): value is ProjectDocument {
  try {
    validateProjectDocument(value)
    return true
  } catch {
    return false
  }
}

/** Copies a project file to a free name before it is replaced, because it may hold the only trace of the latest work. */
async function keepReplaced(target: string): Promise<string | undefined> {
  try {
    return await writeBeside(target, async (path) => {
      await copyFile(target, path, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE)
      await flushFile(path)
    })
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') throw error
    return undefined
  }
}

/** Writes a version of a project under the first free name beside its file, and answers that name. */
async function writeBeside(target: string, write: (path: string) => Promise<void>): Promise<string> {
  const { dir, name, ext } = parse(target)
  for (let number = 1; ; number++) {
    const path = join(dir, `${name}.replaced-${number}${ext}`)
    try {
      await write(path)
      return path
    } catch (error) {
      if (errorCode(error) !== 'EEXIST') throw error
    }
  }
}
