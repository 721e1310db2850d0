import { getDocument, GlobalWorkerOptions, type PDFDocumentLoadingTask } from 'pdfjs-dist'
import { failureOf } from '#contracts/core/coded-error.ts'
import { ownField } from '#contracts/core/shape.ts'
import type { PdfJobRequest, PdfJobs } from '#contracts/pdf/pdf-job.ts'

GlobalWorkerOptions.workerSrc = 'pdf.worker.mjs'
const bridge = window.lyrPdf
const documents = new Map<string, PDFDocumentLoadingTask>()
const folder = (name: string) => new URL(`${name}/`, window.location.href).href

async function close(documentId: string): Promise<undefined> {
  const task = documents.get(documentId)
  documents.delete(documentId)
  await task?.destroy()
  return undefined
}

type JobResult<Name extends keyof PdfJobs> = Promise<ReturnType<PdfJobs[Name]>>

const jobs: { readonly [Name in keyof PdfJobs]: (...args: Parameters<PdfJobs[Name]>) => JobResult<Name> } = {
  async open(documentId, url) {
    const task = getDocument({
      url,
      useSystemFonts: true,
      cMapUrl: folder('cmaps'),
      standardFontDataUrl: folder('standard_fonts'),
      wasmUrl: folder('wasm'),
      iccUrl: folder('iccs'),
      // Pages are read from the file when they are drawn, not all at once.
      disableAutoFetch: true,
      disableStream: true,
    })
    documents.set(documentId, task)
    try {
      const document = await task.promise
      const metadata = await document.getMetadata().catch(() => undefined)
      const title = ownField(metadata?.info, 'Title')
      return { pageCount: document.numPages, title: typeof title === 'string' ? title : '' }
    } catch (error) {
      await close(documentId)
      throw error
    }
  },
  async render(documentId, number, boxWidth, boxHeight) {
    const task = documents.get(documentId)
    if (!task) throw new Error('PDF_DOCUMENT_DISPOSED')
    const page = await (await task.promise).getPage(number)
    const size = page.getViewport({ scale: 1 })
    const scale = Math.min(boxWidth / size.width, boxHeight / size.height)
    const viewport = page.getViewport({ scale: scale > 0 ? scale : 1 })
    const canvas = document.createElement('canvas')
    canvas.width = Math.max(1, Math.round(viewport.width))
    canvas.height = Math.max(1, Math.round(viewport.height))
    try {
      await page.render({ canvas, viewport }).promise
      const picture = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'))
      if (!picture) throw new Error('PDF_PICTURE_MISSING')
      return { width: canvas.width, height: canvas.height, png: new Uint8Array(await picture.arrayBuffer()) }
    } finally {
      page.cleanup()
      canvas.width = canvas.height = 1
    }
  },
  close,
}

bridge.subscribe((request: PdfJobRequest) => {
  const { id, name, args } = request
  const job = jobs[name] as (...given: readonly unknown[]) => Promise<unknown>
  job(...args).then(
    (result) => bridge.complete({ id, ok: true, result }),
    (error: unknown) => bridge.complete({ id, ok: false, error: failureOf(error, 'PDF_JOB_FAILED') }),
  )
})
