import { execFileSync } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { findChromium } from '#platform/browser/chromium.ts'
import { startStudio, type Studio } from '../../tests/studio.ts'
import { command, medianTurn, putOnPreview, turnTime } from './page-turns.ts'
import { holdingsOf, processesUnder } from './studio-use.ts'

const SLIDES = 24
/** Of a scan that are looked at: more than the studio keeps of anything. */
const LEAFED = 60

const ffmpeg = (...args: readonly string[]) => execFileSync('ffmpeg', ['-y', '-loglevel', 'error', ...args])

/** Slides as people export them: a photo, something half transparent, text. */
function exportDeck(folder: string): string {
  const photo = join(folder, 'photo.jpg')
  ffmpeg('-f', 'lavfi', '-i', 'mandelbrot=s=1920x1080', '-vf', 'noise=alls=8', '-frames:v', '1', photo)
  const slide = (_: unknown, index: number) =>
    `<section><img src="photo.jpg"><div>Слайд ${index + 1}<p>Итоги года: рост на ${index} %</p></div></section>`
  const style = `@page { size: 960px 540px; margin: 0 } body { margin: 0; font: 40px sans-serif }
    section { position: relative; height: 540px; page-break-after: always } img { width: 960px; opacity: 0.9 }
    div { position: absolute; inset: 60px; padding: 40px; background: #ffffff80; border-radius: 20px }`
  const html = join(folder, 'deck.html')
  writeFileSync(html, `<meta charset="utf-8"><style>${style}</style>${Array.from({ length: SLIDES }, slide).join('')}`)
  const deck = join(folder, 'deck.pdf')
  execFileSync(findChromium(), ['--headless', '--no-sandbox', '--no-pdf-header-footer', `--print-to-pdf=${deck}`, html], {
    stdio: 'ignore',
  })
  return deck
}

/** What a scanner writes: one large picture a page. */
function scan(folder: string, pages: number): string {
  const sheet = join(folder, 'sheet.jpg')
  ffmpeg('-f', 'lavfi', '-i', 'color=0xeeeeee:s=1654x2339', '-vf', 'noise=alls=12', '-frames:v', '1', '-q:v', '6', sheet)
  const picture = readFileSync(sheet)
  const parts: Buffer[] = [Buffer.from('%PDF-1.4\n')]
  const places: number[] = []
  let length = parts[0]?.length ?? 0
  function add(object: string, stream?: Buffer): void {
    places.push(length)
    const number = places.length
    const content = stream ? [Buffer.from('\nstream\n'), stream, Buffer.from('\nendstream')] : []
    const all = [Buffer.from(`${number} 0 obj\n${object}`), ...content, Buffer.from('\nendobj\n')]
    parts.push(...all)
    length += all.reduce((sum, { length: bytes }) => sum + bytes, 0)
  }
  const kids = Array.from({ length: pages }, (_, page) => `${3 + 3 * page} 0 R`)
  add('<< /Type /Catalog /Pages 2 0 R >>')
  add(`<< /Type /Pages /Count ${pages} /Kids [${kids.join(' ')}] >>`)
  const draw = Buffer.from('595 0 0 842 0 0 cm /I Do')
  for (let page = 0; page < pages; page++) {
    const own = 3 + 3 * page
    add(
      `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Contents ${own + 1} 0 R /Resources << /XObject << /I ${own + 2} 0 R >> >> >>`,
    )
    add(`<< /Length ${draw.length} >>`, draw)
    const look = '/Width 1654 /Height 2339 /ColorSpace /DeviceRGB /BitsPerComponent 8 /Filter /DCTDecode'
    add(`<< /Type /XObject /Subtype /Image ${look} /Length ${picture.length} >>`, picture)
  }
  const table = places.map((place) => `${String(place).padStart(10, '0')} 00000 n \n`).join('')
  const count = places.length + 1
  const end = `trailer\n<< /Size ${count} /Root 1 0 R >>\nstartxref\n${length}\n%%EOF\n`
  const document = join(folder, `scan-${pages}.pdf`)
  writeFileSync(document, Buffer.concat([...parts, Buffer.from(`xref\n0 ${count}\n0000000000 65535 f \n${table}${end}`)]))
  return document
}

const turnTo = (materialId: string, page: number) =>
  command('pdf.page.select.v1', { materialId, page, surface: 'preview', purpose: 'navigation' })

const add = (studio: Studio, location: string) =>
  putOnPreview(studio, 'pdfCommands', command('material.pdf.import.v1', { location }))

const turnTimes = (studio: Studio, materialId: string, pages: readonly number[]) =>
  medianTurn(
    studio,
    'pdfCommands',
    pages.map((page) => turnTo(materialId, page)),
  )

/** What a fresh studio holds after leafing through a scan: one that has run for a while also holds what it no longer needs. */
async function memoryWith(pages: number): Promise<number> {
  const studio = await startStudio()
  try {
    const materialId = await add(studio, scan(studio.folder, pages))
    for (let turn = 1; turn <= LEAFED; turn++) await turnTime(studio, 'pdfCommands', turnTo(materialId, 1 + ((turn * 7) % pages)))
    // What drawing them took is given back in the background.
    await sleep(8000)
    return processesUnder(studio.process.pid ?? 0).reduce((sum, id) => sum + holdingsOf(id).megabytes, 0)
  } finally {
    await studio.dispose()
  }
}

async function slideTimes() {
  const studio = await startStudio()
  try {
    const deck = await add(studio, exportDeck(studio.folder))
    const drawn = await turnTimes(studio, deck, [4, 7, 10, 13, 16, 19, 22])
    return { drawn, kept: await turnTimes(studio, deck, [5, 8, 11, 14, 17, 20, 23]) }
  } finally {
    await studio.dispose()
  }
}

/** How soon pages of documents are there, and whether long documents cost more than short ones. */
export const rows = async () => {
  const { drawn, kept } = await slideTimes()
  const few = await memoryWith(10)
  const many = await memoryWith(300)
  return [
    { name: 'a slide of a document until it stands on Preview', value: drawn, unit: 'ms', goal: '< 250' },
    { name: 'a slide that was drawn before', value: kept, unit: 'ms', goal: '< 80' },
    { name: 'a scan of 300 pages, more than one of ten', value: many - few, unit: 'MB', goal: '< 100' },
  ]
}
