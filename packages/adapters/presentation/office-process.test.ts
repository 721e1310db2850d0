import { execFile } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync } from 'node:fs'
import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { promisify } from 'node:util'
import { inflateSync } from 'node:zlib'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startOffice, type OfficeProcess } from './office-process.ts'
import { requireOffice } from './office-program.ts'
import { writeTestDeck, type TestDeck, type TestSlide } from './test-deck.ts'

const patient = { limitMs: 60_000 }

let folder: string
let office: OfficeProcess

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'доклад '))
  office = await startOffice({ office: await requireOffice() })
})
afterAll(async () => {
  await office.end()
  await rm(folder, { recursive: true, force: true })
})

test('every slide becomes a page, hidden ones too, and a bad file is refused', async () => {
  const path = join(folder, 'Деньги & рост [2].pptx')
  const pdf = join(folder, 'страницы.pdf')
  await writeTestDeck(path, { slides: [{ text: 'Один' }, { text: 'Два', isHidden: true }, { text: 'Три' }] })
  expect(await office.ask('export', { path, pdf }, patient)).toMatchObject({ slides: 3 })
  expect(existsSync(pdf)).toBe(true)

  const noise = join(folder, 'noise.pptx')
  await writeFile(noise, Buffer.alloc(20_000, 'PK\u0003\u0004 noise'))
  await expect(office.ask('export', { path: noise, pdf }, patient)).rejects.toMatchObject({ code: 'PPTX_PACKAGE_INVALID' })
})

test('fonts that the system lacks are replaced by letters that are as wide, and signs among Arabic letters stay', async () => {
  const path = join(folder, 'fonts.pptx')
  const pdf = join(folder, 'fonts.pdf')
  const fontsOf = async (text: string) => {
    await writeTestDeck(path, { slides: [{ text }] })
    await office.ask('export', { path, pdf }, patient)
    return new Set(
      Array.from(readFileSync(pdf, 'latin1').matchAll(/\/BaseFont\/\w+\+([\w-]+?)(?:-Regular|-?Roman)?\n/g), ([, name]) => name),
    )
  }
  const closest = {
    'Calibri (Body)': 'Carlito',
    'Aptos Display': 'WideasAptosDisplay-400',
    'Aptos Narrow': 'Carlito',
    'Century Gothic': 'WideasCenturyGothic-400',
    'Century Schoolbook': 'C059',
    'Montserrat Bold': 'WideasMontserrat-700',
    Impact: 'WideasImpact-700',
    'Franklin Gothic Medium Cond': 'LiberationSansNarrow',
    'Bahnschrift Light SemiCondensed': 'LiberationSansNarrow',
    'Lucida Console': 'DejaVuSansMono',
    'IBM Plex Mono': 'WideasRobotoMono-400',
    Consolas: 'WideasConsolas-400',
    // It has no Russian letters.
    Rockwell: 'Carlito',
  }
  for (const [font, letters] of Object.entries(closest)) {
    const text = `</a:t></a:r><a:r><a:rPr><a:latin typeface="${font}"/></a:rPr><a:t>Доклад`
    expect(await fontsOf(text)).toEqual(new Set([letters]))
  }
  await fontsOf('</a:t></a:r><a:r><a:rPr><a:latin typeface="Rockwell"/></a:rPr><a:t>Wié')
  expect(readFileSync(pdf, 'latin1')).toContain('/Widths[0 992 289 568 ]')
  // Thai ones are small, and so are digits among them.
  await fontsOf(
    '</a:t></a:r><a:r><a:rPr lang="th-TH"><a:latin typeface="TH Sarabun New"/><a:cs typeface="TH Sarabun New"/></a:rPr><a:t>ก2',
  )
  expect(
    readFileSync(pdf, 'latin1')
      .match(/\/Widths.*/g)
      ?.toSorted(),
  ).toEqual(['/Widths[0 389 ]', '/Widths[0 419 ]'])
  // Some systems have Hebrew letters in its place that are wider.
  const hebrew = (name: string, look = '') =>
    `</a:t></a:r><a:r><a:rPr lang="he-IL"${look}><a:latin typeface="${name}"/><a:cs typeface="${name}"/></a:rPr><a:t>שלום`
  expect(await fontsOf(hebrew('Arial'))).toContain('WideasArial-400')
  expect(await fontsOf(hebrew('David', ' b="1"'))).toContain('WideasDavid-700')
  // To look for most of its letters elsewhere takes an office a third longer.
  const japanese = '</a:t></a:r><a:r><a:rPr lang="ja-JP"><a:ea typeface="ＭＳ Ｐゴシック"/></a:rPr><a:t>舞台の照明→担当①'
  expect(await fontsOf(japanese)).toEqual(new Set(['WideasMSPGothic-400']))
  // An emoji would leave a hole.
  const arrow = '</a:t></a:r><a:r><a:rPr><a:latin typeface="Garamond"/></a:rPr><a:t>a ↔ b'
  for (const text of ['شركة © 2026', arrow]) expect(await fontsOf(text)).not.toContain('NotoColorEmoji')
})

/** What the first page draws, in the language of PDF. */
async function drawing(deck: TestDeck, printer = office): Promise<string> {
  const path = join(folder, 'drawing.pptx')
  const pdf = join(folder, 'drawing.pdf')
  await writeTestDeck(path, deck)
  await printer.ask('export', { path, pdf }, patient)
  const content = readFileSync(pdf)
  return inflateSync(content.subarray(content.indexOf('stream\n') + 'stream\n'.length)).toString()
}

test('letters keep their colour where the style of the deck fills them with a gradient', async () => {
  const gradient = '<a:gradFill><a:gsLst><a:gs pos="0"><a:srgbClr val="FF0000"/></a:gs></a:gsLst></a:gradFill>'
  const style = `<p:defaultTextStyle><a:lvl1pPr><a:defRPr>${gradient}</a:defRPr></a:lvl1pPr></p:defaultTextStyle>`
  expect(await drawing({ slides: [{ text: 'Доклад' }], style })).toContain('1 0 0 rg')
})

test('a background whose colour changes from one place in all directions has no rings with hairlines between them', async () => {
  const untold = '<a:schemeClr val="phClr"/>'
  const colours = [untold, '<a:srgbClr val="5B9BD5"/>'].map((colour, end) => `<a:gs pos="${end}00000">${colour}</a:gs>`)
  const slide = `<p:sld xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main" xmlns:p="http://schemas.openxmlformats.org/presentationml/2006/main">
    <p:cSld><p:bg><p:bgPr><a:gradFill><a:gsLst>${colours.join('')}</a:gsLst><a:path path="circle"><a:fillToRect l="50000" t="50000" r="50000" b="50000"/></a:path></a:gradFill></p:bgPr></p:bg>
    <p:spTree/></p:cSld></p:sld>`
  const content = await drawing({ slides: [{}], entries: { 'ppt/slides/slide1.xml': slide } })
  const ring = / h\n\S+ \S+ m\n/
  expect(content).not.toMatch(ring)
})

test('a slide that hides the shapes of its design hides groups, too', async () => {
  const spaces = Object.entries({ a: 'drawingml', p: 'presentationml' }).map(
    ([name, kind]) => `xmlns:${name}="http://schemas.openxmlformats.org/${kind}/2006/main"`,
  )
  const part = (kind: string, look: string, shapes: string) =>
    `<p:${kind} ${spaces.join(' ')} ${look}><p:cSld><p:spTree>${shapes}</p:spTree></p:cSld></p:${kind}>`
  const links = (...targets: string[]) => {
    const each = targets.map((target, index) => {
      const kind = /[a-z]+/i.exec(target)?.[0].slice(0, -1)
      return `<Relationship Id="rId${index + 1}" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/${kind}" Target="/ppt/${target}.xml"/>`
    })
    return `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">${each.join('')}</Relationships>`
  }
  const red = `<p:grpSp><p:sp><p:spPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="999999" cy="999999"/></a:xfrm><a:prstGeom prst="rect"/>
    <a:solidFill><a:srgbClr val="FF0000"/></a:solidFill></p:spPr></p:sp></p:grpSp>`
  const withDesign = (look: string) =>
    drawing({
      slides: [{}],
      style: '<p:sldMasterIdLst><p:sldMasterId r:id="rId2"/></p:sldMasterIdLst>',
      entries: {
        'ppt/_rels/presentation.xml.rels': links('slides/slide1', 'slideMasters/slideMaster1'),
        'ppt/slides/slide1.xml': part('sld', look, ''),
        'ppt/slides/_rels/slide1.xml.rels': links('slideLayouts/slideLayout1'),
        'ppt/slideLayouts/slideLayout1.xml': part('sldLayout', '', ''),
        'ppt/slideLayouts/_rels/slideLayout1.xml.rels': links('slideMasters/slideMaster1'),
        'ppt/slideMasters/slideMaster1.xml': part('sldMaster', '', red),
        'ppt/slideMasters/_rels/slideMaster1.xml.rels': links('slideLayouts/slideLayout1'),
      },
    })
  expect(await withDesign('')).toContain('1 0 0 rg')
  expect(await withDesign('showMasterSp="0"')).not.toContain('1 0 0 rg')
})

test('a picture that is twice as wide as its slide is not squeezed', async () => {
  const picture = await sharp({ create: { width: 32, height: 9, channels: 3, background: 'red' } })
    .png()
    .toBuffer()
  const slide = `<p:sld xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main" xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships" xmlns:p="http://schemas.openxmlformats.org/presentationml/2006/main">
    <p:cSld><p:bg><p:bgPr><a:blipFill><a:blip r:embed="rId1"/><a:stretch><a:fillRect l="-50000" r="-50000"/></a:stretch></a:blipFill></p:bgPr></p:bg><p:spTree/></p:cSld></p:sld>`
  const content = await drawing({
    slides: [{ picture: '../media/wide.png' }],
    entries: { 'ppt/slides/slide1.xml': slide, 'ppt/media/wide.png': picture },
  })
  expect(content).toMatch(/q 1920\S* 0 0 540 -480\S* \S+ cm/)
})

test('a digit stands as close to an Asian letter as it is written', async () => {
  const content = await drawing({ slides: [{ text: '6팀' }] })
  const [digit = 0, letter = 0] = Array.from(content.matchAll(/(\S+) \S+ Td/g), ([, left]) => Number(left))
  const width = 33.4
  expect(letter - digit).toBeCloseTo(width, 0)
})

test('Latin letters of a Chinese font are half as wide as the others', async () => {
  const chinese = '</a:t></a:r><a:r><a:rPr sz="6000"><a:latin typeface="黑体" pitchFamily="49"/></a:rPr><a:t>Wi图'
  const content = await drawing({ slides: [{ text: chinese }] })
  const [latin = 0, other = 0] = Array.from(content.matchAll(/(\S+) \S+ Td/g), ([, left]) => Number(left))
  expect(other - latin).toBeCloseTo(60, 0)
})

test.each([
  // Where a letter comes from another font the PDF tells its place: "龠" is rare enough.
  ['Meiryo UI', 'かん・龠', 0.816 + 0.816 + 0.5],
  ['メイリオ', 'W図', 1.001],
  ['ＭＳ Ｐゴシック', 'の，（龠', 1 + 0.664 + 0.5],
  ['맑은 고딕', '1    図', 0.546 + 4 * 0.347],
  ['맑은 고딕', '복지 図', 2 + 0.347],
  ['맑은 고딕', '■복', 1],
  ['微软雅黑', 'W图', 1.007],
  ['等线', 'W图', 0.907],
  ['Noto Serif KR', 'W복', 1.045],
  ['Noto Serif KR', '복W', 0.966],
  ['Noto Serif KR', '복 복W', 2 * 0.966 + 0.256],
  ['DM Serif Display', '복복W', 2 * 0.966],
])('Asian texts in "%s" are as wide as there', async (name, text, width) => {
  const asian = `</a:t></a:r><a:r><a:rPr lang="ja-JP" sz="6000"><a:latin typeface="${name}"/><a:ea typeface="${name}"/></a:rPr><a:t>${text}`
  const content = await drawing({ slides: [{ text: asian }] })
  const [first = 0, last = 0] = Array.from(content.matchAll(/(\S+) \S+ T[dm]/g), ([, left]) => Number(left))
  // Some offices begin with the last one.
  expect(Math.abs(last - first)).toBeCloseTo(60 * width, 0)
})

test('a colon that is just too wide for a Chinese line stays in it', async () => {
  const content = await drawing({ slides: [{ text: `${'图'.repeat(15)}：` }] })
  expect(new Set(Array.from(content.matchAll(/(\S+) Td/g), ([, height]) => height)).size).toBe(1)
})

/** A text that needs a little more than so many lines, in a frame that is as high as they are. */
const tooWide = (lines: number, high = lines) =>
  `</a:t></a:r></a:p></p:txBody></p:sp>
    <p:sp><p:nvSpPr><p:cNvPr id="9" name=""/><p:cNvSpPr/><p:nvPr/></p:nvSpPr>
    <p:spPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="1135000" cy="${high * 304_800 + 91_440}"/></a:xfrm><a:prstGeom prst="rect"/></p:spPr>
    <p:txBody><a:bodyPr><a:spAutoFit/></a:bodyPr><a:p><a:r><a:rPr sz="2000"/><a:t>${'mmm mm '.repeat(lines).trim()}`

test.each([1, 2])('a text that is a little too wide for a frame of %i lines comes in as many', async (lines) => {
  // What cannot be read of a slide costs the others nothing.
  const odd = tooWide(1).replace('sz="2000"', 'sz="2000.5"')
  const content = await drawing({ slides: [{ text: tooWide(lines) }, { text: odd }] })
  expect(new Set(Array.from(content.matchAll(/(\S+) T[dm]/g), ([, height]) => height)).size).toBe(lines)
})

test('where many texts are too wide all others in their font become as narrow', async () => {
  const content = await drawing({ slides: [{ text: `m${tooWide(1).repeat(3)}` }] })
  expect(content).not.toContain('Td')
})

test('a few texts that are much too wide make no others as narrow', async () => {
  const wide = tooWide(1).replace('1135000', '1250000')
  const content = await drawing({ slides: [{ text: `m${wide}${tooWide(1).repeat(2)}${wide.repeat(4)}` }] })
  // The share of their usual width, of the one text that nobody has fitted too.
  const shares = Array.from(content.matchAll(/(\S+) 0 0 1 \S+ \S+ Tm/g), ([, share]) => Number(share).toFixed(2))
  expect(shares).toEqual(['0.94', '0.94', '0.84', '0.84', '0.94', '0.94', '0.94', '0.94'])
})

test('letters stay as wide where most frames are too large for their texts: no program has fitted them', async () => {
  const content = await drawing({ slides: [{ text: `m${tooWide(1)}${tooWide(2, 9)}` }] })
  expect(content).not.toContain('Tm')
})

test('a frame that is higher than its text stays so', async () => {
  const red = '<a:solidFill><a:srgbClr val="FF0000"/></a:solidFill></p:spPr>'
  const content = await drawing({ slides: [{ text: tooWide(1, 9).replace('</p:spPr>', red) }] })
  // From the upper edge of the slide, at 540 points, to 9 lines below it.
  expect(content).toMatch(/^0 316\.\S+ l 0 540/m)
})

test('letters below each other begin at the left where the office knows them', async ({ skip }) => {
  const { stdout } = await promisify(execFile)('soffice', ['--version'])
  skip(Number(/\d+/.exec(stdout)) < 24)
  const text = tooWide(1, 9).replace('<a:bodyPr>', '<a:bodyPr vert="wordArtVert">')
  expect(Number(/(\S+) \S+ Td/.exec(await drawing({ slides: [{ text }] }))?.[1])).toBeLessThan(20)
})

test('lines of Asian letters are as high in a table as the office makes their cell', async () => {
  const linesOf = async (letter: string) => {
    const content = await drawing({ slides: [{ cell: `${letter}${`</a:t></a:r></a:p><a:p><a:r><a:t>${letter}`.repeat(2)}` }] })
    return Array.from(content.matchAll(/(\S+) Td/g), ([, height]) => Number(height))
  }
  const chinese = await linesOf('图')
  const [first = 0, second = 0] = chinese
  const letters = 18
  expect(first - second).toBeCloseTo(1.2 * letters, 0)
  expect(await linesOf('</a:t></a:r><a:r><a:rPr lang="th-TH"><a:cs typeface="Cordia New"/></a:rPr><a:t>ก')).toEqual(chinese)
})

test('lines of Asian letters are no higher in a text that may shrink', async () => {
  const text = `</a:t></a:r></a:p></p:txBody></p:sp>
    <p:sp><p:nvSpPr><p:cNvPr id="9" name=""/><p:cNvSpPr/><p:nvPr/></p:nvSpPr>
    <p:spPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="9999999" cy="5999999"/></a:xfrm><a:prstGeom prst="rect"/></p:spPr>
    <p:txBody><a:bodyPr><a:normAutofit/></a:bodyPr><a:p><a:r><a:t>图</a:t></a:r></a:p><a:p><a:r><a:t>图`
  const content = await drawing({ slides: [{ text }] })
  const [first = 0, second = 0] = Array.from(content.matchAll(/(\S+) Td/g), ([, height]) => Number(height))
  const letters = 18
  expect(first - second).toBeCloseTo(1.2 * letters, 0)
})

test.each([
  ['', '目录'],
  ['Malgun Gothic', '목「'],
  ['ＭＳ Ｐゴシック', '目の'],
])('Asian letters in "%s" that stand below each other are upright, and in the middle of their frame', async (name, written) => {
  const text = `</a:t></a:r></a:p></p:txBody></p:sp>
    <p:sp><p:nvSpPr><p:cNvPr id="9" name=""/><p:cNvSpPr/><p:nvPr/></p:nvSpPr>
    <p:spPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="999999" cy="6858000"/></a:xfrm><a:prstGeom prst="rect"/></p:spPr>
    <p:txBody><a:bodyPr vert="eaVert"/><a:p><a:pPr algn="ctr"/><a:r><a:rPr><a:ea typeface="${name}"/></a:rPr><a:t>${written}`
  const [first = 0, second = 0] = Array.from(
    (await drawing({ slides: [{ text }] })).matchAll(/1 0 0 1 \S+ (\S+) Tm/g),
    ([, height]) => Number(height),
  )
  const letters = 18
  expect(first - second).toBeCloseTo(letters, 0)
  const firstOfTwo = 272
  expect(first).toBeCloseTo(firstOfTwo, 0)
})

test('the dot between Japanese words is as wide as their letters', async () => {
  const begins = async (text: string) => {
    const japanese = `</a:t></a:r><a:r><a:rPr lang="ja-JP" sz="6000"/><a:t>${text}`
    return /\S+(?= \S+ Td)/.exec(await drawing({ slides: [{ text: japanese }] }))?.[0]
  }
  expect(await begins('編集・削除')).toBe(await begins('編集と削除'))
})

test('small capitals are four fifths as high as large ones', async () => {
  const content = await drawing({ slides: [{ text: '</a:t></a:r><a:r><a:rPr sz="6000" cap="small"/><a:t>Доклад' }] })
  expect(Math.min(...Array.from(content.matchAll(/(\S+) Tf/g), ([, size]) => Number(size)))).toBeCloseTo(48, 0)
})

test('an arrow between shapes stays where it is drawn', async () => {
  const slide = (tie: string) => `</a:t></a:r></a:p></p:txBody></p:sp>
    <p:cxnSp><p:nvCxnSpPr><p:cNvPr id="9" name=""/><p:cNvCxnSpPr>${tie}</p:cNvCxnSpPr><p:nvPr/></p:nvCxnSpPr>
    <p:spPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="999999" cy="999999"/></a:xfrm><a:prstGeom prst="line"/>
    <a:ln><a:solidFill><a:srgbClr val="FF0000"/></a:solidFill></a:ln></p:spPr></p:cxnSp>
    <p:sp><p:txBody><a:bodyPr/><a:p><a:r><a:t>`
  const free = await drawing({ slides: [{ text: slide('') }] })
  expect(free).toContain('1 0 0 RG')
  expect(await drawing({ slides: [{ text: slide('<a:endCxn id="2" idx="3"/>') }] })).toBe(free)
})

test('links can be followed where somebody reads the slides', async () => {
  const path = join(folder, 'read.pptx')
  const pdf = join(folder, 'read.pdf')
  const text = 'Доклад</a:t></a:r><a:r><a:rPr><a:hlinkClick r:id="rId1"/></a:rPr><a:t>здесь ☎'
  await writeTestDeck(path, { slides: [{ text, picture: 'https://example.org/' }] })
  await office.ask('export', { path, pdf, links: true }, patient)
  expect(readFileSync(pdf, 'latin1')).toContain('/URI(https://example.org/)')
  // An emoji would leave a hole.
  expect(readFileSync(pdf, 'latin1')).not.toContain('NotoColorEmoji')
})

test('nobody reads what others have remarked on the slides', async () => {
  const path = join(folder, 'remarks.pptx')
  const pdf = join(folder, 'remarks.pdf')
  const kind = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/comments'
  const entries = {
    'ppt/slides/_rels/slide1.xml.rels': `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">
      <Relationship Id="rId1" Type="${kind}" Target="../comments/comment1.xml"/></Relationships>`,
    'ppt/comments/comment1.xml': `<p:cmLst xmlns:p="http://schemas.openxmlformats.org/presentationml/2006/main">
      <p:cm authorId="0" dt="2024-05-05T10:00:00.000" idx="1"><p:pos x="10" y="10"/><p:text>Too long</p:text></p:cm></p:cmLst>`,
  }
  await writeTestDeck(path, { slides: [{}], entries })
  await office.ask('export', { path, pdf, links: true }, patient)
  expect(readFileSync(pdf, 'latin1')).not.toContain('/Annot')
})

test('a text with formulas is shown as PowerPoint has drawn it', async () => {
  const text = `</a:t></a:r></a:p></p:txBody></p:sp>
    <mc:AlternateContent xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006">
    <mc:Choice xmlns:a14="http://schemas.microsoft.com/office/drawing/2010/main" Requires="a14"><p:sp><p:txBody><a:p><a14:m/></a:p></p:txBody></p:sp></mc:Choice>
    <mc:Fallback><p:sp><p:spPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="999999" cy="999999"/></a:xfrm><a:prstGeom prst="rect"/>
    <a:solidFill><a:srgbClr val="FF0000"/></a:solidFill></p:spPr></p:sp></mc:Fallback></mc:AlternateContent>
    <p:sp><p:txBody><a:bodyPr/><a:p><a:r><a:t>`
  expect(await drawing({ slides: [{ text }] })).toContain('1 0 0 rg')
})

test('a title that is too long for its place is as large as PowerPoint shows it', async () => {
  const title = (words: number, word = 'Доклад ') => drawing({ slides: [{ text: word.repeat(words), isTitle: true }] })
  for (const word of ['Доклад ', '报告和讨论', 'تقرير ومناقشة ']) expect(await title(120, word)).toMatch(/ 54 Tf/)
  // One that leaves its frame by a line, too.
  expect(await title(38)).toMatch(/ 54 Tf/)
})

test('a text that is drawn into a frame keeps its letters and their colour', async () => {
  const red = '<a:srgbClr val="FF0000"/>'
  const white = `<a:ln><a:solidFill>${red}</a:solidFill></a:ln><a:solidFill><a:srgbClr val="FFFFFF"/></a:solidFill>`
  const art = (
    font: string,
    look = `<a:gradFill><a:gsLst><a:gs pos="0">${red}</a:gs></a:gsLst></a:gradFill>`,
  ) => `</a:t></a:r></a:p></p:txBody></p:sp>
    <p:sp><p:nvSpPr><p:cNvPr id="9" name=""/><p:cNvSpPr/><p:nvPr/></p:nvSpPr><p:spPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="999999" cy="999999"/></a:xfrm>
    <a:prstGeom prst="rect"/></p:spPr><p:txBody><a:bodyPr><a:prstTxWarp prst="textPlain"/></a:bodyPr><a:p><a:r><a:rPr>
    ${look}<a:latin typeface="${font}"/></a:rPr>
    <a:t>Art</a:t></a:r></a:p></p:txBody></p:sp><p:sp><p:txBody><a:bodyPr/><a:p><a:r><a:t>`
  const inSerifs = await drawing({ slides: [{ text: art('Liberation Serif') }] })
  expect(inSerifs).toContain('1 0 0 rg')
  expect(await drawing({ slides: [{ text: art('Liberation Sans') }] })).not.toBe(inSerifs)
  const outlined = await drawing({ slides: [{ text: art('Liberation Sans', white) }] })
  expect(outlined).toContain('1 0 0 RG')
  expect(outlined).not.toContain('1 0 0 rg')
})

test('a tab leads to the same place where a paragraph says where its first line begins', async () => {
  const tab = '<a:tabLst><a:tab pos="3000000"/></a:tabLst>'
  const line = (look: string) =>
    drawing({ slides: [{ text: `</a:t></a:r></a:p><a:p><a:pPr${look}>${tab}</a:pPr><a:r><a:t>One\ttwo` }] })
  expect(await line(' indent="0"')).toBe(await line(''))
})

test('a deck opens although nobody has filled the place of a table', async () => {
  const text = `</a:t></a:r></a:p></p:txBody></p:sp>
    <p:sp><p:nvSpPr><p:cNvPr id="9" name=""/><p:cNvSpPr/><p:nvPr><p:ph type="tbl"/></p:nvPr></p:nvSpPr><p:spPr/>
    <p:txBody><a:bodyPr><a:normAutofit fontScale="90000"/></a:bodyPr><a:p><a:r><a:t>`
  await expect(drawing({ slides: [{ text }] })).resolves.toBeDefined()
})

test('letters with colours of their own come as a picture, other signs as letters', async () => {
  const path = join(folder, 'signs.pptx')
  const pdf = join(folder, 'signs.pdf')
  const print = async (slide: TestSlide) => {
    await writeTestDeck(path, { slides: [slide] })
    await office.ask('export', { path, pdf }, patient)
    return /\/Subtype\/Image|DejaVuSans/.exec(readFileSync(pdf, 'latin1'))?.[0]
  }
  for (const slide of [{ text: 'Готово ✅' }, { text: '⏱ 10 минут' }, { cell: '✅' }])
    expect(await print(slide)).toBe('/Subtype/Image')
  expect(await print({ text: 'Готово ✔' })).toBe('DejaVuSans')
  const wingdings = '</a:t></a:r><a:r><a:rPr><a:sym typeface="Wingdings"/></a:rPr><a:t>'
  expect(await print({ text: `Причина ${wingdings}\uF04A` })).toBe('DejaVuSans')
  // Among Asian letters it would be a box: the letters around it have such a sign, too.
  expect(await print({ text: `Причина ${wingdings}\uF0E0` })).toBeUndefined()
})

test('signs come as letters also in decks that are no packages, as all old ones', async () => {
  const path = join(folder, 'old.fodp')
  const pdf = join(folder, 'old.pdf')
  const space = 'urn:oasis:names:tc:opendocument:xmlns'
  await writeFile(
    path,
    `<?xml version="1.0" encoding="UTF-8"?>
    <office:document xmlns:office="${space}:office:1.0" xmlns:draw="${space}:drawing:1.0" xmlns:text="${space}:text:1.0"
      office:version="1.2" office:mimetype="application/vnd.oasis.opendocument.presentation"><office:body><office:presentation>
      <draw:page><draw:frame><draw:text-box><text:p>Готово ✔</text:p></draw:text-box></draw:frame></draw:page>
    </office:presentation></office:body></office:document>`,
  )
  await office.ask('export', { path, pdf }, patient)
  expect(readFileSync(pdf, 'latin1')).toContain('DejaVuSans')
})

test('a deck can neither ask another machine nor show what lies on this one', async () => {
  const asked: (string | undefined)[] = []
  const server = createServer(({ url }, answer) => {
    asked.push(url)
    answer.end()
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const photo = join(folder, 'private.jpg')
  await promisify(execFile)('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'color=red:s=64x64', '-frames:v', '1', photo])
  const path = join(folder, 'links.pptx')
  const pdf = join(folder, 'links.pdf')
  const { port } = server.address() as AddressInfo
  const elsewhere = [`http://127.0.0.1:${port}/a.jpg`, pathToFileURL(photo).href]
  await writeTestDeck(path, { slides: elsewhere.map((picture) => ({ picture })) })
  await office.ask('export', { path, pdf }, patient)
  server.close()
  expect(asked).toEqual([])
  expect(readFileSync(pdf, 'latin1')).not.toContain('/Subtype/Image')
})

test('an office starts although an old font has a garbled name', async () => {
  const font = readFileSync('/usr/share/fonts/type1/urw-base35/C059-Roman.t1')
  font[font.indexOf('(C059)') + 1] = 0xc6
  await mkdir(join(folder, 'fonts'))
  await writeFile(join(folder, 'fonts/old.t1'), font)
  const own = await startOffice({ office: await requireOffice(), environment: { XDG_DATA_HOME: folder } })
  await own.end()
})

test('a deck with a film and with texts that are to be fitted opens for a live show', async () => {
  const path = join(folder, 'film.pptx')
  const text = `</a:t></a:r></a:p><a:p><a:pPr indent="0"/><a:r><a:t>One\ttwo`
  await writeTestDeck(path, {
    slides: [{ text, film: '../media/film.webm' }],
    entries: { 'ppt/media/film.webm': Buffer.alloc(9) },
  })
  const own = await startOffice({ office: await requireOffice() })
  try {
    expect(await own.ask('open', { path }, patient)).toMatchObject({ slides: 1 })
  } finally {
    await own.end()
  }
})

test('an office that cannot run Python itself prints all the same, and letters only stay too wide', async () => {
  await writeFile(join(folder, 'pythonloader.py'), 'raise ImportError')
  const own = await startOffice({
    office: await requireOffice(),
    environment: { PYUNO_LOADER_PYTHONPATH: pathToFileURL(folder).href },
  })
  const content = await drawing({ slides: [{ text: tooWide(1) }] }, own)
  await own.end()
  expect(new Set(Array.from(content.matchAll(/(\S+) T[dm]/g), ([, height]) => height)).size).toBe(2)
})

test('an office that is killed says so to whoever waits for it, and nothing of it stays', async () => {
  const mine = await startOffice({ office: await requireOffice() })
  const order = readFileSync(`/proc/${mine.processId}/cmdline`, 'utf8')
  const [, work = '', pipe = ''] = /file:\/\/(.+?)\/profile.+name=(\w+)/s.exec(order) ?? []
  expect(existsSync(work)).toBe(true)
  expect((await readdir('/tmp')).filter((name) => name.endsWith(pipe))).toEqual([])
  process.kill(mine.processId, 'SIGSTOP')
  await expect(mine.ask('export', { path: '/a.pptx', pdf: '/a.pdf' }, { limitMs: 100 })).rejects.toMatchObject({
    code: 'PPTX_OFFICE_TIMEOUT',
  })
  const waiting = mine.ask('export', { path: '/a.pptx', pdf: '/a.pdf' }, patient)
  process.kill(mine.processId, 'SIGKILL')
  await expect(waiting).rejects.toMatchObject({ code: 'PPTX_OFFICE_ENDED' })
  await mine.ended
  expect(existsSync(work)).toBe(false)
})
