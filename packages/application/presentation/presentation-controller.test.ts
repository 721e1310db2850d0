import { expect, test } from 'vitest'
import type { FrameFile } from '#contracts/frame/frame-file.ts'
import { PRESENTATION_ROUTES, type PresentationAnalysis } from '#contracts/presentation/presentation-analysis.ts'
import type { PdfDocument } from '#ports/pdf/pdf-documents.ts'
import type { LiveShows } from '#ports/presentation/live-shows.ts'
import { createPresentationController } from './presentation-controller.ts'

function desk(route: PresentationAnalysis['route'], liveShows?: Partial<LiveShows>) {
  const log: unknown[] = []
  const file: { place: string; isSavedAnew: boolean | Promise<boolean> } = { place: '', isSavedAnew: false }
  const document: Partial<PdfDocument> = {
    pageCount: 6,
    renderPage: async (page) => {
      if (page > 6) throw new Error('PDF_PAGE_MISSING')
      return { page } as FrameFile
    },
    retainPages: (pages) => void log.push(pages),
    dispose: async () => void log.push('disposed'),
  }
  const controller = createPresentationController({
    analyze: async () => ({ route }) as PresentationAnalysis,
    printer: {
      print: async (location, { aspectRatio }) => `${location}.${aspectRatio}.pdf`,
      exportPdf: async () => ({ pageCount: 1 }),
    },
    documents: {
      async open(location) {
        log.push(location)
        return document as PdfDocument
      },
    },
    lookAt: async () => ({
      place: '',
      relocate: (to) => void (file.place = to),
      isOutdated: async () => file.isSavedAnew,
    }),
    liveShows: () => liveShows as LiveShows | undefined,
  })
  return { controller, log, file }
}

test('a simple deck stands as pictures until it is closed', async () => {
  const { controller, log, file } = desk(PRESENTATION_ROUTES.still)
  await expect(controller.open('talk')).rejects.toThrow('PPTX_NOT_READY')
  expect(await controller.prepare('/a.pptx', { materialId: 'talk' })).toEqual({
    mode: 'static',
    frame: { page: 1 },
    slideCount: 6,
  })
  expect(await controller.changeSlide('talk', 4)).toEqual({ slide: 4, mode: 'static', frame: { page: 4 } })
  await expect(controller.changeSlide('talk', 7)).rejects.toThrow('PDF_PAGE_MISSING')
  controller.retainPages?.('talk', [1, 4])
  expect(await controller.printAnew?.('talk', '/project/a.pptx')).toBe(false)
  file.isSavedAnew = true
  expect(await controller.printAnew?.('talk', '/project/a.pptx')).toBe(true)
  expect(file.place).toBe('/project/a.pptx')
  await controller.close('talk')
  await controller.close('talk')
  await expect(controller.changeSlide('talk', 1)).rejects.toThrow('PPTX_NOT_READY')
  expect(log).toEqual([`/a.pptx.${16 / 9}.pdf`, [1, 4], 'disposed'])
})

test('a deck is shown as it was while a disk takes its time to say whether its file has changed', async () => {
  const { controller, file } = desk(PRESENTATION_ROUTES.still)
  await controller.prepare('/a.pptx', { materialId: 'talk' })
  file.isSavedAnew = new Promise(() => {})
  expect(await controller.needsNewShow?.('talk', '/a.pptx')).toBe(false)
})

test('a complex deck needs a program that runs it', async () => {
  const { controller } = desk(PRESENTATION_ROUTES.live)
  await expect(controller.prepare('/a.pptx', { materialId: 'talk' })).rejects.toMatchObject({
    code: 'PPTX_APP_UNAVAILABLE',
    message: 'LibreOffice Impress не установлен.',
  })
})
