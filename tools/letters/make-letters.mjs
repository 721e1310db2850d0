// Makes fonts for slides out of the system's free ones, with letters as wide as in fonts that decks name and the system lacks.
// Argument: the folder that gets them. Those that are newer than all that they are made of stay.
import { existsSync, mkdirSync, readFileSync, readdirSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { createFont } from 'fonteditor-core/lib/ttf/font'
import adjusting from 'fonteditor-core/lib/ttf/util/glyfAdjust'

const FREE_FONTS = '/usr/share/fonts'
const SCRIPT = fileURLToPath(import.meta.url)
const WIDTHS = fileURLToPath(new URL('widths.txt', import.meta.url))
const codes = (first, last) => Array.from({ length: last - first + 1 }, (_, index) => first + index)
const SMALL = codes(0x61, 0x7a)
const LETTERS = [...codes(0x20, 0x7e), ...codes(0x410, 0x44f)]
/** European letters and punctuation. All else comes from other fonts of the system. */
const LATIN = [...codes(0x20, 0x3ff), ...codes(0x1e00, 0x218f)]
const RUSSIAN = codes(0x400, 0x52f)
/** PowerPoint sets letters a little closer than they are wide. */
const CLOSER = 0.992
/** How much letters are stretched beside the others of their font: what is left is room around them. Mere stems would get fat. */
const [NARROWEST, WIDEST] = [0.8, 1.25]
const STEMS = 'IJj'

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

function makeFont({ name, weight, free, height, thicker, subset, widths }) {
  const font = createFont(readFileSync(free), { type: free.slice(-3), subset })
  const made = font.get()
  const units = made.head.unitsPerEm
  const wanted = new Map(widths.map((width, index) => [LETTERS[index], (CLOSER * width * units) / 1000]))
  const widthOf = (code) => made.glyf.find(({ unicode }) => unicode?.includes(code)).advanceWidth
  const usual = SMALL.reduce((sum, code) => sum + wanted.get(code) / widthOf(code), 0) / SMALL.length
  for (const glyph of made.glyf) {
    const own = glyph.advanceWidth
    // Letters with an accent are as wide as without, and so is a space that keeps words together.
    const [plain] = String.fromCodePoint(glyph.unicode?.[0] ?? 0)
      .replace('\xa0', ' ')
      .normalize('NFD')
    const size = wanted.get(plain.codePointAt(0)) ?? own * usual
    const widest = STEMS.includes(plain) ? usual : WIDEST * usual
    const stretch = own ? Math.min(Math.max(size / own, NARROWEST * usual), widest) : usual
    // A "J" that hangs down to its left would stand away from what follows.
    const left = (size - own * stretch) * ('Jj'.includes(plain) ? 1 : 0.5)
    adjusting.default(glyph, stretch, height, left)
    if (thicker) {
      for (const line of glyph.contours) thicken(line, (thicker * units) / 2000)
      // Without the old edge it is measured anew.
      adjusting.default(Object.assign(glyph, { xMin: undefined }))
    }
    glyph.advanceWidth = Math.round(size)
  }
  const family = `Wide as ${name}`
  const postScriptName = `${family}-${weight}`.replaceAll(' ', '')
  made.name = { fontFamily: family, fontSubFamily: 'Regular', fullName: `${family} Regular`, postScriptName }
  Object.assign(made['OS/2'], { usWeightClass: weight, fsSelection: 0 })
  // PowerPoint's lines are 1.2 times as high as their letters.
  Object.assign(made.hhea, { ascent: Math.round(0.95 * units), descent: -Math.round(0.25 * units), lineGap: 0 })
  return font.write({ type: 'ttf' })
}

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
      return { name, weight, free: join(FREE_FONTS, file), height, thicker, subset, widths: widths.map(Number) }
    })
  })
  .filter(({ free }) => existsSync(free))
const fileOf = ({ name, weight }) => `${name}-${weight}.ttf`

const folder = process.argv[2]
mkdirSync(folder, { recursive: true })
const wanted = new Set(fonts.map(fileOf))
for (const file of readdirSync(folder)) if (file.endsWith('.ttf') && !wanted.has(file)) rmSync(join(folder, file))
for (const font of fonts) {
  const path = join(folder, fileOf(font))
  const changed = Math.max(...[font.free, WIDTHS, SCRIPT].map((source) => statSync(source).ctimeMs))
  if (existsSync(path) && statSync(path).mtimeMs > changed) continue
  // One that is broken off must not pass for a whole one: whoever looks for fonts leaves out hidden files.
  const unfinished = join(folder, `.${process.pid}`)
  writeFileSync(unfinished, makeFont(font))
  renameSync(unfinished, path)
}
