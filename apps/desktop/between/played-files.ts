import { createPlayedImages, playedFolders } from '#application/image/played-images.ts'
import { playedFilms } from '#application/video/played-films.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import type { FrameFile } from '#contracts/frame/frame-file.ts'
import { FILE_SILENCE, type FileSilence } from '#contracts/material/file-silence.ts'
import type { ImageFolderSource, ImageSource } from '#ports/image/image-sources.ts'
import type { PdfDocument, PdfDocuments } from '#ports/pdf/pdf-documents.ts'
import type { VideoFiles } from '#ports/video/video-files.ts'

/** A document on disk. Somebody may save it anew at any time, and a page of it may be damaged. */
interface DocumentFile {
  version: number
  pageCount: number
  readonly damaged: Set<number>
}

/** The operator's files. Any may be slow, fail once, or lie on a share that says nothing for a while. */
export function createPlayedFiles(lag: () => Promise<unknown>) {
  const documents = new Map<string, DocumentFile>()
  const open = new Set<PdfDocument>()
  const failing = new Set<string>()
  const images = createPlayedImages()
  let share: { readonly heard: Promise<void>; readonly wake: () => void } | undefined

  async function reach(location: string): Promise<void> {
    await lag()
    if (share && location.startsWith('/share/')) {
      const silence: Pick<FileSilence, 'since' | 'heard'> = { since: performance.now(), heard: share.heard }
      throw Object.assign(codedError(FILE_SILENCE, 'The share is silent.'), silence)
    }
    if (failing.delete(location)) throw codedError('EIO', 'The disk has failed.')
  }

  /** The first number in its name says how many pages it has. */
  function documentAt(location: string): DocumentFile {
    const file = documents.get(location) ?? { version: 1, pageCount: Number(/\d+/.exec(location)?.[0] ?? 1), damaged: new Set() }
    documents.set(location, file)
    return file
  }

  function openDocument(location: string): PdfDocument {
    const file = documentAt(location)
    const first = file.version
    const frames = new Map<string, FrameFile>()
    let { version, pageCount } = file
    const assertOpen = () => {
      if (!open.has(document)) throw codedError('PDF_DOCUMENT_DISPOSED', 'Closed.')
    }
    async function draw(page: number): Promise<FrameFile> {
      const name = `${version}:${page}`
      const changed = version !== first && { version: String(version) }
      await reach(location)
      assertOpen()
      if (file.damaged.has(page)) throw codedError('PDF_PAGE_FAILED', 'The page is damaged.')
      const frame = { page, ...changed, width: 1920, height: 1080, runtimeLocation: `${location}#${name}` }
      frames.set(name, frame as Partial<FrameFile> as FrameFile)
      return frame as Partial<FrameFile> as FrameFile
    }
    const document: PdfDocument = {
      location,
      title: '',
      relocate() {},
      get pageCount() {
        return pageCount
      },
      async renderPage(page) {
        assertOpen()
        if (file.version !== version) {
          await reach(location)
          ;({ version, pageCount } = file)
          assertOpen()
        }
        if (page > pageCount) throw codedError('PDF_PAGE_MISSING', 'No such page.')
        return frames.get(`${version}:${page}`) ?? draw(page)
      },
      drawAhead() {},
      retainPages() {},
      dispose: async () => void open.delete(document),
    }
    open.add(document)
    return document
  }

  const pdfs: PdfDocuments = {
    async open(location) {
      await reach(location)
      return openDocument(location)
    },
  }
  const pictures: ImageSource = {
    async prepare(location) {
      await reach(location)
      return images.source.prepare(location)
    },
  }
  const folders: ImageFolderSource = {
    async list(location, options) {
      await reach(location)
      return playedFolders.list(location, options)
    },
  }
  const films: VideoFiles = {
    ...playedFilms,
    async prepare(location) {
      await reach(location)
      // Longer than any show here.
      return { ...(await playedFilms.prepare(location)), frameCount: 900_000, duration: 36_000 }
    },
  }

  return {
    reach,
    pdfs,
    pictures,
    folders,
    films,
    documentAt,
    saveAnew(location: string, pageCount: number): void {
      const file = documentAt(location)
      file.version += 1
      file.pageCount = pageCount
    },
    /** Documents and pictures that somebody holds. */
    open,
    pictured: images.alive,
    /** The next question about the file ends badly. */
    failNext: (location: string) => void failing.add(location),
    /** Everything below /share/ says nothing, until it is called again. */
    switchShare(isSilent = share === undefined): void {
      share?.wake()
      share = undefined
      if (!isSilent) return
      let wake = () => {}
      const heard = new Promise<void>((resolve) => (wake = resolve))
      share = { heard, wake }
    },
  }
}

export type PlayedFiles = ReturnType<typeof createPlayedFiles>
