import { codedError, errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import type { PdfJobAnswer, PdfJobName, PdfJobs } from '#contracts/pdf/pdf-job.ts'
import { createSerialQueue } from '#application/core/serial-queue.ts'
import type { Channels, StudioWindow, WindowOptions } from '#platform/shell.ts'
import { isPageMainFrame } from '../lifecycle/is-page-main-frame.ts'

export interface PdfJobPageOptions {
  readonly channels: Pick<Channels, 'on'>
  readonly createWindow: (options: WindowOptions) => StudioWindow
  /** Lets pages of this partition read the documents; answers how to end that. */
  readonly serveDocuments: (partition: string) => () => void
  readonly timeoutMs?: number
  readonly onFailure?: (error: Error) => void
}

/** The page that draws documents now. */
interface Host {
  readonly window: StudioWindow
  readonly ready: Promise<unknown>
  readonly send: (request: object) => void
  readonly open: Set<string>
  drawn: number
  fail: (error: Error) => void
}

/** Where the page reads a document. */
const addressOf = (documentId: string): string => `/media/lyr-pdf/document/${documentId}`
const disposedError = () => codedError('PDF_DOCUMENT_DISPOSED', 'Обработчик PDF закрыт.')

const GONE = 'PDF_PROCESS_GONE'
const goneError = (reason: string) =>
  codedError(GONE, `Обработчик документов завершился (${reason}). Повторное открытие будет выполнено автоматически.`)
/** What the parser says once its worker could not start. It never tries again in the same page. */
const WITHOUT_WORKER = /fake worker/
/** The engine keeps the pictures that it has decoded, up to half a gigabyte: a page that has drawn so many makes room. */
const MOST_DRAWN = 24
const REST_MS = 1_000
/** Each page has its own. */
let partitions = 0

/**
 * Has documents drawn by a hidden page of their own, one job after another. A page that ends is replaced and the job done
 * again; one that hangs is ended.
 */
export function createPdfJobPage({
  channels,
  createWindow,
  serveDocuments,
  timeoutMs = 30_000,
  onFailure = () => {},
}: PdfJobPageOptions) {
  const queue = createSerialQueue()
  let host: Host | undefined
  let generation = 0
  let lastJob = 0
  let disposed = false
  let resting: NodeJS.Timeout | undefined
  let answered: (answer: PdfJobAnswer) => void = () => {}

  function invalidate(lost: Host, error: Error): void {
    if (host !== lost) return
    host = undefined
    onFailure(error)
    lost.fail(error)
    if (!lost.window.isDestroyed()) lost.window.destroy()
  }

  function createHost(): Host {
    if (disposed) throw disposedError()
    generation++
    const prefix = `lyr2:pdf:${crypto.randomUUID()}`
    const partition = `pdf-${process.pid}-${++partitions}`
    const withdraw = serveDocuments(partition)
    const window = createWindow({
      page: 'pdf',
      show: false,
      width: 32,
      height: 32,
      title: 'ЛИР Vozora — PDF',
      partition,
      pageArguments: [`--lyr2-pdf=${prefix}`],
    })
    const unlisten = channels.on(`${prefix}:done`, (sender, answer) => {
      if (isPageMainFrame(sender, window)) answered(answer as PdfJobAnswer)
    })
    window.on('closed', () => {
      unlisten()
      withdraw()
    })
    const created: Host = {
      window,
      ready: window.page.load(),
      send: (request) => window.page.send(`${prefix}:job`, request),
      open: new Set(),
      drawn: 0,
      fail: () => {},
    }
    window.page.on('render-process-gone', ({ reason }) => invalidate(created, goneError(reason)))
    created.ready.catch((error: unknown) => invalidate(created, error as Error))
    return created
  }

  async function call<Name extends PdfJobName>(
    on: Host,
    name: Name,
    args: Parameters<PdfJobs[Name]>,
  ): Promise<ReturnType<PdfJobs[Name]>> {
    const id = ++lastJob
    const late = setTimeout(() => invalidate(on, codedError('PDF_RENDER_TIMEOUT', 'Превышено время обработки PDF.')), timeoutMs)
    try {
      return await new Promise((resolve, reject) => {
        on.fail = reject
        answered = (answer) => {
          if (answer.id !== id) return
          if (answer.ok) resolve(answer.result as ReturnType<PdfJobs[Name]>)
          else reject(codedError(answer.error.code, answer.error.message))
        }
        on.ready.then(() => on.send({ id, name, args }), reject)
      })
    } finally {
      clearTimeout(late)
    }
  }

  async function openAgain(own: Host, documentId: string): Promise<void> {
    if (own.open.has(documentId)) return
    await call(own, 'open', [documentId, addressOf(documentId)])
    own.open.add(documentId)
  }

  function replaceHost(): Iterable<string> {
    const full = host
    if (!full || disposed) return []
    host = createHost()
    full.window.destroy()
    return full.open
  }

  /** Another page takes over while nobody waits, and opens all documents again. Whoever needs one by then goes first. */
  async function makeRoom(): Promise<void> {
    for (const documentId of await queue.run(replaceHost))
      // What fails there is done again when it is needed.
      await queue.run(() => (host && !disposed ? openAgain(host, documentId) : undefined)).catch(() => undefined)
  }

  function makeRoomSoon(): void {
    clearTimeout(resting)
    if ((host?.drawn ?? 0) < MOST_DRAWN) return
    resting = setTimeout(() => void makeRoom().catch(() => undefined), REST_MS)
    resting.unref()
  }

  async function attempt<Name extends PdfJobName>(
    name: Name,
    args: Parameters<PdfJobs[Name]>,
  ): Promise<ReturnType<PdfJobs[Name]>> {
    const [documentId] = args
    if (name === 'close' && !host?.open.has(documentId)) return undefined as ReturnType<PdfJobs[Name]>
    const own = (host ??= createHost())
    // It may have been opened in another page, or in one that is no more.
    if (name === 'render') await openAgain(own, documentId)
    const result = await call(own, name, args)
    if (name === 'open') own.open.add(documentId)
    if (name === 'render') own.drawn++
    if (name === 'close') own.open.delete(documentId)
    return result
  }

  const run = <Name extends PdfJobName>(name: Name, ...args: Parameters<PdfJobs[Name]>): Promise<ReturnType<PdfJobs[Name]>> =>
    queue.run(async () => {
      try {
        return await attempt(name, args)
      } catch (error) {
        if (host && WITHOUT_WORKER.test(errorMessage(error))) invalidate(host, goneError('worker'))
        else if (errorCode(error) !== GONE) throw error
        return attempt(name, args)
      } finally {
        makeRoomSoon()
      }
    })

  return Object.freeze({
    /** Settles when it can draw at once. */
    async start(): Promise<void> {
      await (host ??= createHost()).ready
    },
    open: (documentId: string) => run('open', documentId, addressOf(documentId)),
    render: (documentId: string, page: number, width: number, height: number) => run('render', documentId, page, width, height),
    close: (documentId: string) => run('close', documentId),
    diagnostics: () => ({ hostGeneration: generation }),
    /** Ends it with whatever it draws now. */
    stop(): void {
      disposed = true
      clearTimeout(resting)
      if (host) invalidate(host, disposedError())
    },
    async dispose(): Promise<void> {
      disposed = true
      clearTimeout(resting)
      await queue.whenIdle()
      const last = host
      host = undefined
      if (last && !last.window.isDestroyed()) last.window.destroy()
    },
  })
}

export type PdfJobPage = ReturnType<typeof createPdfJobPage>

export const isPasswordFailure = (error: unknown): boolean => /password/i.test(errorMessage(error))
