// Makes fonts for slides out of the system's free ones, with letters as wide as in fonts that decks name and the system lacks.
// Argument: the folder that gets them. Those that are newer than all that they are made of stay.
import { existsSync, mkdirSync, readFileSync, readdirSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { createFont } from 'fonteditor-core/lib/ttf/font'
import adjusting from 'fonteditor-core/lib/ttf/util/glyfAdjust'
import bending from 'fonteditor-core/lib/ttf/util/otfContours2ttfContours'
import { parse } from 'opentype.js/dist/opentype.mjs'

const FREE_FONTS = '/usr/share/fonts'
const SCRIPT = fileURLToPath(import.meta.url)
const WIDTHS = fileURLToPath(new URL('widths.txt', import.meta.url))
const codes = (first, last) => Array.from({ length: last - first + 1 }, (_, index) => first + index)
const SMALL = codes(0x61, 0x7a)
const J = 0x4a
const HEBREW = codes(0x5d0, 0x5ea)
const LETTERS = [...codes(0x20, 0x7e), ...codes(0x410, 0x44f), ...HEBREW]
const KANA = [
  codes(0x3000, 0x3002),
  codes(0x300c, 0x300d),
  codes(0x3041, 0x3094),
  codes(0x30a1, 0x30f6),
  codes(0x30fb, 0x30fc),
  Array.from('，．：；（）『』【】…', (sign) => sign.codePointAt(0)),
].flat()
/** The signs and letters that Japanese texts mostly consist of, and that fill a square. To look for each in a font that lacks it took a third longer. */
const JAPANESE_ROWS = [0xa1, 0xa2, 0xa3, 0xad, ...codes(0xb0, 0xcf)]
const JAPANESE_CODES = Uint8Array.from(JAPANESE_ROWS.flatMap((row) => codes(0xa1, 0xfe).flatMap((cell) => [row, cell])))
/** Names may have these in an older form, which a sign behind them asks for, and the last ones are emoji with one. Only the free font itself knows them. */
const WITH_FORMS =
  '逢芦飴溢茨鰯淫迂厩噂餌襖迦牙廻恢晦蟹葛鞄釜翰翫徽祇汲灸笈卿饗僅喰櫛屑粂祁隙倦捲牽鍵諺巷梗膏鵠甑叉榊薩鯖錆鮫餐杓灼酋楯薯藷哨鞘杖蝕訊逗摺撰煎煽穿箭詮噌遡揃遜腿蛸' +
  '辿樽歎註瀦捗槌鎚辻挺鄭擢溺兎堵屠賭瀞遁謎灘楢禰牌這秤駁箸叛挽誹樋稗逼謬豹廟瀕斧蔽瞥蔑篇娩鞭庖蓬鱒迄儲餅籾爺鑓愈猷漣煉簾榔♂♀'
const JAPANESE = [...new Set(new TextDecoder('euc-jp').decode(JAPANESE_CODES))]
const SQUARE = JAPANESE.filter((letter) => !WITH_FORMS.includes(letter))
const KOREAN = [...codes(0x3131, 0x3163), ...codes(0xac00, 0xd7a3)]
/** European letters and punctuation. All else comes from other fonts of the system. */
const LATIN = [...codes(0x20, 0x3ff), ...codes(0x1e00, 0x218f)]
const RUSSIAN = codes(0x400, 0x52f)
/** Greek and Russian letters that look like Latin ones are as wide, and some others nearly. */
const LOOKS = ['ΑΒΕΖΗΙΚΜΝΟΡΤΥΧοАВЕІКМНОРСТХаеіорсухинпкг', 'ABEZHIKMNOPTYXoABEIKMHOPCTXaeiopcyxunnkr']
/** PowerPoint sets letters a little closer than they are wide. */
const CLOSER = 0.992
/** How much letters are stretched beside the others of their font: what is left is room around them. Mere stems would get fat. */
const [NARROWEST, WIDEST] = [0.8, 1.25]
const STEMS = 'IJj'
/** Some free fonts have a narrow "J" that hangs down, which would leave a gap in the place of a wide one, and one has a round "[". These have usual ones. */
const BRACKETS = [0x5b, 0x5d]
const USUAL = ['Regular', 'Bold'].map((face) => join(FREE_FONTS, `truetype/liberation/LiberationSans-${face}.ttf`))
/** In all fonts, as a share of their size. */
const HEBREW_HEIGHT = 0.54
/** Bold ones with serifs have thin uprights in the free font: they wouldn't look bold. */
const HEBREW_THICKER = 30
/** How wide kana are on average where they aren't stretched, and how much of the room around them is on the left where it isn't half. */
const KANA_WIDTH = 858
const KANA_LEFT = {
  ト: 0.9,
  ...Object.fromEntries(Array.from('、。，．', (sign) => [sign, 0.2])),
  ...Object.fromEntries(Array.from('「（『【', (sign) => [sign, 0.65])),
  ...Object.fromEntries(Array.from('」）』】', (sign) => [sign, 0.35])),
}

const MATH_FONT = 'MT Extra-400.ttf'
/** Signs of formulas that were made with MathType, by the letters that stand for them in a font of its own. */
const MATH = { K: '…', L: '⋯', M: '⋮', O: '⋱', h: 'ℏ', l: 'ℓ', m: '∓', '%': '~' }

/** Moves the lines around a letter outwards: it lies to the right of their way. */
function thicken(line, by) {
  const ways = line.map(({ x, y }, index) => {
    const after = line[(index + 1) % line.length]
    const length = Math.hypot(after.x - x, after.y - y) || 1
    return { x: (after.x - x) / length, y: (after.y - y) / length }
  })
  for (const [index, point] of line.entries()) {
    const [come, go] = [ways.at(index - 1), ways[index]]
    const far = by / Math.max(1 + come.x * go.x + come.y * go.y, 0.5)
    point.x -= far * (come.y + go.y)
    point.y += far * (come.x + go.x)
  }
}

/** Japanese letters out of a font where each fills a square, or Korean ones that are all equally wide. */
function asianLettersOf({ free, widths }, units) {
  const file = readFileSync(free)
  // The Japanese font is the first of several in this file. The reader wants its head where files with only one have theirs.
  const head = file.readUInt32BE(12)
  file.copy(file, 0, head, head + 12 + 16 * file.readUInt16BE(head + 4))
  const font = parse(file.buffer, { lowMemory: true })
  const pathOf = (letter) => font.charToGlyph(letter).path
  const scale = units / 1000
  const drawn = (letter, size, stretch, left) => {
    const point = (x, y, onCurve) => ({ x: scale * (stretch * x + left), y: scale * y, onCurve })
    const lines = []
    for (const { type, x, y, ...bend } of pathOf(letter).commands) {
      if (type === 'M') lines.push([])
      if (type === 'C') lines.at(-1).push(point(bend.x1, bend.y1, false), point(bend.x2, bend.y2, false))
      if (type !== 'Z') lines.at(-1).push(point(x, y, true))
    }
    return adjusting.default({ unicode: [letter.codePointAt(0)], contours: bending.default(lines), advanceWidth: scale * size })
  }
  if (widths.length === 1) {
    const stretch = widths[0] / font.charToGlyph('가').advanceWidth
    return KOREAN.map((code) => drawn(String.fromCodePoint(code), widths[0], stretch, 0))
  }
  const stretch = widths.reduce((sum, width) => sum + width, 0) / widths.length / KANA_WIDTH
  const sizes = new Map(KANA.slice(0, widths.length).map((code, index) => [String.fromCodePoint(code), widths[index]]))
  const others = SQUARE.filter((letter) => !sizes.has(letter) && font.charToGlyphIndex(letter) > 0)
  const kana = Array.from(sizes, ([letter, size]) => {
    // "ど" begins where "と" does: its two dots lie over what follows.
    const [plain] = letter.normalize('NFD')
    const { x1, x2 } = pathOf(plain).getBoundingBox()
    const left = (sizes.get(plain) - stretch * (x2 - x1)) * (KANA_LEFT[plain] ?? 0.5)
    return drawn(letter, size, stretch, left - stretch * pathOf(letter).getBoundingBox().x1)
  })
  return [...kana, ...others.map((letter) => drawn(letter, font.charToGlyph(letter).advanceWidth, 1, 0))]
}

function hebrewLettersOf(free, height) {
  const { glyf } = createFont(readFileSync(free), { type: 'ttf', subset: HEBREW }).get()
  const letters = glyf.filter(({ unicode }) => HEBREW.includes(unicode?.[0]))
  const scale = height / letters[0].yMax
  return letters.map((letter) => adjusting.default(letter, scale, scale))
}

function makeFont({ name, weight, free, hebrew, height, thicker, subset, widths, asian }) {
  const font = createFont(readFileSync(free), { type: free.slice(-3), subset })
  const made = font.get()
  const units = made.head.unitsPerEm
  const wanted = new Map(widths.map((width, index) => [LETTERS[index], (CLOSER * width * units) / 1000]))
  const glyphOf = (code, { glyf } = made) => glyf.find(({ unicode }) => unicode?.includes(code))
  if (hebrew) made.glyf.push(...hebrewLettersOf(hebrew, (HEBREW_HEIGHT * units) / height))
  const usual = SMALL.reduce((sum, code) => sum + wanted.get(code) / glyphOf(code).advanceWidth, 0) / SMALL.length
  const stands = wanted.get(J) > WIDEST * usual * glyphOf(J).advanceWidth
  const others = [...(stands ? [J] : []), ...(free.includes('URWGothic') ? BRACKETS : [])]
  const usualFont =
    others.length > 0 && createFont(readFileSync(USUAL[weight > 400 ? 1 : 0]), { type: 'ttf', subset: others }).get()
  for (const code of others) {
    const [own, other] = [glyphOf(code), glyphOf(code, usualFont)]
    const scale = own.yMax / other.yMax
    Object.assign(own, adjusting.default(other, scale, scale))
  }
  for (const glyph of made.glyf) {
    const own = glyph.advanceWidth
    // Letters with an accent are as wide as without, and so is a space that keeps words together.
    const [plain] = String.fromCodePoint(glyph.unicode?.[0] ?? 0)
      .replace('\xa0', ' ')
      .normalize('NFD')
    const alike = LOOKS[1][LOOKS[0].indexOf(plain)] ?? plain
    const size = wanted.get(plain.codePointAt(0)) ?? wanted.get(alike.codePointAt(0)) ?? own * usual
    const widest = STEMS.includes(plain) ? usual : WIDEST * usual
    const stretch = own ? Math.min(Math.max(size / own, NARROWEST * usual), widest) : usual
    // A "J" that hangs down to its left would stand away from what follows.
    const left = (size - own * stretch) * ((stands ? 'j' : 'Jj').includes(plain) ? 1 : 0.5)
    adjusting.default(glyph, stretch, height, left)
    const isThin = HEBREW.includes(glyph.unicode?.[0]) && hebrew.endsWith('SerifHebrew-Bold.ttf')
    const by = isThin ? HEBREW_THICKER : thicker
    if (by) {
      for (const line of glyph.contours) thicken(line, (by * units) / 2000)
      // Without the old edge it is measured anew.
      adjusting.default(Object.assign(glyph, { xMin: undefined }))
    }
    glyph.advanceWidth = Math.round(size)
  }
  if (asian) made.glyf.push(...asianLettersOf(asian, units).filter(({ unicode: [code] }) => glyphOf(code) === undefined))
  const family = `Wide as ${name}`
  const postScriptName = `${family}-${weight}`.replaceAll(' ', '')
  made.name = { fontFamily: family, fontSubFamily: 'Regular', fullName: `${family} Regular`, postScriptName }
  Object.assign(made['OS/2'], { usWeightClass: weight, fsSelection: 0 })
  // PowerPoint's lines are 1.2 times as high as their letters.
  Object.assign(made.hhea, { ascent: Math.round(0.95 * units), descent: -Math.round(0.25 * units), lineGap: 0 })
  return font.write({ type: 'ttf' })
}

/** With a larger em all letters are smaller, and marks stay in place above and below them. */
function makeSmallerFont({ name, free, height }) {
  const font = readFileSync(free)
  const entries = Array.from({ length: font.readUInt16BE(4) }, (_, index) => 12 + 16 * index)
  const entryOf = (table) => entries.find((entry) => font.toString('latin1', entry, entry + 4) === table)
  const [head, lines] = ['head', 'hhea'].map((table) => font.readUInt32BE(entryOf(table) + 8))
  const units = Math.round(font.readUInt16BE(head + 18) / height)
  font.writeUInt16BE(units, head + 18)
  for (const [index, share] of [0.87, -0.42, 0].entries()) font.writeInt16BE(Math.round(share * units), lines + 4 + 2 * index)
  // That of its family, and its own.
  const names = [1, 6].map((kind) => [3, 1, 0x409, kind, 2 * `Wide as ${name}`.length, 0])
  const numbers = Uint16Array.from([0, names.length, 6 + 12 * names.length, ...names.flat()])
  const table = Buffer.concat([Buffer.from(numbers.buffer), Buffer.from(`Wide as ${name}`, 'utf16le')]).swap16()
  font.writeUInt32BE(font.length, entryOf('name') + 8)
  font.writeUInt32BE(table.length, entryOf('name') + 12)
  return Buffer.concat([font, table])
}

const sourcesOf = ({ free, hebrew, asian }) => [free, hebrew, asian?.free].filter(Boolean)

/** What can be made of the free fonts that this system has. */
const fonts = readFileSync(WIDTHS, 'utf8')
  .trimEnd()
  .split('\n\n')
  .slice(1)
  .flatMap((part) => {
    const [title, ...faces] = part.split('\n')
    const [name, measures] = title.split(': ')
    const [height, thicker] = measures.split(' ').map(Number)
    const subset = measures.endsWith(' latin') ? LATIN : [...LATIN, ...RUSSIAN]
    return [400, 700].map((weight, index) => {
      const [free, ...widths] = (faces[index] ?? faces[0]).split(' ')
      const file = free.startsWith('urw') ? `opentype/${free}.otf` : `truetype/${free}.ttf`
      const face = ['Regular', 'Bold'][index]
      const kind = free.includes('Serif') ? 'Serif' : 'Sans'
      const hebrew = widths.length === LETTERS.length && join(FREE_FONTS, `truetype/noto/Noto${kind}Hebrew-${face}.ttf`)
      const [freeAsian, ...asianWidths] = faces[2]?.split(' ') ?? []
      const asian = freeAsian && {
        free: join(FREE_FONTS, `opentype/${freeAsian}-${face}.ttc`),
        widths: asianWidths.map(Number),
      }
      const sources = { free: join(FREE_FONTS, file), hebrew, asian }
      const others = subset.filter((code) => !KANA.slice(0, asianWidths.length).includes(code))
      return { name, weight, ...sources, height, thicker, subset: others, widths: widths.map(Number) }
    })
  })
  .filter((font) => sourcesOf(font).every((source) => existsSync(source)))
const fileOf = ({ name, weight }) => `${name}-${weight}.ttf`

const folder = process.argv[2]
mkdirSync(folder, { recursive: true })
const wanted = new Set([MATH_FONT, ...fonts.map(fileOf)])
for (const file of readdirSync(folder)) if (file.endsWith('.ttf') && !wanted.has(file)) rmSync(join(folder, file))
for (const font of fonts) {
  const path = join(folder, fileOf(font))
  const changed = Math.max(...[...sourcesOf(font), WIDTHS, SCRIPT].map((source) => statSync(source).ctimeMs))
  if (existsSync(path) && statSync(path).mtimeMs > changed) continue
  // One that is broken off, or that a power cut has left empty, must not pass for a whole one: whoever looks for fonts leaves out
  // hidden files.
  const unfinished = join(folder, `.${process.pid}`)
  writeFileSync(unfinished, font.widths.length > 0 ? makeFont(font) : makeSmallerFont(font), { flush: true })
  renameSync(unfinished, path)
}

/** The office looks for this font by its own name, and would draw a box for each sign, also for those that are mere room for others. */
function makeMathFont() {
  const free = readFileSync(join(FREE_FONTS, 'truetype/dejavu/DejaVuSans.ttf'))
  const signs = new Map(Object.entries(MATH).map(([letter, sign]) => [sign.codePointAt(0), 0xf000 + letter.codePointAt(0)]))
  const font = createFont(free, { type: 'ttf', subset: [...signs.keys()] })
  const made = font.get()
  for (const glyph of made.glyf) glyph.unicode = glyph.unicode?.map((code) => signs.get(code))
  const room = codes(0xf021, 0xf0ff).filter((code) => !Object.hasOwn(MATH, String.fromCodePoint(code - 0xf000)))
  made.glyf.push({ unicode: room, contours: [], advanceWidth: 0 })
  made.name = { fontFamily: 'MT Extra', fontSubFamily: 'Regular', fullName: 'MT Extra Regular', postScriptName: 'MTExtra' }
  return font.write({ type: 'ttf' })
}
const unfinished = join(folder, `.${process.pid}`)
writeFileSync(unfinished, makeMathFont())
renameSync(unfinished, join(folder, MATH_FONT))
