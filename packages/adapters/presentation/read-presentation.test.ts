import { appendFile, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { readPresentation } from './read-presentation.ts'
import { writeTestDeck } from './test-deck.ts'

let folder: string
beforeAll(async () => void (folder = await mkdtemp(join(tmpdir(), 'deck-'))))
afterAll(() => rm(folder, { recursive: true, force: true }))

/** The beginning of a compound file. */
function compound({ byteOrder = 0xfffe, sectorShift = 9, length = 4096, content = '' } = {}): Buffer {
  const file = Buffer.alloc(length)
  file.write('d0cf11e0a1b11ae1', 'hex')
  file.writeUInt16LE(byteOrder, 28)
  file.writeUInt16LE(sectorShift, 30)
  file.write(content, length - 100, 'utf16le')
  return file
}

test('each deck is read by itself, whatever signs its name has', async () => {
  const slide = { extra: '<p:transition/>' }
  await writeTestDeck(join(folder, 'Deck 1.pptx'), { slides: [slide, slide] })
  await writeTestDeck(join(folder, 'Deck [1].PPT'), { slides: [{}, {}, {}], size: [9_144_000, 6_858_000] })
  expect(await readPresentation(join(folder, 'Deck [1].PPT'))).toMatchObject({
    slideCount: 3,
    complexity: 'simple',
    aspectRatio: 4 / 3,
  })
  expect(await readPresentation(join(folder, 'Deck 1.pptx'))).toMatchObject({ slideCount: 2, reasons: ['переходы'] })
})

test.each([
  ['a line break', '\r\n'],
  ['a page', '<p>Warning</p>'.repeat(1000)],
])('a deck is read although the site that it comes from has added %s', async (_, added) => {
  const path = join(folder, 'download.pptx')
  await writeTestDeck(path, { slides: [{}, {}] })
  await appendFile(path, added)
  expect(await readPresentation(path)).toMatchObject({ slideCount: 2 })
})

test('hidden slides are known by where they come in the show, not by the names of their files', async () => {
  const path = join(folder, 'hidden.pptx')
  const relation = (id: string, target: string) => `<Relationship Id="${id}" Type="slide" Target="${target}"/>`
  const relations = [
    relation('rId1', 'slides/slide3.xml'),
    relation('rId2', '/ppt/slides/slide1.xml'),
    relation('rId3', 'slides/slide2.xml'),
  ]
  await writeTestDeck(path, {
    slides: [{ isHidden: true }, {}, { isHidden: true }],
    entries: { 'ppt/_rels/presentation.xml.rels': `<Relationships>${relations.join('')}</Relationships>` },
  })
  expect(await readPresentation(path)).toMatchObject({ slideCount: 3, hiddenSlides: [1, 2] })
})

test('a slide counts if the deck lists it, whatever its file is called', async () => {
  const path = join(folder, 'merged.pptx')
  const relations = ['slide', 'slideR5c1a'].map(
    (name, index) => `<Relationship Id="rId${index + 1}" Target="slides/${name}.xml"/>`,
  )
  const entries = {
    'ppt/slides/slide.xml': '<p:sld show="0"/>',
    'ppt/slides/slideR5c1a.xml': '<p:sld/>',
    'ppt/slides/slide7.xml': '<p:sld/>',
    'ppt/_rels/presentation.xml.rels': `<Relationships>${relations.join('')}</Relationships>`,
  }
  await writeTestDeck(path, { slides: [{}, {}], entries })
  expect(await readPresentation(path)).toMatchObject({ slideCount: 2, hiddenSlides: [1] })
})

test('an old deck tells the shape of its slides, and waits for a program to count them', async () => {
  const path = join(folder, 'old.PPT')
  // 10 by 7.5 inches.
  const size = Buffer.from('0100e9032800000080160000e0100000', 'hex')
  await writeFile(path, Buffer.concat([compound({ sectorShift: 12, length: 65_530 }), size]))
  const known = { format: 'ppt-legacy', slideCountPending: true, requiresReadOnly: true, aspectRatio: 4 / 3 }
  expect(await readPresentation(path)).toMatchObject(known)
})

test.each([
  ['empty.pptx', Buffer.alloc(0), 'PPTX_PACKAGE_INVALID', 'Повреждённый файл PowerPoint.'],
  ['zeros.pptx', Buffer.alloc(9_000), 'PPTX_PACKAGE_INVALID', 'Повреждённый файл PowerPoint.'],
  ['short.ppt', compound().subarray(0, 511), 'PPT_PACKAGE_INVALID', 'Повреждённый файл PowerPoint.'],
  ['order.ppt', compound({ byteOrder: 0xfeff }), 'PPT_PACKAGE_INVALID', 'Повреждённый файл PowerPoint.'],
  ['sectors.ppt', compound({ sectorShift: 10 }), 'PPT_PACKAGE_INVALID', 'Повреждённый файл PowerPoint.'],
  [
    'locked.pptx',
    compound({ length: 200_000, content: 'EncryptedPackage' }),
    'PPTX_PASSWORD_REQUIRED',
    'Презентация защищена паролем. Сохраните её без пароля.',
  ],
])('%s is refused with its own words', async (name, content, code, message) => {
  await writeFile(join(folder, name), content)
  await expect(readPresentation(join(folder, name))).rejects.toMatchObject({ code, message })
})

test.each([
  ['no slides', { slides: [] }, 'В файле не найдены слайды презентации.'],
  ['2001 slides', { slides: Array(2001).fill({}) }, 'Презентация превышает допустимый размер подготовки.'],
  ['too much text', { slides: [{ text: ' '.repeat(9 * 1024 * 1024) }] }, 'Слишком большой объём структуры презентации.'],
])('%s', async (name, deck, message) => {
  const path = join(folder, `${name}.pptx`)
  await writeTestDeck(path, deck)
  await expect(readPresentation(path)).rejects.toThrow(message)
})

test('a slide that the disk has damaged is noticed', async () => {
  const path = join(folder, 'damaged.pptx')
  await writeTestDeck(path, { slides: [{}, {}] })
  const deck = await readFile(path)
  const slide = deck.indexOf('ppt/slides/slide2.xml')
  await writeFile(path, deck.fill(0, slide + 60, slide + 90))
  await expect(readPresentation(path)).rejects.toThrow('Повреждённый файл PowerPoint.')
})
