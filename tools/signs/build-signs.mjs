// Draws the studio's signs into one small font and writes the style sheet that names them. Run it after changing signs.mjs.
import { writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { Font, Glyph, Path } from 'opentype.js/dist/opentype.mjs'
import { compress } from 'wawoff2'
import { outlineSign } from './outline.mjs'
import { CHARACTERS, NAMED } from './signs.mjs'

const root = dirname(dirname(dirname(fileURLToPath(import.meta.url))))

const GRID = 16
const UNIT = 64
/** Lines of the grid above the baseline: centres a sign on the capitals beside it, and on whole pixels at 16 px. */
const ABOVE_BASELINE = 14
const FIRST_NAMED = 0xe000

function drawGlyph(name, unicode, drawing) {
  const path = new Path()
  const place = ([x, y]) => [Math.round(x * UNIT), Math.round((ABOVE_BASELINE - y) * UNIT)]
  for (const points of outlineSign(drawing)) {
    path.moveTo(...place(points[0]))
    for (const point of points.slice(1)) path.lineTo(...place(point))
    path.close()
  }
  return new Glyph({ name, unicode, advanceWidth: (name === 'u7c' ? GRID / 4 : GRID) * UNIT, path })
}

const characters = Object.entries(CHARACTERS).map(([text, drawing]) => ({ code: text.codePointAt(0), drawing }))
const named = Object.entries(NAMED).map(([name, drawing], index) => ({ name, code: FIRST_NAMED + index, drawing }))

const font = new Font({
  familyName: 'Studio Signs',
  styleName: 'Regular',
  unitsPerEm: GRID * UNIT,
  ascender: ABOVE_BASELINE * UNIT,
  descender: (ABOVE_BASELINE - GRID) * UNIT,
  glyphs: [
    new Glyph({ name: '.notdef', unicode: 0, advanceWidth: GRID * UNIT, path: new Path() }),
    ...[...characters, ...named]
      .toSorted((one, other) => one.code - other.code)
      .map(({ name, code, drawing }) => drawGlyph(name ?? `u${code.toString(16)}`, code, drawing)),
  ],
})
await writeFile(join(root, 'assets/fonts/signs/signs.woff2'), await compress(Buffer.from(font.toArrayBuffer())))

/** These are ordinary characters too: they become signs only where a button shows nothing else. */
const ONLY_IN_BUTTONS = new Set(['«', '»', '|', '×'])
const inTexts = characters
  .map(({ code }) => code)
  .filter((code) => !ONLY_IN_BUTTONS.has(String.fromCodePoint(code)))
  .map((code) => `U+${code.toString(16).toUpperCase()}`)

const face = (family, range) => `@font-face {
  font-family: ${family};
  font-display: block;
  src: url('../../../../assets/fonts/signs/signs.woff2') format('woff2');
  unicode-range: ${range};
}
`
const hex = (code) => `'\\${code.toString(16)}'`
const lastNamed = FIRST_NAMED + 0xff

const shown = [
  ...characters.map(({ code }) => `<li><span class="icon-button">${String.fromCodePoint(code)}</span></li>`),
  ...named.map(({ name }) => `<li><span class="icon-button" data-sign="${name}"></span> ${name}</li>`),
]
await writeFile(
  join(root, 'apps/desktop/renderer/gallery/signs.html'),
  `<ul class="gallery-signs">\n  ${shown.join('\n  ')}\n</ul>\n`,
)

await writeFile(
  join(root, 'apps/desktop/renderer/styles/signs.css'),
  `/* Written by tools/signs/build-signs.mjs. */
${face('Signs', [...inTexts, `U+${FIRST_NAMED.toString(16)}-${lastNamed.toString(16)}`].join(', '))}
${face("'All signs'", [...characters.map(({ code }) => `U+${code.toString(16).toUpperCase()}`), `U+${FIRST_NAMED.toString(16)}-${lastNamed.toString(16)}`].join(', '))}
:root {
${named.map(({ name, code }) => `  --sign-${name}: ${hex(code)};`).join('\n')}
}

${named.map(({ name }) => `[data-sign='${name}'] {\n  --sign: var(--sign-${name});\n}`).join('\n')}
`,
)
