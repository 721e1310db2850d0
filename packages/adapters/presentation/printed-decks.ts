import { createHash } from 'node:crypto'
import { statSync } from 'node:fs'
import { copyFile, mkdir, mkdtemp, rename, rm, stat } from 'node:fs/promises'
import { basename, dirname, extname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { createSerialQueue } from '#application/core/serial-queue.ts'
import { errorCode } from '#contracts/core/coded-error.ts'
import { fileExtension } from '#contracts/material/file-extensions.ts'
import type { PdfDocuments } from '#ports/pdf/pdf-documents.ts'
import type { DeckPrinter } from '#ports/presentation/deck-printer.ts'
import { clearUnwanted, noteWanted } from '../files/kept-copies.ts'
import { assertReadable, lookAt } from '../files/media-files.ts'
import { flushFile } from '../files/private-files.ts'
import { openPrivateFolder, temporaryCache } from '../files/private-folder.ts'
import { whileHeard } from '../files/within-reach.ts'
import type { OfficePrinter } from './office-printer.ts'

/** What the office says of these is more use to the operator than that the export has failed. */
const TOLD_AS_THEY_ARE = ['PPTX_APP_UNAVAILABLE', 'PPTX_PASSWORD_REQUIRED']

/**
 * When the studio was built: a print from before may show its deck in other letters. On a machine that has lost its time that may be
 * to come, and each deck would be printed whenever it is wanted.
 */
const BUILT_MS = Math.min(statSync(fileURLToPath(import.meta.url)).mtimeMs, Date.now())

export interface PrintedDecksOptions {
  readonly office: Pick<OfficePrinter, 'print'>
  readonly documents: PdfDocuments
  readonly cacheRoot?: string
}

/** Prints slide shows, and keeps what is printed for as long as the deck's file stays the same and somebody wants it. */
export function createPrintedDecks({
  office,
  documents,
  cacheRoot = temporaryCache('lyr2-pptx-cache'),
}: PrintedDecksOptions): DeckPrinter {
  const queue = createSerialQueue()
  let tidied: Promise<unknown> | undefined

  async function print(location: string, aspectRatio: number): Promise<string> {
    const { size, mtimeMs } = await lookAt(location)
    const version = `geometry-v4:${resolve(location)}:${size}:${mtimeMs}:${aspectRatio}`
    const folder = join(cacheRoot, createHash('sha1').update(version).digest('hex'))
    const pdf = join(folder, `${printedName(location)}.pdf`)
    await openPrivateFolder(cacheRoot)
    await (tidied ??= clearUnwanted(cacheRoot).catch(() => undefined))
    if (await isFilled(pdf)) {
      await noteWanted(folder).catch(() => undefined)
      return pdf
    }
    await queue.run(async () => {
      // Another material of the same deck may have been first.
      if (await isFilled(pdf)) return
      await mkdir(folder, { recursive: true })
      await printInto(pdf, location)
    })
    return pdf
  }

  async function printInto(pdf: string, location: string): Promise<void> {
    // Two studios may print the same deck.
    const unfinished = `${pdf}.${process.pid}.part`
    try {
      await whileHeard(location, (signal) => office.print({ path: location, pdf: unfinished }, signal))
      await flushFile(unfinished)
      await rename(unfinished, pdf)
    } finally {
      await rm(unfinished, { force: true })
    }
  }

  async function exportPdf(location: string, pdfPath: string): Promise<{ readonly pageCount: number }> {
    if (fileExtension(location) !== 'pptx' || fileExtension(pdfPath) !== 'pdf')
      throw new Error('Для экспорта выберите презентацию PPTX и имя файла с расширением .pdf.')
    await assertReadable(location).catch((cause: unknown) => {
      throw new Error('Исходный файл PPTX недоступен.', { cause })
    })
    // Beside its place, so that one step puts it there.
    const staging = await mkdtemp(join(dirname(pdfPath), '.lyr-pdf-'))
    const staged = join(staging, 'export.pdf')
    // The office can't say that a disk is full or gone. Whoever copies its print there can.
    const unplaced = join(cacheRoot, `export.${process.pid}.pdf`)
    try {
      await openPrivateFolder(cacheRoot)
      await office.print({ path: location, pdf: unplaced, links: true }).catch((cause: unknown) => {
        if (TOLD_AS_THEY_ARE.includes(errorCode(cause) ?? '')) throw cause
        const message =
          'LibreOffice Impress не смог сохранить презентацию в PDF. Проверьте, открывается ли исходный PPTX в LibreOffice Impress.'
        throw new Error(message, { cause })
      })
      const printed = await documents.open(unplaced)
      const { pageCount } = printed
      await printed.dispose()
      if (pageCount < 1) throw new Error('В экспортированном PDF нет страниц.')
      await copyFile(unplaced, staged)
      await flushFile(staged)
      await rename(staged, pdfPath)
      return { pageCount }
    } finally {
      for (const path of [staging, unplaced])
        await rm(path, { recursive: true, force: true }).catch((error: unknown) =>
          console.error('[LYR2 PDF EXPORT CLEANUP FAILED]', error),
        )
    }
  }

  return Object.freeze({
    print: (location: string, { aspectRatio }: { readonly aspectRatio: number }) => print(location, aspectRatio),
    exportPdf,
  })
}

const printedName = (location: string): string =>
  basename(location, extname(location)).replace(/[^\w.-]+/g, '-') || 'presentation'

const isFilled = (path: string): Promise<boolean> =>
  stat(path).then(
    ({ size, mtimeMs }) => size > 0 && mtimeMs > BUILT_MS,
    () => false,
  )
