import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'

const MEND = `
import json, sys
sys.path.insert(0, sys.argv[1])
from elements import parse, to_xml
import fonts
from unreadable import mend
fonts.installed_fonts = lambda: ['cmu serif']
for part in json.load(sys.stdin):
    slide = parse('<p:sld>' + part + '</p:sld>')
    mend(slide, with_links=False, is_printed=True)
    print(to_xml(slide).decode().split('p:sld>')[1][:-2], end='\\0')
`

const outlineOf = (...[first = '', ...corners]: string[]) =>
  `<a:custGeom><a:pathLst><a:path><a:moveTo>${first}</a:moveTo>${corners.map((corner) => `<a:lnTo>${corner}</a:lnTo>`).join('')}<a:close /></a:path></a:pathLst></a:custGeom>`
const at = (x: number, y: number) => `<a:pt x="${x}" y="${y}" />`
const outline = outlineOf(at(0, 0), at(4, 0), at(4, 2), at(0, 2), at(0, 0))
const rhombus = outlineOf(at(2, 0), at(4, 1), at(2, 2), at(0, 1), at(2, 0))
const turned = '<a:xfrm rot="5400000" />'
const inRhombus = `<p:sp><p:nvSpPr /><p:spPr>${turned}${rhombus}<a:blipFill /></p:spPr></p:sp>`
const beyond = '<a:stretch><a:fillRect t="-150000" b="-50000" /></a:stretch>'
const missing = '<a:srcRect l="0" t="50000" r="0" b="16667" /><a:stretch><a:fillRect /></a:stretch>'
const fillsTurned = (look: string) => [
  `<p:sp><p:nvSpPr><p:cNvSpPr /></p:nvSpPr><p:spPr>${turned}${outline}<a:blipFill${look}><a:blip />${beyond}</a:blipFill></p:spPr></p:sp>`,
  `<p:pic><p:nvPicPr><p:cNvPicPr /></p:nvPicPr><p:blipFill${look}><a:blip />${missing}</p:blipFill><p:spPr>${turned}<a:prstGeom prst="rect" /></p:spPr></p:pic>`,
]
const onTable = (top: number, height: number) => `<a:off x="10" y="${top}" /><a:ext cx="400" cy="${height}" />`
const window = '<a:stretch><a:fillRect l="-100000" t="-10000" b="-20000" /></a:stretch>'
const formula = `<a:tc gridSpan="2"><a:tcPr marR="0"><a:blipFill>${window}</a:blipFill></a:tcPr></a:tc>`
const halves = `<a:gridCol w="200" />${'<a:gridCol w="100" />'.repeat(2)}<a:tr h="50"><a:tc />${formula}</a:tr>`
const table = `<p:graphicFrame><p:nvGraphicFramePr><p:cNvGraphicFramePr /></p:nvGraphicFramePr><p:xfrm>${onTable(20, 50)}</p:xfrm>${halves}</p:graphicFrame>`
const formulas = '<mc:Fallback><p:cNvPr id="5" /></mc:Fallback>'
const white = '<p:spPr><a:solidFill /></p:spPr>'
const unnamedShape = '<p:nvSpPr><p:cNvPr id="0" name="" /><p:cNvSpPr /><p:nvPr /></p:nvSpPr>'
const onWhite = (below: string) => `<p:grpSp>${below}<p:pic><p:nvPicPr><p:cNvPr id="4" /></p:nvPicPr>${white}</p:pic></p:grpSp>`
const fading = onWhite('').replace('</p:spPr>', '<a:effectLst><a:softEdge /></a:effectLst></p:spPr>')
const alongArch = (line: string) =>
  `<p:txBody><a:bodyPr><a:prstTxWarp prst="textArchUp" /></a:bodyPr><a:p>${line}</a:p></p:txBody>`
const shades = (between: string) =>
  `<a:bgFillStyleLst><a:gradFill><a:gsLst><a:gs pos="0" />${between}<a:gs pos="100000" /></a:gsLst><a:lin /></a:gradFill></a:bgFillStyleLst>`
const bent = (width: number, share: number) =>
  `<p:spPr><a:xfrm><a:ext cx="${width}" cy="90000" /></a:xfrm><a:prstGeom prst="bentConnector3"><a:gd name="adj1" fmla="val ${share}" /></a:prstGeom></p:spPr>`
const bentLine = (height: string) =>
  `<p:spPr><a:xfrm><a:ext cx="90" cy="5" /></a:xfrm><a:custGeom><a:pathLst><a:path w="100"${height}><a:pt x="50" y="9" /></a:path></a:pathLst></a:custGeom></p:spPr>`
const inFrame = (top: number, height: number, beyond: string) =>
  `<mc:Fallback><p:spPr><a:xfrm><a:off x="0" y="${top}" /><a:ext cx="400" cy="${height}" /></a:xfrm><a:blipFill><a:stretch><a:fillRect${beyond} /></a:stretch></a:blipFill></p:spPr></mc:Fallback>`
const comes = (line: number) => `<p:spTgt spid="5"><p:txEl><p:pRg st="${line}" /></p:txEl></p:spTgt>`
const inDiagram = (look: string, text: string) => `<dsp:sp modelId="1"><dsp:spPr>${look}</dsp:spPr>${text}</dsp:sp>`
const ownFrame = (turn = '', textTurn = '') => {
  const shape = `<a:xfrm${turn}><a:off x="0" /></a:xfrm><a:prstGeom prst="roundRect" />`
  const frame = '<a:xfrm><a:off x="7" /></a:xfrm><a:prstGeom prst="rect" /><a:noFill /><a:ln><a:noFill /></a:ln><a:effectLst />'
  return [
    `<dsp:spTree>${inDiagram(shape, `<dsp:txBody /><dsp:txXfrm${textTurn}><a:off x="7" /></dsp:txXfrm>`)}</dsp:spTree>`,
    `<dsp:spTree>${inDiagram(shape, '')}${inDiagram(frame, '<dsp:txBody />')}</dsp:spTree>`,
  ]
}
const areasTo = (first: number, second: number, areas = [1, 2]) => {
  const axis = (end: number, id: number) =>
    `<c:valAx><c:axId val="${id}" /><c:scaling><c:max val="${end}" /></c:scaling></c:valAx>`
  const charts = areas.map(
    (area, index) => `<c:areaChart><c:grouping val="standard" /><c:ser>${area}</c:ser><c:axId val="${index}" /></c:areaChart>`,
  )
  return `${charts.join('')}${axis(first, 0)}${axis(second, 1)}`
}
const points = (last: number, scale = '') =>
  `<c:scatterChart><c:xVal><c:v>5</c:v><c:v>${last}</c:v></c:xVal><c:axId val="1" /></c:scatterChart><c:valAx><c:axId val="1" /><c:scaling>${scale}<c:max val="9" /></c:scaling></c:valAx>`
const ring = (number: number, look = '') => `<c:ser><c:tx>Sales</c:tx>${look}<c:val><c:v>${number}</c:v></c:val></c:ser>`
const inRings = (title: string, rings: string) =>
  `<c:chart>${title}<c:autoTitleDeleted val="0" /><c:doughnutChart>${rings}<c:holeSize val="67" /></c:doughnutChart></c:chart>`
const unnamed = (rings: string) => inRings('', rings).replace('<c:autoTitleDeleted val="0" />', '')

const item = '<a:p><a:r><a:t>Ada</a:t></a:r></a:p>'
const counted = '<a:pPr indent="-9"><a:buAutoNum type="arabicPeriod" /></a:pPr>'
const between = (style: string, line: string) =>
  `<p:sp><a:lstStyle>${style}</a:lstStyle><a:p>${counted}<a:r><a:t>1</a:t></a:r></a:p>${line}<a:p>${counted}</a:p></p:sp>`
const [inBullets, inBlanks] = [
  between('<a:lvl1pPr indent="-9"><a:buFont typeface="Arial" /><a:buChar char="•" /></a:lvl1pPr>', item),
  between('<a:lvl1pPr />', '<a:p><a:pPr indent="0" /><a:r><a:t> </a:t></a:r></a:p>'),
]
const whiteLines = '<a:rPr><a:pattFill><a:fgClr><a:schemeClr val="bg1" /></a:fgClr><a:bgClr /></a:pattFill></a:rPr>'
const tab = '<a:tabLst><a:tab pos="9" /></a:tabLst>'
const paragraph = '<a:p><a:pPr><a:spcBef><a:spcPts val="200" /></a:spcBef></a:pPr></a:p>'

const run = (size?: number) => `<a:r><a:rPr${size === undefined ? '' : ` sz="${size}"`} /></a:r>`
const lines = (height: number) => `<a:pPr><a:lnSpc><a:spcPts val="${height}" /></a:lnSpc></a:pPr>`
const ownStyle = '<a:lstStyle><a:lvl1pPr><a:defRPr sz="1000" /></a:lvl1pPr></a:lstStyle>'
const inTable = (look: string, runs: string, style = '') =>
  `<a:tbl><a:txBody>${style}<a:p>${look}${runs}</a:p></a:txBody></a:tbl>`
const smallLook = '<a:rPr sz="1200" />'
const withHeader = (width: number, look: string, ...texts: string[]) =>
  `<a:tbl><a:gridCol w="${width}" /><a:tr h="658127"><a:tc><a:txBody><a:p>${lines(1440)}${texts.map((text) => `<a:r>${smallLook}<a:t>${text}</a:t></a:r>`).join(`<a:br>${smallLook}</a:br>`)}</a:p></a:txBody>${look}</a:tc></a:tr></a:tbl>`

const inLetters = (...parts: (readonly [text: string, height?: number])[]) =>
  `<a:p>${parts.map(([text, height = 0]) => `<a:r><a:rPr baseline="${height}" i="0" /><a:t>${text}</a:t></a:r>`).join('')}</a:p>`

const known = '<a:rPr><a:latin typeface="JetBrains Mono" pitchFamily="49" /></a:rPr><a:rPr><a:latin typeface="+mj-lt" /></a:rPr>'

const leftEmpty = (kind: string, text: string) =>
  `<p:sp><p:nvSpPr><p:nvPr><p:ph type="${kind}" /></p:nvPr></p:nvSpPr>${text}</p:sp>`

const inSmallFrame = (measure: string, last: string) =>
  `<p:txBody><a:bodyPr><a:${measure} /></a:bodyPr><a:p><a:r /></a:p><a:p><a:pPr />${last}</a:p></p:txBody>`

const withRoom = (height: number, end: string) =>
  `<p:sp><p:spPr><a:xfrm><a:ext cx="1000000" cy="${height * 12_700}" /></a:xfrm></p:spPr><p:txBody><a:bodyPr${end} /><a:p><a:r><a:t>On air</a:t></a:r></a:p></p:txBody></p:sp>`

const belowEachOther =
  '<p:sp><p:spPr><a:xfrm><a:ext cx="330000" cy="3200000" /></a:xfrm></p:spPr><p:txBody><a:bodyPr /><a:p><a:r><a:t>SALES</a:t></a:r></a:p></p:txBody></p:sp>'

const atBothEnds =
  '<p:sp><p:txBody><a:bodyPr /><a:p><a:r><a:t>Ada</a:t></a:r></a:p><a:p><a:pPr algn="r" /><a:r><a:t>1843</a:t></a:r></a:p></p:txBody></p:sp>'

const inRound = (left: number, width: number, cut: string) =>
  `<p:pic><p:blipFill><a:srcRect${cut} /></p:blipFill><p:spPr><a:xfrm><a:off x="${left}" y="0" /><a:ext cx="${width}" cy="80" /></a:xfrm><a:prstGeom prst="ellipse" /></p:spPr></p:pic>`

const lying = (direction: string, turn: string, x: number, y: number, width: number, height: number) =>
  `<p:sp><p:nvSpPr><p:nvPr><p:ph type="title" /></p:nvPr></p:nvSpPr><p:spPr><a:xfrm${turn}><a:off x="${x}" y="${y}" /><a:ext cx="${width}" cy="${height}" /></a:xfrm></p:spPr><p:txBody><a:bodyPr${direction} /><a:p><a:r><a:t>Ada</a:t></a:r></a:p></p:txBody></p:sp>`

const shadow = '<a:effectLst><a:outerShdw /></a:effectLst>'
const inGroup = (own: string, ...looks: readonly (readonly [width: number, effects: string])[]) =>
  `<p:grpSp><p:grpSpPr><a:xfrm><a:chExt cx="100" cy="50" /></a:xfrm>${own}</p:grpSpPr>${looks.map(([width, effects]) => `<p:sp><p:spPr><a:xfrm><a:ext cx="${width}" cy="50" /></a:xfrm>${effects}</p:spPr></p:sp>`).join('')}</p:grpSp>`

const label = '<p:sp><p:spPr><a:noFill /></p:spPr><a:t>Ada</a:t></p:sp></p:grpSp>'
const lowLands = Array.from({ length: 100 }, () => [5, ''] as const)

const song = (left: number, file: string) =>
  `<p:pic><p:nvPicPr><p:cNvPr id="4" /><p:nvPr><p:ph />${file}</p:nvPr></p:nvPicPr><p:blipFill><a:blip r:embed="rId4" /></p:blipFill><p:spPr><a:xfrm><a:off x="${left}" /><a:ext cx="60" /></a:xfrm></p:spPr></p:pic>`
const filmWithoutPicture =
  '<p:pic><p:nvPicPr><p:cNvPr /><p:nvPr><a:videoFile /></p:nvPr></p:nvPicPr><p:blipFill><a:blip /></p:blipFill></p:pic>'
const spoken = '<p:audio><p:cMediaNode showWhenStopped="0"><p:spTgt spid="4" /></p:cMediaNode></p:audio>'

const inPattern = (dots: string) =>
  `<p:grpSp><p:grpSpPr><a:xfrm><a:chOff x="100" y="100" /><a:chExt cx="500" cy="500" /></a:xfrm></p:grpSpPr>${dots}</p:grpSp>`
const dot = (place: number, size: number, length: number, points: string) =>
  `<p:sp><p:spPr><a:xfrm><a:off x="${place}" y="${place}" /><a:ext cx="${size}" cy="${size}" /></a:xfrm><a:custGeom><a:pathLst><a:path w="${length}" h="${length}">${points}</a:path></a:pathLst></a:custGeom><a:solidFill><a:alpha val="50000" /></a:solidFill></p:spPr></p:sp>`

const lands = inPattern(dot(120, 40, 2, at(1, 1)).repeat(100))

const aries = '<a:r><a:rPr><a:latin typeface="Wingdings" /></a:rPr><a:t>^ </a:t></a:r>'

const gold = '<a:solidFill><a:srgbClr val="FFE0B8" /></a:solidFill>'
const bolder = `<a:rPr><a:ln>${gold}</a:ln>${gold}</a:rPr>`

const exponent = '<a:p><a:r><a:rPr /><a:t>10</a:t></a:r><a:r><a:rPr spc="-50" baseline="30000" /><a:t>5</a:t></a:r></a:p>'

/** What a deck says, and what the office gets. */
const FAULTS = {
  'a bullet of a font that the system lacks': [
    '<a:pPr><a:buFont typeface="Wingdings 2" charset="2" /><a:buChar char="\uF0CE" /></a:pPr>',
    '<a:pPr><a:buFont typeface="DejaVu Sans" /><a:buChar char="✚" /></a:pPr>',
  ],
  'a bullet that nobody knows': [
    '<a:pPr><a:buFont typeface="FontAwesome" /><a:buChar char="\uF2DB" /></a:pPr>',
    '<a:pPr><a:buFont typeface="Arial" /><a:buChar char="•" /></a:pPr>',
  ],
  'a bullet that would stand too high': [
    '<a:pPr><a:buFont typeface="Wingdings" /><a:buChar char="§" /></a:pPr>',
    '<a:pPr><a:buFont typeface="Arial" /><a:buChar char="▪" /></a:pPr>',
  ],
  'a bullet that is a letter': [
    '<a:pPr><a:buFont typeface="Courier New" /><a:buChar char="o" /></a:pPr>',
    '<a:pPr><a:buFont typeface="Arial" /><a:buChar char="○" /></a:pPr>',
  ],
  'a bullet that somebody has typed': [
    '<a:pPr><a:buFontTx /><a:buChar char="-" /></a:pPr>',
    '<a:pPr><a:buFont typeface="Arial" /><a:buChar char="-" /></a:pPr>',
  ],
  'a bullet in a diagram': [
    '<dsp:sp><a:pPr><a:spcAft /><a:buChar char="•" /></a:pPr></dsp:sp>',
    '<dsp:sp><a:pPr><a:spcAft /><a:buFont typeface="Arial" /><a:buChar char="•" /></a:pPr></dsp:sp>',
  ],
  'a bullet that is smaller than its text': [
    '<a:p><a:pPr><a:buSzPts val="1000" /></a:pPr><a:r><a:rPr sz="2000" /></a:r></a:p>',
    '<a:p><a:pPr><a:buSzPct val="50000" /></a:pPr><a:r><a:rPr sz="2000" /></a:r></a:p>',
  ],
  'a bullet by its number': [
    '<a:pPr><a:buFont typeface="Symbol" charset="2" /><a:buChar char="\uF02D" /></a:pPr>',
    '<a:pPr><a:buFont typeface="Arial" /><a:buChar char="−" /></a:pPr>',
  ],
  'signs by their numbers': [
    '<a:r><a:rPr><a:sym typeface="Symbol" /></a:rPr><a:t>\uF061 \uF0B3 a</a:t></a:r>',
    '<a:r><a:rPr><a:sym typeface="Symbol" /></a:rPr><a:t>α ≥ a</a:t></a:r>',
  ],
  'a sentence between two lists that count': [
    `<p:sp><a:p>${counted}<a:r><a:t>1</a:t></a:r></a:p>${item}<a:p>${counted}</a:p></p:sp>`,
    `<p:sp><a:p>${counted}<a:r><a:t>1</a:t></a:r></a:p><a:p><a:pPr marL="0" indent="0"><a:buFont typeface="Arial" /><a:buChar char="" /></a:pPr><a:r><a:t>Ada</a:t></a:r></a:p><a:p>${counted}</a:p></p:sp>`,
  ],
  'a point with the bullet of its list between two numbers': [inBullets, inBullets],
  'an empty line between two numbers': [inBlanks, inBlanks],
  'numbers that the office lacks': ['<a:buAutoNum type="ea1JpnChsDbPeriod" />', '<a:buAutoNum type="arabicPeriod" />'],
  'a number that its text would touch': [
    `<a:p><a:pPr marL="12700"><a:buAutoNum />${tab}</a:pPr><a:r><a:t>Ada</a:t></a:r></a:p>`,
    `<a:p><a:pPr marL="12700"><a:buAutoNum />${tab}</a:pPr><a:r><a:t>\tAda</a:t></a:r></a:p>`,
  ],
  'a number that would stand left of its frame': [
    '<a:p><a:pPr marL="0" indent="-400"><a:buAutoNum /></a:pPr><a:r><a:t>Ada</a:t></a:r></a:p>',
    '<a:p><a:pPr marL="400" indent="-400"><a:buAutoNum /></a:pPr><a:r><a:t>Ada</a:t></a:r></a:p>',
  ],
  'a layout with an empty footer': [
    leftEmpty('ftr', '<p:txBody><a:p><a:endParaRPr /></a:p></p:txBody>'),
    leftEmpty('ftr', '<p:txBody><a:p><a:r><a:rPr /><a:t> </a:t></a:r></a:p></p:txBody>'),
  ],
  'letters with a pattern': [
    '<a:rPr><a:pattFill prst="pct50"><a:fgClr><a:srgbClr val="FF0000" /></a:fgClr><a:bgClr /></a:pattFill></a:rPr>',
    '<a:rPr><a:solidFill><a:srgbClr val="FF0000" /></a:solidFill></a:rPr>',
  ],
  'letters with white lines': [whiteLines, whiteLines],
  'a corner that is a letter': [
    '<a:r><a:rPr><a:latin typeface="Wingdings 3" charset="2" /></a:rPr><a:t>z</a:t></a:r>',
    '<a:r><a:rPr><a:latin typeface="DejaVu Sans" /></a:rPr><a:t>◤</a:t></a:r>',
  ],
  'a sign of the zodiac': [aries, aries],
  'an integral': [
    '<a:r><a:rPr><a:latin typeface="Symbol" /></a:rPr><a:t>\uF0F2</a:t></a:r>',
    '<a:r><a:rPr><a:latin typeface="Arial" /></a:rPr><a:t>∫</a:t></a:r>',
  ],
  'letters below each other in a cell': [
    '<a:tc><a:r><a:rPr><a:ea typeface="Meiryo UI" /></a:rPr></a:r><a:tcPr vert="vert" /></a:tc>',
    '<a:tc><a:r><a:rPr><a:ea typeface="Noto Sans CJK JP" /></a:rPr></a:r><a:tcPr vert="vert" /></a:tc>',
  ],
  'a sign among code': [
    '<a:p><a:r><a:rPr><a:latin typeface="Menlo" /></a:rPr><a:t>♙</a:t></a:r></a:p>',
    `<a:p><a:r><a:rPr>${['latin', 'ea', 'cs'].map((kind) => `<a:${kind} typeface="DejaVu Sans Mono" />`).join('')}</a:rPr><a:t>♙</a:t></a:r></a:p>`,
  ],
  'letters with an outline that one can hardly see': [
    '<a:rPr><a:ln><a:solidFill><a:alpha val="10000" /></a:solidFill></a:ln><a:solidFill /></a:rPr>',
    '<a:rPr><a:solidFill /></a:rPr>',
  ],
  'pale letters with an outline': [
    '<a:rPr><a:ln><a:solidFill /></a:ln><a:solidFill><a:srgbClr val="FFFFCC" /></a:solidFill></a:rPr>',
    '<a:rPr><a:ln><a:solidFill /></a:ln><a:solidFill><a:srgbClr val="FFFFFF" /></a:solidFill></a:rPr>',
  ],
  'pale letters with an outline of the same colour': [bolder, bolder],
  'a narrow paragraph above a wide one': [
    '<p:sp><p:txBody><a:p><a:pPr marR="900" indent="-90" /></a:p><a:p><a:r /></a:p></p:txBody></p:sp>',
    '<p:sp><p:txBody><a:p><a:pPr marR="900" indent="-90" /></a:p><a:p><a:pPr marR="0" indent="0" /><a:r /></a:p></p:txBody></p:sp>',
  ],
  'wide spaces at the end of a Japanese line': [item.replace('Ada', '吉田\u3000\u3000'), item.replace('Ada', '吉田')],
  'a sign without a width': ['<a:t>ESP32-C\uFEFFAM</a:t>', '<a:t>ESP32-CAM</a:t>'],
  'a line that begins with the end of the one before': [item.replace('Ada', '\nAda'), item],
  'a blank of its own that is narrower than others': [
    '<a:p><a:r><a:rPr spc="200" /><a:t>Our</a:t></a:r><a:r><a:rPr spc="-340" /><a:t> </a:t></a:r></a:p>',
    '<a:p><a:r><a:rPr spc="65" /><a:t>Our </a:t></a:r></a:p>',
  ],
  'an exponent that stands closer than other letters': [exponent, exponent],
  'letters that are called by their weight': ['<a:latin typeface="Orbitron;900" />', '<a:latin typeface="Orbitron Black" />'],
  'letters that PowerPoint lacks': [
    '<a:rPr><a:latin typeface="JetBrains Mono" /></a:rPr>',
    '<a:rPr><a:latin typeface="Calibri" /></a:rPr>',
  ],
  'letters that PowerPoint has': [known, known],
  'letters that the operator has': [
    '<a:rPr><a:latin typeface="CMU Serif" /></a:rPr>',
    '<a:rPr><a:latin typeface="CMU Serif" /></a:rPr>',
  ],
  'Japanese letters that are narrower than others': ['<a:ea typeface="MS PGothic" />', '<a:ea typeface="MS PGothic:palt" />'],
  'Latin letters of a Taiwanese font of fixed width': [
    '<a:latin typeface="標楷體" pitchFamily="65" charset="-120" />',
    '<a:latin typeface="ＭＳ ゴシック" pitchFamily="65" charset="-120" />',
  ],
  'blanks that keep room before Chinese letters': [
    '<a:r><a:rPr><a:latin typeface="微软雅黑" /><a:ea typeface="微软雅黑" /></a:rPr><a:t>  </a:t></a:r>',
    '<a:r><a:rPr><a:latin typeface="微软雅黑" /><a:ea typeface="Wide as Microsoft YaHei" /></a:rPr><a:t>  </a:t></a:r>',
  ],
  'a line that somebody has ended in a text with straight edges': [
    '<a:p><a:pPr algn="just" /><a:r><a:t>On</a:t></a:r><a:br /></a:p><a:p><a:pPr algn="just" /></a:p>',
    '<a:p><a:pPr algn="l" /><a:r><a:t>On</a:t></a:r><a:br /></a:p><a:p><a:pPr algn="just" /></a:p>',
  ],
  'a word that just fits its shape': [
    '<p:sp><p:txBody><a:bodyPr /><a:p><a:pPr algn="ctr" /><a:r><a:t>Login</a:t></a:r></a:p></p:txBody></p:sp>',
    '<p:sp><p:txBody><a:bodyPr lIns="-91440" rIns="-91440" /><a:p><a:pPr algn="ctr" /><a:r><a:t>Login</a:t></a:r></a:p></p:txBody></p:sp>',
  ],
  'letters that a narrow shape sets below each other': [belowEachOther, belowEachOther],
  'words at both ends of a shape': [atBothEnds, atBothEnds],
  'a line that just fits its shape': [withRoom(20, ''), withRoom(20, ' rIns="71440"')],
  'a line in a shape that has room for two': [withRoom(50, ''), withRoom(50, '')],
  'a word in the middle of the room that its shape leaves': [
    '<p:sp><p:txBody><a:bodyPr lIns="500000" /><a:lstStyle><a:lvl1pPr algn="ctr" /></a:lstStyle><a:p><a:r><a:t>02</a:t></a:r></a:p></p:txBody></p:sp>',
    '<p:sp><p:txBody><a:bodyPr lIns="317120" rIns="-91440" /><a:lstStyle><a:lvl1pPr algn="ctr" /></a:lstStyle><a:p><a:r><a:t>02</a:t></a:r></a:p></p:txBody></p:sp>',
  ],
  'a text that is higher than its frame by an empty line': [
    `${inSmallFrame('normAutofit', '<a:r />')}${inSmallFrame('normAutofit', '')}`,
    `${inSmallFrame('normAutofit', '<a:r />')}${inSmallFrame('noAutofit', '')}`,
  ],
  'a line that may be longer than its frame': [
    '<p:sp><p:txBody><a:bodyPr wrap="none"><a:spAutoFit /></a:bodyPr></p:txBody></p:sp>',
    '<p:sp><p:txBody><a:bodyPr wrap="none"><a:noAutofit /></a:bodyPr></p:txBody></p:sp>',
  ],
  'a space above the first paragraph': [
    `<p:txBody><a:bodyPr spcFirstLastPara="1" tIns="1000" />${paragraph}</p:txBody>`,
    `<p:txBody><a:bodyPr spcFirstLastPara="1" tIns="26400" />${paragraph}</p:txBody>`,
  ],
  'an empty line within a list': [
    `<p:txBody>${item}<a:p><a:pPr lvl="1"><a:buChar char="-" /></a:pPr><a:endParaRPr sz="1500" /></a:p>${item}</p:txBody>`,
    `<p:txBody>${item}<a:p><a:pPr lvl="1"><a:buNone /></a:pPr><a:r><a:rPr sz="1500" /><a:t> </a:t></a:r></a:p>${item}</p:txBody>`,
  ],
  'an empty line with a text without letters': [
    `<p:txBody>${item}<a:p><a:r><a:rPr sz="1500" /><a:t /></a:r></a:p></p:txBody>`,
    `<p:txBody>${item}<a:p><a:pPr><a:buNone /></a:pPr><a:r><a:rPr sz="1500" /><a:t> </a:t></a:r></a:p></p:txBody>`,
  ],
  'paragraphs that are apart by a share of their lines': [
    '<a:spcBef><a:spcPct val="20%" /></a:spcBef><a:lnSpc><a:spcPct val="90000" /></a:lnSpc>',
    '<a:spcBef><a:spcPct val="24000" /></a:spcBef><a:lnSpc><a:spcPct val="90000" /></a:lnSpc>',
  ],
  'a table that begins at the right': [
    '<a:tbl><a:tblPr rtl="1" firstCol="1" /><a:tblGrid><a:gridCol w="1" /><a:gridCol w="2" /><a:gridCol w="3" /></a:tblGrid><a:tr><a:tc gridSpan="2" /><a:tc hMerge="1" /><a:tc /><a:extLst /></a:tr></a:tbl>',
    '<a:tbl><a:tblPr firstCol="0" lastCol="1" /><a:tblGrid><a:gridCol w="3" /><a:gridCol w="2" /><a:gridCol w="1" /></a:tblGrid><a:tr><a:tc /><a:tc gridSpan="2" /><a:tc hMerge="1" /><a:extLst /></a:tr></a:tbl>',
  ],
  'lines of a table': [inTable('', run(2000)), inTable(lines(2400), run(2000))],
  'lines of a table with large and small letters': [inTable('', run(2000) + run(1000)), inTable('', run(2000) + run(1000))],
  'lines of a table whose paragraphs have a size': [
    inTable('<a:pPr><a:defRPr sz="1000" /></a:pPr>', run()),
    inTable('<a:pPr><a:lnSpc><a:spcPts val="1200" /></a:lnSpc><a:defRPr sz="1000" /></a:pPr>', run()),
  ],
  'lines of a table whose texts have a style': [inTable('', run(), ownStyle), inTable(lines(1200), run(), ownStyle)],
  'the last cells of a table that has no other last row': [
    '<a:tblStyle><a:lastRow /><a:seCell /><a:swCell /><a:firstRow /></a:tblStyle>',
    '<a:tblStyle><a:lastRow /><a:firstRow /></a:tblStyle>',
  ],
  'an upright text that is longer than its row is high': [
    withHeader(440_555, '<a:tcPr vert="vert270" />', 'Risk assessment'),
    withHeader(440_555, '<a:tcPr vert="vert270" marL="0" marR="0" />', 'Risk', 'assessm', 'ent'),
  ],
  'an upright text with a word that just fits its row': [
    withHeader(440_555, '<a:tcPr vert="vert270" />', 'Risk initiative'),
    withHeader(440_555, '<a:tcPr vert="vert270" marL="0" marR="0" />', 'Risk', 'initiative'),
  ],
  'an upright text whose column has room for one line': [
    withHeader(180_000, '<a:tcPr vert="vert270" />', 'Risk assessment'),
    withHeader(180_000, '<a:tcPr vert="vert270" />', 'Risk assessment'),
  ],
  'a corner that takes the first two rows together': [
    '<a:tbl><a:tr h="90000"><a:tc rowSpan="2"><a:tcPr marR="0" anchor="ctr" /></a:tc></a:tr></a:tbl>',
    '<a:tbl><a:tr h="90000"><a:tc rowSpan="2"><a:tcPr marR="0" anchor="ctr" marT="720" marB="720" /></a:tc></a:tr></a:tbl>',
  ],
  'a word that fills its column': ['<a:tcPr /><a:tcPr marR="0" />', '<a:tcPr marR="85090" /><a:tcPr marR="0" />'],
  'small capitals': ['<a:rPr sz="2000" cap="small" />', '<a:rPr sz="1600" cap="small" />'],
  'a coloured shape without height': [
    '<p:sp><p:spPr><a:xfrm><a:ext cx="9" cy="0" /></a:xfrm><a:gradFill rotWithShape="1"><a:gsLst /></a:gradFill></p:spPr></p:sp>',
    '<p:sp><p:spPr><a:xfrm><a:ext cx="9" cy="0" /></a:xfrm><a:noFill /></p:spPr></p:sp>',
  ],
  'a pattern of dots that one can see through': [
    inPattern(dot(120, 4, 2, at(1, 1)).repeat(100)),
    inPattern(dot(100, 500, 500, at(22, 22).repeat(100))),
  ],
  'a map that one can see through': [lands, lands],
  'a gradient that begins where sides have passed each other': [
    '<a:fillToRect l="50000" r="100000" t="10000" b="10000" />',
    '<a:fillToRect l="50000" r="50000" t="10000" b="10000" />',
  ],
  'a picture under a gradient': [
    '<p:spPr><a:blipFill /><a:effectLst><a:fillOverlay><a:gradFill /></a:fillOverlay></a:effectLst></p:spPr>',
    '<p:spPr><a:gradFill /><a:effectLst /></p:spPr>',
  ],
  'a picture that fills a shape and was washed out': [
    '<p:spPr><a:blipFill><a:blip><a:lum bright="70000" contrast="-70000" /></a:blip></a:blipFill></p:spPr>',
    '<p:spPr><a:blipFill><a:blip><a:duotone><a:srgbClr val="CBCBCB" /><a:srgbClr val="FFFFFF" /></a:duotone></a:blip></a:blipFill></p:spPr>',
  ],
  'a picture behind a slide that was washed out': [
    '<p:bgPr><a:blipFill><a:blip><a:lum bright="70000" contrast="-70000" /></a:blip></a:blipFill></p:bgPr>',
    '<p:bgPr><a:blipFill><a:blip><a:alphaModFix amt="20000" /></a:blip></a:blipFill></p:bgPr>',
  ],
  'a picture that is cut': ['<a:srcRect l="215" r="37196" b="-3" />', '<a:srcRect l="215" r="37196" />'],
  'a picture that reaches beyond its shape, but not at each side': [
    '<a:fillRect l="-164266" t="1917" b="-93994" />',
    '<a:fillRect l="-164266" b="-93994" />',
  ],
  'a picture that is narrower than its round frame': [
    inRound(100, 400, ' l="-50000" r="-50000" t="20000"'),
    inRound(200, 200, ' t="20000"'),
  ],
  'a row of columns that is shorter than another one': [
    '<c:val><c:ptCount val="1" /></c:val><c:val><c:ptCount val="4" /></c:val>',
    '<c:val><c:ptCount val="4" /></c:val>'.repeat(2),
  ],
  'columns whose names are empty': [
    '<c:cat><c:numRef><c:ptCount val="3" /></c:numRef></c:cat>',
    '<c:cat><c:strLit><c:ptCount val="3" /><c:pt idx="0"><c:v> </c:v></c:pt></c:strLit></c:cat>',
  ],
  'areas of a chart': [
    '<c:areaChart><c:grouping val="standard" /><c:ser>1</c:ser><c:ser>2</c:ser></c:areaChart>',
    '<c:areaChart><c:grouping val="standard" /><c:ser>2</c:ser><c:ser>1</c:ser></c:areaChart>',
  ],
  'areas on two scales': [areasTo(80, 9), areasTo(80, 9)],
  'areas on nearly the same scale': [areasTo(80, 79), areasTo(80, 80, [2, 1])],
  'points far from each other': [points(7), points(7).replace('</c:scaling>', '<c:min val="0" /></c:scaling>')],
  'points close to each other': [points(5.5), points(5.5)],
  'points whose axis has a beginning': [points(7, '<c:min val="4" />'), points(7, '<c:min val="4" />')],
  'a text that somebody has written into a chart': [
    '<cdr:txBody><a:rPr sz="1100" /></cdr:txBody>',
    '<cdr:txBody><a:rPr sz="1100"><a:latin typeface="+mn-lt" /></a:rPr></cdr:txBody>',
  ],
  'a number that was moved away from its column': [
    '<c:dLbls><c:manualLayout /></c:dLbls>',
    '<c:dLbls><c:manualLayout /><c:showLeaderLines val="0" /></c:dLbls>',
  ],
  'a curved arrow': [
    '<p:cxnSp><p:spPr><a:prstGeom prst="curvedConnector3" /></p:spPr></p:cxnSp>',
    '<p:sp><p:spPr><a:prstGeom prst="curvedConnector3" /></p:spPr></p:sp>',
  ],
  'a table that somebody has hidden': [
    '<p:graphicFrame><p:nvGraphicFramePr><p:cNvPr id="3" hidden="1" /></p:nvGraphicFramePr><p:xfrm /></p:graphicFrame>',
    '<p:sp><p:nvSpPr><p:cNvPr id="3" hidden="1" /><p:cNvSpPr /><p:nvPr /></p:nvSpPr><p:spPr /></p:sp>',
  ],
  'a song in print': [song(100, '<a:audioFile /><p:extLst />'), song(100, '')],
  'a film without a picture in print': [filmWithoutPicture, filmWithoutPicture],
  'a film that somebody has hidden': [
    '<p:pic><p:nvPicPr><p:cNvPr hidden="1" /><p:nvPr><a:videoFile /></p:nvPr></p:nvPicPr></p:pic>',
    '<p:sp><p:nvSpPr><p:cNvPr hidden="1" /><p:cNvSpPr /><p:nvPr /></p:nvSpPr><p:spPr /></p:sp>',
  ],
  'what was spoken to a slide': [song(100, '<a:audioFile />') + spoken, song(-60, '') + spoken],
  'a picture that fills a turned shape': fillsTurned(''),
  'a picture out of Google Slides that fills a turned shape': fillsTurned(' rotWithShape="1"'),
  'a picture that fills a turned rhombus': [inRhombus, inRhombus],
  'a formula in a list': [
    '<mc:AlternateContent><mc:Choice><a14:m /></mc:Choice><mc:Fallback><a:p /></mc:Fallback></mc:AlternateContent>',
    '<mc:AlternateContent><mc:Fallback><a:p><a:pPr><a:buNone /></a:pPr></a:p></mc:Fallback></mc:AlternateContent>',
  ],
  'a formula without a picture': [
    '<a:p><a14:m><m:f><m:num><m:sSub><m:e><m:t>a</m:t></m:e><m:sub><m:t>1</m:t></m:sub></m:sSub></m:num><m:den><m:t>b+c</m:t></m:den></m:f></a14:m></a:p>',
    inLetters(['a'], ['1', -25_000], ['/'], ['\u2060('], ['b+c'], [')']),
  ],
  'a text with a formula, for programs that know these': [
    '<mc:AlternateContent><mc:Choice><a:p><a14:m><m:t>x</m:t></a14:m></a:p></mc:Choice><mc:Fallback /></mc:AlternateContent>',
    `<mc:AlternateContent><mc:Fallback>${inLetters(['x'])}</mc:Fallback></mc:AlternateContent>`,
  ],
  'a square in an exponent': [
    '<a:p><a14:m><m:e><m:t>e</m:t></m:e><m:sup><m:e><m:t>x</m:t></m:e><m:sup><m:t>2</m:t></m:sup></m:sup></a14:m></a:p>',
    inLetters(['e'], ['x', 30_000], ['^', 30_000], ['2', 30_000]),
  ],
  'a matrix': [
    `<a:p><a14:m><m:m>${'<m:mr><m:e><m:t>a</m:t></m:e><m:e><m:t>b</m:t></m:e></m:mr>'.repeat(2)}</m:m></a14:m></a:p>`,
    inLetters(['a'], [', '], ['b'], ['; '], ['a'], [', '], ['b']),
  ],
  'formulas in a text that is higher than its frame': [
    `<mc:AlternateContent><mc:Choice><a14:m /></mc:Choice>${inFrame(100, 200, ' t="-40000" b="-10000"')}</mc:AlternateContent>`,
    `<mc:AlternateContent>${inFrame(20, 300, '')}</mc:AlternateContent>`,
  ],
  'formulas that come line by line': [
    `<mc:AlternateContent><mc:Choice><a14:m /></mc:Choice>${formulas}</mc:AlternateContent>${comes(0)}${comes(1)}`,
    `<mc:AlternateContent>${formulas}</mc:AlternateContent><p:spTgt spid="5" />${comes(1)}`,
  ],
  'a formula in two cells of a table that were made one': [
    `<mc:Fallback>${table}</mc:Fallback>`,
    `<mc:Fallback><p:pic><p:nvPicPr><p:cNvPicPr /></p:nvPicPr><p:blipFill><a:stretch><a:fillRect /></a:stretch></p:blipFill><p:spPr><a:xfrm>${onTable(15, 65)}</a:xfrm><a:prstGeom prst="rect" /></p:spPr></p:pic></mc:Fallback>`,
  ],
  'a picture behind the title of a table': [table, table],
  'a picture that is clear where its frame is white': [onWhite(''), onWhite(`<p:sp>${unnamedShape}${white}</p:sp>`)],
  'a picture whose edges fade': [fading, fading],
  'a background of three colours': [shades('<a:gs pos="65000" />'), shades('')],
  'an arrow round a shape': [bent(36, 5_000_000), bent(3600, 50_000)],
  'a frame as high as its text': [
    '<p:sp><p:nvSpPr><p:nvPr><p:ph /></p:nvPr></p:nvSpPr><p:spPr><a:xfrm /></p:spPr><p:txBody><a:bodyPr><a:spAutoFit /></a:bodyPr><a:t>1</a:t></p:txBody></p:sp>',
    '<p:sp><p:nvSpPr><p:nvPr><p:ph /></p:nvPr></p:nvSpPr><p:spPr><a:xfrm /></p:spPr><p:txBody><a:bodyPr><a:noAutofit /></a:bodyPr><a:t>1</a:t></p:txBody></p:sp>',
  ],
  'a frame that is upside down': [
    '<p:sp><p:spPr><a:xfrm flipV="1" /></p:spPr><p:txBody><a:bodyPr><a:spAutoFit /></a:bodyPr><a:t>1</a:t></p:txBody></p:sp>',
    '<p:sp><p:spPr><a:xfrm flipV="1" /></p:spPr><p:txBody><a:bodyPr><a:noAutofit /></a:bodyPr><a:t>1</a:t></p:txBody></p:sp>',
  ],
  'a long address in two pieces': [
    '<a:p><a:r><a:t>https://</a:t></a:r><a:r><a:t>lyr.example/a / ไทย/ไทย 图/</a:t></a:r><a:r><a:t>表</a:t></a:r></a:p>',
    '<a:p><a:r><a:t>https:/\u2060/</a:t></a:r><a:r><a:t>\u2060lyr.example/\u2060a / ไทย/ไทย 图/</a:t></a:r><a:r><a:t>表</a:t></a:r></a:p>',
  ],
  'a title along an arch that somebody has broken into two lines': [
    alongArch('<a:t>1</a:t><a:br><a:rPr /></a:br><a:t>2</a:t>'),
    alongArch('<a:t>1</a:t><a:r><a:rPr /><a:t> </a:t></a:r><a:t>2</a:t>'),
  ],
  'a frame of empty lines': [
    '<p:sp><p:spPr><a:xfrm /></p:spPr><p:txBody><a:bodyPr><a:spAutoFit /></a:bodyPr><a:p /></p:txBody></p:sp>',
    '<p:sp><p:spPr><a:xfrm /></p:spPr><p:txBody><a:bodyPr><a:noAutofit /></a:bodyPr><a:p /></p:txBody></p:sp>',
  ],
  'a level line that was bent': [bentLine(''), bentLine(' h="5"')],
  'a shadow that was taken from a shape': [
    '<p:sp><p:spPr><a:effectLst /></p:spPr><p:style><a:effectRef idx="2" /></p:style></p:sp>',
    '<p:sp><p:spPr><a:effectLst /></p:spPr><p:style><a:effectRef idx="0" /></p:style></p:sp>',
  ],
  'a shadow that was taken from a diagram': [
    '<dsp:sp><dsp:spPr><a:effectLst /></dsp:spPr><dsp:style><a:effectRef idx="2" /></dsp:style></dsp:sp>',
    '<dsp:sp><dsp:spPr><a:effectLst /></dsp:spPr><dsp:style><a:effectRef idx="0" /></dsp:style></dsp:sp>',
  ],
  'the shadow of a group whose shapes lie on one': [inGroup(shadow, [90, ''], [30, '']), inGroup('', [90, shadow], [30, ''])],
  'the shadow of a group whose shapes lie side by side, with a text on one': [
    inGroup(shadow, [45, ''], [45, '']).replace('</p:grpSp>', label),
    inGroup('', [45, shadow], [45, shadow]).replace('</p:grpSp>', label),
  ],
  'the shadow of a map': [inGroup(shadow, ...lowLands), inGroup('', ...lowLands)],
  'the text of a box with round corners in a diagram': ownFrame(),
  'the text of a shape that was turned in a diagram': ownFrame(' rot="10800000"', ' rot="-10800000"'),
  'a colour that a diagram would give to all texts below it': [
    '<dgm:txFillClrLst><a:schemeClr /></dgm:txFillClrLst>',
    '<dgm:txFillClrLst />',
  ],
  'a name that fills its line in a diagram': [
    '<dsp:txBody><a:bodyPr rIns="49530" /></dsp:txBody>',
    '<dsp:txBody><a:bodyPr rIns="43180" /></dsp:txBody>',
  ],
  'a narrow ring that gives its name to the chart': [
    inRings('', ring(4, '<c:dLbls />')),
    inRings('<c:title><c:tx>Sales</c:tx></c:title>', ring(0) + ring(4, '<c:dLbls />')),
  ],
  'a narrow ring in a chart that says nothing of its title': [unnamed(ring(4)), unnamed(ring(0) + ring(4))],
  'two narrow rings': [inRings('<c:title />', ring(4) + ring(5)), inRings('<c:title />', ring(0).repeat(3) + ring(4) + ring(5))],
  'a bullet that is an emoji in other fonts': [
    '<a:pPr><a:buChar char="✔" /></a:pPr><a:pPr><a:buFont typeface="Arial" charset="0" /><a:buChar char="●" /></a:pPr>',
    '<a:pPr><a:buFont typeface="DejaVu Sans" /><a:buChar char="✔" /></a:pPr><a:pPr><a:buFont typeface="Arial" charset="0" /><a:buChar char="●" /></a:pPr>',
  ],
  'an Arabic "no" behind a dash, not that within a word': [
    '<a:p><a:t>- لا أهلا</a:t></a:p>',
    '<a:p><a:t>- لا\u034F أهلا</a:t></a:p>',
  ],
  'a dot behind a Hebrew word': [
    '<a:r><a:rPr lang="he-IL" /><a:t>סוף.</a:t></a:r>',
    '<a:r><a:rPr lang="he-IL" /><a:t>סוף.\u200F</a:t></a:r>',
  ],
  'an Arabic word in a design that sets letters apart': [
    '<a:r><a:rPr /><a:t>شكرا</a:t></a:r>',
    '<a:r><a:rPr spc="0" /><a:t>شكرا</a:t></a:r>',
  ],
  'lines from left to right, of letters that stand below each other': [
    '<p:sp><p:txBody><a:bodyPr vert="wordArtVert" /><a:p><a:t>On</a:t></a:p><a:p><a:t>air 1</a:t></a:p></p:txBody></p:sp>',
    '<p:sp><p:txBody><a:bodyPr vert="eaVert" /><a:p><a:t>ａｉｒ\u3000１</a:t></a:p><a:p><a:t>Ｏｎ</a:t></a:p></p:txBody></p:sp>',
  ],
  'a title that runs up in its frame': [
    lying(' vert="vert270"', '', 10, 30, 20, 60),
    lying(' vert="horz"', ' rot="16200000"', -10, 50, 60, 20),
  ],
  'a pie with names beside it': [
    '<c:pieChart><c:dLbls><c:showCatName val="1" /></c:dLbls><c:cat><c:v>Krankenversicherungen, alone or together</c:v></c:cat></c:pieChart>',
    '<c:pieChart><c:dLbls><c:showCatName val="1" /><c:txPr><a:bodyPr wrap="none" /><a:p><a:pPr><a:defRPr /></a:pPr></a:p></c:txPr></c:dLbls><c:cat><c:v>Krankenversicherungen,\nalone or together</c:v></c:cat></c:pieChart>',
  ],
  'a bar with a glow': [
    '<c:spPr><a:noFill /><a:effectLst><a:glow><a:alpha val="25000" /></a:glow></a:effectLst></c:spPr>',
    '<c:spPr><a:solidFill><a:alpha val="25000" /></a:solidFill><a:effectLst><a:glow><a:alpha val="25000" /></a:glow></a:effectLst></c:spPr>',
  ],
  'a line of a table that one cannot see': [
    '<a:tcPr marR="0"><a:lnL><a:solidFill><a:srgbClr><a:alpha val="0" /></a:srgbClr></a:solidFill></a:lnL></a:tcPr>',
    '<a:tcPr marR="0"><a:lnL><a:noFill /></a:lnL></a:tcPr>',
  ],
  'an axis whose numbers have the usual format': ['<c:numFmt formatCode="Standard" />', '<c:numFmt formatCode="General" />'],
  'a place for a film that was left empty': [
    leftEmpty('media', '<p:txBody />'),
    leftEmpty('pic', '<p:txBody><a:bodyPr /><a:p /></p:txBody>'),
  ],
  'a title that was left empty': [
    leftEmpty('title', ''),
    leftEmpty('title', '<p:txBody><a:bodyPr /><a:p><a:pPr><a:buNone /></a:pPr><a:r><a:t> </a:t></a:r></a:p></p:txBody>'),
  ],
  'a link': [
    '<a:rPr><a:solidFill /><a:latin /><a:hlinkClick /></a:rPr>',
    '<a:rPr u="sng"><a:solidFill><a:schemeClr val="hlink" /></a:solidFill><a:latin /></a:rPr>',
  ],
  'a link in the colour of its text': [
    '<a:rPr u="none"><a:solidFill /><a:hlinkClick><a:extLst /></a:hlinkClick></a:rPr>',
    '<a:rPr u="none"><a:solidFill /></a:rPr>',
  ],
}

test('the office gets the next best of what it cannot read', () => {
  const input = JSON.stringify(Object.values(FAULTS).map(([written]) => written))
  const parts = execFileSync('/usr/bin/python3', ['-B', '-c', MEND, import.meta.dirname], { input, encoding: 'utf8' }).split('\0')
  const mended = Object.fromEntries(Object.keys(FAULTS).map((fault, index) => [fault, parts[index]]))
  expect(mended).toEqual(Object.fromEntries(Object.entries(FAULTS).map(([fault, [, readable]]) => [fault, readable])))
})
