import { mkdtemp, readFile, rm, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { codedError } from '#contracts/core/coded-error.ts'
import { createPdfDocumentAdapter } from './pdf-document-adapter.ts'
import type { PdfJobPage } from './pdf-job-page.ts'
import { createSpareJobPages } from './spare-job-pages.ts'

let folder = ''
beforeEach(async () => void (folder = await mkdtemp(join(tmpdir(), 'documents-'))))
afterEach(() => rm(folder, { recursive: true, force: true }))

const END = '%%EOF'

/** Documents are texts here, a letter for each page before the end. A "?" is never drawn, a "~" slowly. */
function openAdapter() {
  const drawn: string[] = []
  const jobPage = (name: string): PdfJobPage => {
    const texts = new Map<string, string>()
    let fail: (error: Error) => void = () => {}
    const open = async (id: string) => {
      const [text = ''] = (await readFile(adapter.locationOf(id) ?? '', 'utf8')).split(END)
      texts.set(id, text)
      return { pageCount: text.length, title: '' }
    }
    return {
      start: async () => {},
      open,
      async render(id, page) {
        if (!texts.has(id)) await open(id)
        const letter = texts.get(id)?.[page - 1] ?? ''
        drawn.push(`${name} ${letter}`)
        if (letter === '?') await new Promise((_, reject) => (fail = reject))
        if (letter === '~') await sleep(2_000)
        const picture = Buffer.from(letter)
        return { width: 1920, height: 1080, png: picture, stage: picture }
      },
      close: async () => undefined,
      diagnostics: () => ({ hostGeneration: 0 }),
      stop: () => fail(codedError('PDF_DOCUMENT_DISPOSED', 'Stopped')),
      dispose: async () => {},
    }
  }
  const adapter = createPdfDocumentAdapter({
    jobs: jobPage('wanted'),
    spares: createSpareJobPages(() => jobPage('ahead')),
    // Not enough for a document beside its new version.
    maxDocumentBytes: 16,
  })
  async function open(name: string, text: string) {
    const path = join(folder, name)
    await writeFile(path, text + END)
    const document = await adapter.open(path)
    const read = async (page: number) => readFile((await document.renderPage(page)).runtimeLocation, 'utf8')
    return { path, document, read }
  }
  return { adapter, drawn, open }
}

test('a document that is saved anew shows its new pages, also those drawn before, or says why not', async () => {
  const { adapter, open } = openAdapter()
  const { path, document, read } = await open('talk.pdf', 'abc')
  const first = await document.renderPage(1)
  document.retainPages([1, 2])
  expect(await read(2)).toBe('b')
  await writeFile(path, `ABCD${END}`)
  expect(await read(2)).toBe('B')
  expect(document.pageCount).toBe(4)
  // It still stands somewhere.
  expect(await readFile(first.runtimeLocation, 'utf8')).toBe('a')
  expect((await document.renderPage(1)).version).not.toBe(first.version)

  await writeFile(path, 'half')
  await expect(document.renderPage(3)).rejects.toThrow('новую версию не удалось открыть')
  expect(await read(2)).toBe('B')
  await writeFile(path, `x${END}`)
  await expect(document.renderPage(3)).rejects.toMatchObject({ code: 'PDF_PAGE_MISSING' })
  expect(await read(1)).toBe('x')
  await writeFile(path, 'without end')
  await utimes(path, 0, 0)
  expect(await read(1)).toBe('w')
  await adapter.dispose()
})

test('a slow page that nobody has asked for holds up neither what somebody waits for nor what is drawn ahead after it', async () => {
  const { adapter, drawn, open } = openAdapter()
  const plot = await open('plot.pdf', 'a?')
  const talk = await open('talk.pdf', 'xyz')
  plot.document.drawAhead(2)
  await vi.waitFor(() => expect(drawn).toContain('ahead ?'))
  expect(await talk.read(2)).toBe('y')
  talk.document.drawAhead(3)
  await vi.waitFor(() => expect(drawn).toContain('ahead z'), { timeout: 10_000 })
  expect(await talk.read(3)).toBe('z')
  expect(drawn).toEqual(['ahead ?', 'wanted y', 'ahead z'])
  await adapter.dispose()
})

test('a slow page that is being drawn ahead comes to whoever asks for it, however often it was wished for', async () => {
  const { adapter, drawn, open } = openAdapter()
  const { document, read } = await open('plan.pdf', 'a~')
  document.drawAhead(2)
  document.drawAhead(2)
  await sleep(1_700)
  expect(await read(2)).toBe('~')
  expect(drawn).toEqual(['ahead ~'])
  await adapter.dispose()
})

test('a slow page comes also when its file is saved anew while somebody waits for it', async () => {
  const { adapter, drawn, open } = openAdapter()
  const { path, document, read } = await open('plan.pdf', 'a~')
  document.drawAhead(2)
  await vi.waitFor(() => expect(drawn).toContain('ahead ~'))
  const slow = read(2)
  await writeFile(path, `b~c${END}`)
  expect(await read(1)).toBe('b')
  document.drawAhead(2)
  expect(await slow).toBe('~')
  expect(await read(2)).toBe('~')
  expect(drawn).toEqual(['ahead ~', 'wanted b', 'ahead ~'])
  await adapter.dispose()
})

test('a document that is closed while its new version is being opened holds up no other', async () => {
  const { adapter, open } = openAdapter()
  const { path, document, read } = await open('talk.pdf', 'ab')
  // Slow, as a busy machine may have begun to draw it by then.
  await writeFile(path, `A~C${END}`)
  const page = read(2).catch(() => 'closed')
  await sleep(1)
  await document.dispose()
  expect(await page).toBe('closed')
  expect(await (await open('next.pdf', 'x')).read(1)).toBe('x')
  await adapter.dispose()
})
