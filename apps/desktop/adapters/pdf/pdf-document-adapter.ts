import { rm, writeFile } from 'node:fs/promises'
import { basename, join, resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { codedError, errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import type { FrameFile } from '#contracts/frame/frame-file.ts'
import { lookAt, openMedia } from '#adapters/files/media-files.ts'
import { savedFile } from '#adapters/files/saved-file.ts'
import { createWorkFolder } from '#adapters/files/work-folder.ts'
import { createFrameFileCache } from '#adapters/frame-files/frame-file-cache.ts'
import type { SavedFile } from '#ports/files/saved-file.ts'
import type { PdfDocument, PdfDocuments } from '#ports/pdf/pdf-documents.ts'
import { isPasswordFailure, type PdfJobPage } from './pdf-job-page.ts'
import type { SpareJobPages } from './spare-job-pages.ts'

export interface PdfDocumentAdapterOptions {
  readonly jobs: PdfJobPage
  /** For what nobody waits for. */
  readonly spares: SpareJobPages
  readonly maxDocumentBytes?: number
  readonly onDiagnostic?: (failure: { readonly code: string; readonly message: string; readonly location?: string }) => void
}

/** What the names of the folders for page pictures begin with. */
export const PDF_WORK_FOLDERS = 'lyr2-pdf-'

const BOX = [1920, 1080] as const
/** Each document needs some pages at any moment, photographs several megabytes each, and a conference has many documents. */
const NEED_FACTOR = 4
/** A page that is there already does not wait longer for a disk to say whether its file has changed. */
const LOOK_MS = 250
/** So often a page is drawn anew because its file changed meanwhile. */
const MOST_ATTEMPTS = 3
/** The mark of a document's end stands so near to it. */
const END_BYTES = 2_048
/** Nobody copies a file any more that has not changed for so long. */
const REST_MS = 10_000

const disposedError = (message = 'Обработчик PDF закрыт.') => codedError('PDF_DOCUMENT_DISPOSED', message)

const changedError = (cause?: unknown) =>
  codedError(
    'PDF_FILE_CHANGED',
    'Файл PDF изменился, и новую версию не удалось открыть. Если она ещё копируется, повторите позже.',
    { cause },
  )

/** A file that is still being copied has no end yet, and its reader would search all of it for one. Some never have one. */
async function assertComplete(location: string): Promise<void> {
  const file = await openMedia(location)
  try {
    const { size, mtimeMs } = await file.stat()
    if (Date.now() - mtimeMs > REST_MS) return
    const end = Buffer.alloc(Math.min(size, END_BYTES))
    await file.read(end, size - end.length)
    if (!end.includes('%%EOF')) throw new Error('The document has no end')
  } finally {
    file.close()
  }
}

/** A document as its file was saved at some time. */
interface Version {
  /** What the drawing pages know it by. */
  readonly id: string
  readonly file: SavedFile
  readonly size: number
  readonly pageCount: number
  readonly title: string
  close(): Promise<void>
}

/** Opens documents and keeps the pictures of their pages as files, within a budget for all of them. */
export function createPdfDocumentAdapter({
  jobs,
  spares,
  maxDocumentBytes = 256 * 1024 * 1024,
  onDiagnostic = () => {},
}: PdfDocumentAdapterOptions) {
  const cache = createFrameFileCache({ needFactor: NEED_FACTOR })
  /** Of each version that is open. */
  const files = new Map<string, SavedFile>()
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
      return await jobs.open(id)
    } catch (error) {
      onDiagnostic({ code: errorCode(error) ?? 'PDF_OPEN_FAILED', message: errorMessage(error), location })
      // That says nothing about the file.
      if (errorCode(error) === 'PDF_RENDER_TIMEOUT') throw error
      const code = isPasswordFailure(error) ? 'PDF_PASSWORD_REQUIRED' : 'PDF_OPEN_FAILED'
      throw codedError(code, 'Не удалось открыть PDF.', { cause: error })
    }
  }

  async function openVersion(location: string, replaced?: Version): Promise<Version> {
    // What is being closed is free as soon as the page has let go of it.
    await Promise.allSettled(closing)
    const status = await lookAt(location)
    if (!status.isFile()) throw codedError('PDF_OPEN_FAILED', 'PDF-файл не найден.')
    if (disposing) throw disposedError()
    const { size } = status
    if (bytes - (replaced?.size ?? 0) + size > maxDocumentBytes)
      throw codedError('PDF_MEMORY_LIMIT', 'Слишком большой объём открытых PDF.')
    bytes += size
    const id = String(++lastId)
    const file = savedFile(location, status)
    files.set(id, file)
    async function close(): Promise<void> {
      spares.close(id)
      await jobs.close(id).catch(() => undefined)
      bytes -= size
      files.delete(id)
    }
    try {
      return { id, file, size, ...(await parse(id, location)), close }
    } catch (error) {
      await close()
      throw error
    }
  }

  async function load(given: string): Promise<PdfDocument> {
    const location = resolve(given)
    const version = await openVersion(location)
    const folder = await createWorkFolder(PDF_WORK_FOLDERS).catch(async (error: unknown) => {
      await version.close()
      throw error
    })
    const document = createDocument(location, folder, version)
    if (!disposing) return document
    await document.dispose()
    throw disposedError()
  }

  function createDocument(location: string, folder: string, first: Version): PdfDocument {
    const running = new Map<number, Promise<FrameFile>>()
    /** Drawn before anybody asks, by their keys. Nothing comes of one that fails. */
    const ahead = new Map<string, Promise<FrameFile | undefined>>()
    /** Why pages could not be drawn ahead. That is not tried again. */
    const failures = new Map<number, string | undefined>()
    /** Where the cache has the picture that was drawn last of each page. */
    const drawn = new Map<number, string>()
    let version = first
    let renewal: Promise<void> | undefined
    let pinned: readonly number[] = [1]
    let wished: number | undefined
    let closed: Promise<void> | undefined
    const keyOf = (page: number) => `${version.id}:${page}`

    function assertPage(page: number): void {
      if (Number.isInteger(page) && page >= 1 && page <= version.pageCount) return
      const message = version === first ? 'Страница PDF отсутствует.' : 'Файл PDF изменился: такой страницы в нём нет.'
      throw codedError('PDF_PAGE_MISSING', message)
    }

    function assertOpen(): void {
      if (closed || disposing) throw disposedError('PDF уже закрыт.')
    }

    async function renew(): Promise<void> {
      const former = version
      const next = await assertComplete(former.file.place)
        .then(() => {
          // A document that was closed meanwhile waits for this: they would wait for each other.
          assertOpen()
          return openVersion(former.file.place, former)
        })
        .catch((cause: unknown) => {
          throw changedError(cause)
        })
      // The project may have been saved meanwhile.
      next.file.relocate(former.file.place)
      version = next
      failures.clear()
      track(closing, former.close())
    }

    /** Whoever saves the file anew wants its new pages to be shown. */
    async function followFile(isKnown: boolean): Promise<void> {
      const patience = isKnown ? [sleep(LOOK_MS, false, { ref: false })] : []
      if (renewal === undefined && !(await Promise.race([version.file.isOutdated(), ...patience]))) return
      assertOpen()
      await (renewal ??= renew().finally(() => (renewal = undefined)))
    }

    /** The picture of the page, or nothing when the file changed meanwhile: then it may show anything. */
    async function draw(page: number, on: Pick<PdfJobPage, 'render'>): Promise<FrameFile | undefined> {
      const { id } = version
      const key = keyOf(page)
      const { width, height, png, stage } = await on.render(id, page, ...BOX)
      assertOpen()
      if (id !== version.id || (await version.file.isOutdated())) return undefined
      const runtimeLocation = join(folder, `page-${id}-${page}.png`)
      const stageLocation = join(folder, `page-${id}-${page}.jpg`)
      await Promise.all([writeFile(runtimeLocation, png), writeFile(stageLocation, stage)])
      assertOpen()
      const byteLength = png.byteLength + stage.byteLength
      const frame = {
        page,
        ...(id !== first.id && { version: id }),
        width,
        height,
        mimeType: 'image/png',
        byteLength,
        runtimeLocation,
        stageLocation,
      } as const
      try {
        const file = await cache.put(key, frame, { owner: folder, pinned: pinned.includes(page) })
        drawn.set(page, key)
        return file
      } catch (error) {
        for (const location of [runtimeLocation, stageLocation]) await rm(location, { force: true })
        throw error
      }
    }

    /** A page that is known to be slow holds up no other. */
    const drawApart = (page: number): Promise<FrameFile | undefined> =>
      new Promise((settle, fail) => spares.run((own) => draw(page, own).then(settle, fail)))

    async function drawWanted(page: number): Promise<FrameFile> {
      for (let attempt = 1; attempt <= MOST_ATTEMPTS; attempt++) {
        assertPage(page)
        const isSlow = failures.get(page) === 'PDF_RENDER_TIMEOUT'
        const frame = await (isSlow ? drawApart(page) : draw(page, jobs)).catch(async (error: unknown) => {
          assertOpen()
          if (!(await version.file.isOutdated())) throw error
        })
        if (frame) return frame
        await followFile(false)
      }
      throw changedError()
    }

    async function renderPage(page: number): Promise<FrameFile> {
      assertOpen()
      const isKnown = cache.get(keyOf(page)) !== null
      // What is drawn already can be shown while somebody still copies the new version.
      await followFile(isKnown).catch((error: unknown) => {
        if (!isKnown) throw error
      })
      assertOpen()
      assertPage(page)
      // While somebody waits the file may change, and its new page be drawn ahead too.
      while (!running.has(page) && ahead.has(keyOf(page))) await ahead.get(keyOf(page))
      const known = running.get(page) ?? cache.get(keyOf(page))
      if (known) return known
      const work = drawWanted(page).finally(() => running.delete(page))
      running.set(page, work)
      return work
    }

    function drawAhead(page: number): void {
      wished = page
      spares.run(async (own) => {
        const key = keyOf(page)
        const isDrawn = running.has(page) || ahead.has(key) || cache.get(key) !== null
        const isNeeded = wished === page && !closed && !failures.has(page) && !isDrawn
        if (!isNeeded || page > version.pageCount) return
        const work = draw(page, own).catch((error: unknown) => {
          failures.set(page, errorCode(error))
          return undefined
        })
        ahead.set(key, work)
        await work
        ahead.delete(key)
      })
    }

    async function close(): Promise<void> {
      documents.delete(document)
      const parsed = Promise.allSettled([renewal, ...running.values()]).then(() => version.close())
      track(closing, parsed)
      await parsed
      await cache.removeOwner(folder)
      // What was drawn ahead may just be written into it.
      await rm(folder, { recursive: true, force: true, maxRetries: 3 })
    }

    const document: PdfDocument = Object.freeze({
      location,
      relocate: (to: string) => version.file.relocate(to),
      get pageCount() {
        return version.pageCount
      },
      title: first.title || basename(location),
      renderPage,
      drawAhead,
      retainPages(pages: readonly number[]): void {
        pinned = pages
        // Surfaces may still show a page as it was before the file changed.
        cache.retain(folder, [...pages.map(keyOf), ...pages.flatMap((page) => drawn.get(page) ?? [])])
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
    spares.dispose()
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
    /** The file of an open document, for the pages that draw it. */
    locationOf: (id: string): string | undefined => files.get(id)?.place,
    diagnostics: () => ({ ...jobs.diagnostics(), openDocuments: documents.size, documentBytes: bytes, cache: cache.snapshot() }),
    dispose: (): Promise<void> => (disposing ??= end()),
  } satisfies PdfDocuments & Record<string, unknown>)
}

export type PdfDocumentAdapter = ReturnType<typeof createPdfDocumentAdapter>
