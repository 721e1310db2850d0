import { readFile, rename, rm } from 'node:fs/promises'
import type { UnsavedWork } from '#application/project/project-application-service.ts'
import { codedError, errorCode } from '#contracts/core/coded-error.ts'
import { isRecord, ownField } from '#contracts/core/shape.ts'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import { replaceFile } from '../files/private-files.ts'

export interface UnsavedWorkFileOptions {
  readonly filePath: string
  /** Any stored document, of any supported generation, as one of today. */
  readonly migrate: (document: unknown) => Promise<ProjectDocument> | ProjectDocument
}

/** Holds unsaved work from one run to the next. The project's own file stays as the operator saved it. */
export function createUnsavedWorkFile({ filePath, migrate }: UnsavedWorkFileOptions) {
  async function load(): Promise<UnsavedWork | null> {
    const text = await readFile(filePath, 'utf8').catch((error: unknown) => {
      if (errorCode(error) !== 'ENOENT') throw error
    })
    if (text === undefined) return null
    try {
      const stored: unknown = JSON.parse(text)
      const location = ownField(stored, 'location')
      const unfinished = ownField(stored, 'unfinished')
      return {
        location: typeof location === 'string' ? location : null,
        project: await migrate(ownField(stored, 'project')),
        ...(isRecord(unfinished) && { unfinished }),
      }
    } catch (error) {
      // A newer studio may still read it, and the end of this run would remove it.
      const place = `${filePath}.unreadable`
      await rename(filePath, place)
      const message = `Несохранённую работу прошлого запуска не удалось прочитать. Её файл остался здесь: ${place}.`
      throw codedError('UNSAVED_WORK_UNREADABLE', message, { cause: error })
    }
  }

  return Object.freeze({
    load,
    save: (work: UnsavedWork) => replaceFile(filePath, JSON.stringify(work)),
    remove: () => rm(filePath, { force: true }),
  })
}

export type UnsavedWorkFile = ReturnType<typeof createUnsavedWorkFile>
