import { getDocument, GlobalWorkerOptions, type PDFDocumentProxy } from 'pdfjs-dist'
import { failureOf } from '#contracts/core/coded-error.ts'
import { ownField } from '#contracts/core/shape.ts'
import type { PdfJobRequest, PdfJobs } from '#contracts/pdf/pdf-job.ts'
import { openDocumentPieces, PIECE_BYTES } from './document-pieces.ts'

GlobalWorkerOptions.workerSrc = 'pdf.worker.mjs'
const bridge = window.lyrPdf
const folder = (name: string) => new URL(`${name}/`, window.location.href).href

interface OpenDocument {
  readonly content: PDFDocumentProxy
  readonly pieces: Awaited<ReturnType<typeof openDocumentPieces>>
  close(): Promise<void>
}

/**
 * In pixels, of which a page shows two million. Larger pictures, as posters hold them and the newest phones take them, are read at
 * half their size or less: up to ten times quicker, and with a gigabyte less of memory. Of scans only those above A4 count.
 */
const LARGE_PICTURE = 40_000_000

const addresses = new Map<string, string>()
const documents = new Map<string, Promise<OpenDocument>>()

async function load(url: string): Promise<OpenDocument> {
  const pieces = await openDocumentPieces(url)
  const task = getDocument({
    range: pieces.transport,
    rangeChunkSize: PIECE_BYTES,
    useSystemFonts: true,
    cMapUrl: folder('cmaps'),
    standardFontDataUrl: folder('standard_fonts'),
    wasmUrl: folder('wasm'),
    iccUrl: folder('iccs'),
    canvasMaxAreaInBytes: 4 * LARGE_PICTURE,
    // Pages are read from the file when they are drawn, not all at once.
    disableAutoFetch: true,
    disableStream: true,
  })
  const close = () => task.destroy()
  try {
    return { content: await Promise.race([task.promise, pieces.lost]), pieces, close }
  } catch (error) {
    await close()
    throw error
  }
}

/** The document, opened when it has to be. */
function need(documentId: string): Promise<OpenDocument> {
  const known = documents.get(documentId)
  if (known) return known
  const url = addresses.get(documentId)
  if (url === undefined) return Promise.reject(new Error('PDF_DOCUMENT_DISPOSED'))
  const opening = load(url)
  documents.set(documentId, opening)
  opening.catch(() => documents.get(documentId) === opening && documents.delete(documentId))
  return opening
}

/** Lets go of what was read. */
async function forget(documentId: string): Promise<void> {
  const known = documents.get(documentId)
  documents.delete(documentId)
  const open = await known?.catch(() => undefined)
  await open?.close()
}

async function renew(documentId: string): Promise<void> {
  await forget(documentId)
  await need(documentId)
}

/** The operator's stages are smaller than this. */
const STAGE = { width: 1280, height: 720 }

/** A picture that a page decodes in a tenth of the time. */
async function copyForStage(canvas: HTMLCanvasElement): Promise<Uint8Array> {
  const scale = Math.min(1, STAGE.width / canvas.width, STAGE.height / canvas.height)
  const copy = new OffscreenCanvas(Math.max(1, Math.round(canvas.width * scale)), Math.max(1, Math.round(canvas.height * scale)))
  const context = copy.getContext('2d')
  if (!context) throw new Error('PDF_PICTURE_MISSING')
  context.imageSmoothingQuality = 'high'
  context.drawImage(canvas, 0, 0, copy.width, copy.height)
  const picture = await copy.convertToBlob({ type: 'image/jpeg', quality: 0.92 })
  return new Uint8Array(await picture.arrayBuffer())
}

async function draw(
  content: PDFDocumentProxy,
  number: number,
  boxWidth: number,
  boxHeight: number,
): Promise<ReturnType<PdfJobs['render']>> {
  const page = await content.getPage(number)
  const size = page.getViewport({ scale: 1 })
  const room = Math.min(boxWidth / size.width, boxHeight / size.height)
  const scale = room > 0 ? room : 1
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.round(size.width * scale))
  canvas.height = Math.max(1, Math.round(size.height * scale))
  // The sides of few pages are whole pixels: where one ended within the last of them, dark slides had a pale line at their edge.
  const viewport = page.getViewport({ scale: Math.max(canvas.width / size.width, canvas.height / size.height) })
  try {
    await page.render({ canvas, viewport }).promise
    const whole = new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'))
    const [picture, stage] = await Promise.all([whole, copyForStage(canvas)])
    if (!picture) throw new Error('PDF_PICTURE_MISSING')
    return { width: canvas.width, height: canvas.height, png: new Uint8Array(await picture.arrayBuffer()), stage }
  } finally {
    page.cleanup()
    canvas.width = canvas.height = 1
  }
}

type JobResult<Name extends keyof PdfJobs> = Promise<ReturnType<PdfJobs[Name]>>

const jobs: { readonly [Name in keyof PdfJobs]: (...args: Parameters<PdfJobs[Name]>) => JobResult<Name> } = {
  async open(documentId, url) {
    addresses.set(documentId, url)
    try {
      const { content } = await need(documentId)
      const metadata = await content.getMetadata().catch(() => undefined)
      const title = ownField(metadata?.info, 'Title')
      return { pageCount: content.numPages, title: typeof title === 'string' ? title : '' }
    } catch (error) {
      addresses.delete(documentId)
      throw error
    }
  },
  async render(documentId, number, boxWidth, boxHeight) {
    const { content, pieces } = await need(documentId)
    try {
      return await Promise.race([draw(content, number, boxWidth, boxHeight), pieces.lost])
    } finally {
      if (pieces.isSpent()) renew(documentId).catch(() => {})
    }
  },
  async close(documentId) {
    addresses.delete(documentId)
    await forget(documentId)
    return undefined
  },
}

bridge.subscribe((request: PdfJobRequest) => {
  const { id, name, args } = request
  const job = jobs[name] as (...given: readonly unknown[]) => Promise<unknown>
  job(...args).then(
    (result) => bridge.complete({ id, ok: true, result }),
    (error: unknown) => bridge.complete({ id, ok: false, error: failureOf(error, 'PDF_JOB_FAILED') }),
  )
})
