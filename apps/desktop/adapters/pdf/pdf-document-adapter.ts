import { rm, writeFile } from 'node:fs/promises'
import { basename, join, resolve } from 'node:path'
import { codedError, errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import type { FrameFile } from '#contracts/frame/frame-file.ts'
import { lookAt } from '#adapters/files/media-files.ts'
import { createWorkFolder } from '#adapters/files/work-folder.ts'
import { createFrameFileCache } from '#adapters/frame-files/frame-file-cache.ts'
import type { PdfDocument, PdfDocuments } from '#ports/pdf/pdf-documents.ts'
import { isPasswordFailure, type PdfJobPage } from './pdf-job-page.ts'

export interface PdfDocumentAdapterOptions {
  readonly jobs: PdfJobPage
  readonly maxDocumentBytes?: number
  readonly onDiagnostic?: (failure: { readonly code: string; readonly message: string; readonly location?: string }) => void
}

/** What the names of the folders for page pictures begin with. */
export const PDF_WORK_FOLDERS = 'lyr2-pdf-'

const BOX = [1920, 1080] as const
/** Each document needs some pages at any moment, photographs several megabytes each, and a conference has many documents. */
const NEED_FACTOR = 4

const disposedError = (message = 'Обработчик PDF закрыт.') => codedError('PDF_DOCUMENT_DISPOSED', message)

/** Opens documents and keeps the pictures of their pages as files, within a budget for all of them. */
export function createPdfDocumentAdapter({
  jobs,
  maxDocumentBytes = 256 * 1024 * 1024,
  onDiagnostic = () => {},
}: PdfDocumentAdapterOptions) {
  const cache = createFrameFileCache({ needFactor: NEED_FACTOR })
  /** Where the page reads each document. */
  const locations = new Map<string, string>()
  const documents = new Set<PdfDocument>()
  const opening = new Set<Promise<unknown>>()
  /** Documents that still count until the page has closed them. */
  const closing = new Set<Promise<unknown>>()
  const removing = new Set<Promise<unknown>>()
  let lastId = 0
  let bytes = 0
  let disposing: Promise<void> | undefined

  function track(set: Set<Promise<unknown>>, work: Promise<unknown>): void {
    set.add(work)
    work.then(
      () => set.delete(work),
      () => set.delete(work),
    )
  }

  async function parse(id: string, location: string) {
    try {
      return await jobs.open(id, `/media/lyr-pdf/document/${id}`)
    } catch (error) {
      onDiagnostic({ code: errorCode(error) ?? 'PDF_OPEN_FAILED', message: errorMessage(error), location })
      // That says nothing about the file.
      if (errorCode(error) === 'PDF_RENDER_TIMEOUT') throw error
      const code = isPasswordFailure(error) ? 'PDF_PASSWORD_REQUIRED' : 'PDF_OPEN_FAILED'
      throw codedError(code, 'Не удалось открыть PDF.', { cause: error })
    }
  }

  async function load(given: string): Promise<PdfDocument> {
    const location = resolve(given)
    const status = await lookAt(location)
    if (!status.isFile()) throw codedError('PDF_OPEN_FAILED', 'PDF-файл не найден.')
    // What is being closed is free as soon as the page has let go of it.
    await Promise.allSettled(closing)
    if (disposing) throw disposedError()
    const { size } = status
    if (bytes + size > maxDocumentBytes) throw codedError('PDF_MEMORY_LIMIT', 'Слишком большой объём открытых PDF.')
    bytes += size
    const id = String(++lastId)
    locations.set(id, location)
    const letGo = () => {
      bytes -= size
      locations.delete(id)
    }
    try {
      const { pageCount, title } = await parse(id, location)
      const folder = await createWorkFolder(PDF_WORK_FOLDERS)
      const document = createDocument({ id, location, folder, pageCount, title: title || basename(location), letGo })
      if (!disposing) return document
      await document.dispose()
      throw disposedError()
    } catch (error) {
      if (locations.has(id)) {
        await jobs.close(id).catch(() => undefined)
        letGo()
      }
      throw error
    }
  }

  interface Opened extends Pick<PdfDocument, 'location' | 'pageCount' | 'title'> {
    readonly id: string
    readonly folder: string
    readonly letGo: () => void
  }

  function createDocument({ id, location, folder, pageCount, title, letGo }: Opened): PdfDocument {
    const running = new Map<number, Promise<FrameFile>>()
    let pinned: readonly number[] = [1]
    let closed: Promise<void> | undefined
    const keyOf = (page: number) => `${id}:${page}`

    function assertOpen(): void {
      if (closed || disposing) throw disposedError('PDF уже закрыт.')
    }

    async function draw(page: number): Promise<FrameFile> {
      const { width, height, png, stage } = await jobs.render(id, page, ...BOX)
      assertOpen()
      const runtimeLocation = join(folder, `page-${page}.png`)
      const stageLocation = join(folder, `page-${page}.jpg`)
      await Promise.all([writeFile(runtimeLocation, png), writeFile(stageLocation, stage)])
      assertOpen()
      const byteLength = png.byteLength + stage.byteLength
      const frame = { page, width, height, mimeType: 'image/png', byteLength, runtimeLocation, stageLocation } as const
      try {
        return await cache.put(keyOf(page), frame, { owner: id, pinned: pinned.includes(page) })
      } catch (error) {
        for (const location of [runtimeLocation, stageLocation]) await rm(location, { force: true })
        throw error
      }
    }

    async function close(): Promise<void> {
      documents.delete(document)
      const parsed = Promise.allSettled(running.values())
        .then(() => jobs.close(id))
        .finally(letGo)
      track(closing, parsed)
      await parsed.catch(() => undefined)
      await cache.removeOwner(id)
      await rm(folder, { recursive: true, force: true })
    }

    const document: PdfDocument = Object.freeze({
      location,
      relocate(place: string): void {
        if (!closed) locations.set(id, resolve(place))
      },
      pageCount,
      title,
      async renderPage(page: number): Promise<FrameFile> {
        assertOpen()
        if (!Number.isInteger(page) || page < 1 || page > pageCount)
          throw codedError('PDF_PAGE_MISSING', 'Страница PDF отсутствует.')
        const known = running.get(page) ?? cache.get(keyOf(page))
        if (known) return known
        const work = draw(page).finally(() => running.delete(page))
        running.set(page, work)
        return work
      },
      retainPages(pages: readonly number[]): void {
        pinned = pages
        cache.retain(id, pages.map(keyOf))
      },
      dispose(): Promise<void> {
        closed ??= close()
        track(removing, closed)
        return closed
      },
    })
    documents.add(document)
    return document
  }

  async function end(): Promise<void> {
    await Promise.allSettled(opening)
    const outcomes = await Promise.allSettled([...removing, ...[...documents].map((document) => document.dispose())])
    await jobs.dispose()
    await cache.dispose()
    const failures = outcomes.flatMap((one) => (one.status === 'rejected' ? [one.reason as unknown] : []))
    if (failures.length > 0) throw new AggregateError(failures, 'Не все PDF удалось закрыть.')
  }

  return Object.freeze({
    async open(location: string): Promise<PdfDocument> {
      if (disposing) throw disposedError()
      const work = load(location)
      track(opening, work)
      return work
    },
    /** The file of an open document, for the page that draws it. */
    locationOf: (id: string): string | undefined => locations.get(id),
    diagnostics: () => ({ ...jobs.diagnostics(), openDocuments: documents.size, documentBytes: bytes, cache: cache.snapshot() }),
    dispose: (): Promise<void> => (disposing ??= end()),
  } satisfies PdfDocuments & Record<string, unknown>)
}

export type PdfDocumentAdapter = ReturnType<typeof createPdfDocumentAdapter>
