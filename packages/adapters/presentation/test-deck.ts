import { writeFile } from 'node:fs/promises'
import { buffer } from 'node:stream/consumers'
import { ZipFile } from 'yazl'

export interface TestSlide {
  readonly text?: string
  readonly isTitle?: boolean
  /** A table of one cell. */
  readonly cell?: string
  /** Six hexadecimal digits. */
  readonly colour?: string
  readonly isHidden?: boolean
  /** Behind the text: an entry of the package as seen from the slide, or an address elsewhere. */
  readonly picture?: string
  /** Covers everything: an entry of the package as seen from the slide. */
  readonly film?: string
  /** Elements after the picture of the slide, as `<p:transition><p:fade/></p:transition>`. */
  readonly extra?: string
}

export interface TestDeck {
  readonly slides: readonly TestSlide[]
  /** Width and height; 16:9 when absent. */
  readonly size?: readonly [number, number]
  /** How texts look where they don't say so themselves. */
  readonly style?: string
  /** Letters that it brings along, by the name that it has for them: fonts of any system, upright ones and then slanted ones. */
  readonly fonts?: Readonly<Record<string, readonly Buffer[]>>
  /** Further entries of the package by name. */
  readonly entries?: Readonly<Record<string, string | Buffer>>
}

const SPACES =
  'xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main" ' +
  'xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships" ' +
  'xmlns:p="http://schemas.openxmlformats.org/presentationml/2006/main"'
const OFFICE = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006'
const PART = 'application/vnd.openxmlformats-officedocument.presentationml'

const kindOf = (target: string): string => {
  if (/\.(?:jpg|png)$/.test(target)) return 'image'
  if (target.endsWith('.webm')) return 'video'
  if (target.endsWith('.fntdata')) return 'font'
  return target.includes('slides/') ? 'slide' : 'officeDocument'
}
const isElsewhere = (target: string): boolean => target.includes('://')

function relations(targets: readonly string[]): string {
  const each = targets.map((target, index) => {
    const mode = isElsewhere(target) ? ' TargetMode="External"' : ''
    return `<Relationship Id="rId${index + 1}" Type="${OFFICE}/${kindOf(target)}" Target="${target}"${mode}/>`
  })
  return `<Relationships xmlns="${PACKAGE}/relationships">${each.join('')}</Relationships>`
}

function slideXml(
  { text = '', isTitle = false, cell, colour = 'FFFFFF', isHidden = false, picture, film, extra = '' }: TestSlide,
  [width, height]: readonly number[],
) {
  const place = `<p:spPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="${width}" cy="${height}"/></a:xfrm>
    <a:prstGeom prst="rect"><a:avLst/></a:prstGeom></p:spPr>`
  const photo =
    picture === undefined
      ? ''
      : `<p:pic><p:nvPicPr><p:cNvPr id="3" name="Picture"/><p:cNvPicPr/><p:nvPr/></p:nvPicPr>
    <p:blipFill><a:blip r:${isElsewhere(picture) ? 'link' : 'embed'}="rId1"/><a:stretch><a:fillRect/></a:stretch></p:blipFill>${place}</p:pic>`
  const moving =
    film === undefined
      ? ''
      : `<p:pic><p:nvPicPr><p:cNvPr id="4" name="Film"/><p:cNvPicPr/><p:nvPr><a:videoFile r:link="rId1"/></p:nvPr></p:nvPicPr>
    <p:blipFill/>${place}</p:pic>`
  const table =
    cell === undefined
      ? ''
      : `<p:graphicFrame><p:nvGraphicFramePr><p:cNvPr id="5" name="Table"/><p:cNvGraphicFramePr/><p:nvPr/></p:nvGraphicFramePr>
    <p:xfrm><a:off x="0" y="0"/><a:ext cx="${width}" cy="${height}"/></p:xfrm><a:graphic>
    <a:graphicData uri="http://schemas.openxmlformats.org/drawingml/2006/table"><a:tbl><a:tblPr/>
    <a:tblGrid><a:gridCol w="${width}"/></a:tblGrid><a:tr h="${height}"><a:tc><a:txBody><a:bodyPr/>
    <a:p><a:r><a:t>${cell}</a:t></a:r></a:p></a:txBody><a:tcPr/></a:tc></a:tr></a:tbl></a:graphicData></a:graphic></p:graphicFrame>`
  return `<p:sld ${SPACES}${isHidden ? ' show="0"' : ''}><p:cSld>
    <p:bg><p:bgPr><a:solidFill><a:srgbClr val="${colour}"/></a:solidFill><a:effectLst/></p:bgPr></p:bg>
    <p:spTree><p:nvGrpSpPr><p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr/>${photo}
    <p:sp><p:nvSpPr><p:cNvPr id="2" name="Text"/><p:cNvSpPr/><p:nvPr>${isTitle ? '<p:ph type="title"/>' : ''}</p:nvPr></p:nvSpPr>${place}
    <p:txBody><a:bodyPr anchor="ctr">${isTitle ? '<a:normAutofit fontScale="90000"/>' : ''}</a:bodyPr><a:p><a:pPr algn="ctr"/><a:r><a:rPr sz="6000"/><a:t>${text}</a:t></a:r></a:p></p:txBody>
    </p:sp>${table}${moving}</p:spTree></p:cSld>${extra}</p:sld>`
}

/** Decks have them behind a head of their own, mostly also packed. */
function embedded(font: Buffer): Buffer {
  const head = Buffer.alloc(120)
  head.writeUInt32LE(head.length + font.length)
  head.writeUInt32LE(font.length, 4)
  head.writeUInt32LE(0x20001, 8)
  head.write('LP', 34)
  return Buffer.concat([head, font])
}

/** Writes a deck that offices open: one coloured slide after another, each with a line of text. */
export async function writeTestDeck(
  path: string,
  { slides, size = [12_192_000, 6_858_000], style = '', fonts = {}, entries = {} }: TestDeck,
) {
  const names = slides.map((_, index) => `slides/slide${index + 1}.xml`)
  const types = names.map((name) => `<Override PartName="/ppt/${name}" ContentType="${PART}.slide+xml"/>`)
  const ids = names.map((_, index) => `<p:sldId id="${256 + index}" r:id="rId${index + 1}"/>`)
  const files: Record<string, Buffer> = {}
  const brought = Object.entries(fonts).map(([name, faces]) => {
    const links = faces.map((font, index) => {
      files[`fonts/font${Object.keys(files).length + 1}.fntdata`] = embedded(font)
      return `<p:${['regular', 'italic'][index]} r:id="rId${names.length + Object.keys(files).length}"/>`
    })
    return `<p:embeddedFont><p:font typeface="${name}"/>${links.join('')}</p:embeddedFont>`
  })
  const parts: Record<string, string | Buffer> = {
    '[Content_Types].xml': `<Types xmlns="${PACKAGE}/content-types"><Default Extension="xml" ContentType="application/xml"/>
      <Default Extension="jpg" ContentType="image/jpeg"/><Default Extension="fntdata" ContentType="application/x-fontdata"/>
      <Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>
      <Override PartName="/ppt/presentation.xml" ContentType="${PART}.presentation.main+xml"/>${types.join('')}</Types>`,
    '_rels/.rels': relations(['ppt/presentation.xml']),
    'ppt/presentation.xml': `<p:presentation ${SPACES}><p:sldIdLst>${ids.join('')}</p:sldIdLst>
      <p:sldSz cx="${size[0]}" cy="${size[1]}"/><p:notesSz cx="6858000" cy="9144000"/>
      <p:embeddedFontLst>${brought.join('')}</p:embeddedFontLst>${style}</p:presentation>`,
    'ppt/_rels/presentation.xml.rels': relations([...names, ...Object.keys(files)]),
    ...Object.fromEntries(Object.entries(files).map(([name, font]) => [`ppt/${name}`, font])),
    ...Object.fromEntries(
      slides.flatMap((slide, index) => [
        [`ppt/slides/slide${index + 1}.xml`, slideXml(slide, size)],
        [`ppt/slides/_rels/slide${index + 1}.xml.rels`, relations([slide.picture ?? slide.film ?? []].flat())],
      ]),
    ),
    ...entries,
  }
  const zip = new ZipFile()
  for (const [name, content] of Object.entries(parts)) zip.addBuffer(Buffer.from(content), name)
  zip.end()
  await writeFile(path, await buffer(zip.outputStream))
}
