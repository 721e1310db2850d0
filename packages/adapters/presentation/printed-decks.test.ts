import { mkdtemp, readdir, readFile, rm, symlink, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { PdfDocument } from '#ports/pdf/pdf-documents.ts'
import { createPrintedDecks } from './printed-decks.ts'

let folder: string
let printed: string[]
let office: (pdf: string) => Promise<void>

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'printed-'))
  printed = []
  office = (pdf) => writeFile(pdf, 'printed')
  await writeFile(join(folder, 'Наш доклад 2.pptx'), 'deck')
})
afterEach(() => rm(folder, { recursive: true, force: true }))

const deck = () => join(folder, 'Наш доклад 2.pptx')
const printer = ({ pageCount = 3, cache = 'cache' } = {}) =>
  createPrintedDecks({
    cacheRoot: join(folder, cache),
    documents: { open: async () => ({ pageCount, dispose: async () => {} }) as Partial<PdfDocument> as PdfDocument },
    office: {
      async print({ path, pdf }) {
        printed.push(path)
        await office(pdf)
      },
    },
  })

test('a deck is printed once until its file or the studio changes, whoever else wants it meanwhile', async () => {
  const { print } = printer()
  const [first, second] = await Promise.all([print(deck(), { aspectRatio: 1.5 }), print(deck(), { aspectRatio: 1.5 })])
  expect(first).toBe(second)
  expect(first).toMatch(/cache\/[0-9a-f]{40}\/-2\.pdf$/)
  expect(await printer().print(deck(), { aspectRatio: 1.5 })).toBe(first)
  expect(printed).toHaveLength(1)
  const beforeTheStudio = 1
  await utimes(first, beforeTheStudio, beforeTheStudio)
  await print(deck(), { aspectRatio: 1.5 })
  expect(printed).toHaveLength(2)
  await utimes(deck(), 1, 1)
  expect(await print(deck(), { aspectRatio: 1.5 })).not.toBe(first)
  expect(printed).toHaveLength(3)
})

test('prints that nobody has wanted for months are cleared away at the start, all others stay', async () => {
  const monthsAgo = Date.now() / 1000 - 70 * 24 * 60 * 60
  const first = await printer().print(deck(), { aspectRatio: 1.5 })
  const second = await printer().print(deck(), { aspectRatio: 1 })
  await utimes(dirname(first), monthsAgo, monthsAgo)
  await printer().print(deck(), { aspectRatio: 1 })
  expect(await readdir(join(folder, 'cache'))).toEqual([basename(dirname(second))])
})

test('what others may have put into its place is no print', async () => {
  await printer().print(deck(), { aspectRatio: 1.5 })
  await symlink(join(folder, 'cache'), join(folder, 'link'))
  await expect(printer({ cache: 'link' }).print(deck(), { aspectRatio: 1.5 })).rejects.toThrow('другому пользователю')
})

test('half a print is never taken for a whole one', async () => {
  const { print } = printer()
  office = async (pdf) => {
    await writeFile(pdf, 'half')
    throw new Error('crashed')
  }
  await expect(print(deck(), { aspectRatio: 1 })).rejects.toThrow('crashed')
  office = (pdf) => writeFile(pdf, 'whole')
  expect(await readFile(await print(deck(), { aspectRatio: 1 }), 'utf8')).toBe('whole')
})

test('an export replaces a file whole or leaves it alone', async () => {
  const target = join(folder, 'slides.PDF')
  await writeFile(target, 'old')
  office = async () => Promise.reject(new Error('crashed'))
  await expect(printer().exportPdf(deck(), target)).rejects.toThrow('LibreOffice Impress не смог сохранить презентацию в PDF.')
  office = async (pdf) => {
    for (const name of await readdir(folder)) if (name.startsWith('.lyr-pdf-')) await rm(join(folder, name), { recursive: true })
    await writeFile(pdf, 'new')
  }
  await expect(printer().exportPdf(deck(), target)).rejects.toMatchObject({ code: 'ENOENT' })
  office = (pdf) => writeFile(pdf, 'new')
  await expect(printer({ pageCount: 0 }).exportPdf(deck(), target)).rejects.toThrow('В экспортированном PDF нет страниц.')
  expect(await readFile(target, 'utf8')).toBe('old')

  expect(await printer().exportPdf(deck(), target)).toEqual({ pageCount: 3 })
  expect(await readFile(target, 'utf8')).toBe('new')
  expect((await readdir(folder)).filter((name) => name.startsWith('.'))).toEqual([])

  const name = 'Для экспорта выберите презентацию PPTX и имя файла с расширением .pdf.'
  await expect(printer().exportPdf(join(folder, 'old.ppt'), target)).rejects.toThrow(name)
  await expect(printer().exportPdf(join(folder, 'gone.pptx'), target)).rejects.toThrow('Исходный файл PPTX недоступен.')
})
