import { execFileSync } from 'node:child_process'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writeTestDeck, type TestDeck } from './test-deck.ts'

const READ = `
import json, sys
sys.path.insert(0, sys.argv[1])
from deck import Deck
from elements import find, parse
from films import has_films, seconds
from lost_tabs import tabs_of
deck = Deck(sys.argv[2])
changed = deck.changed.values()
`

async function read(deck: TestDeck, answer: string): Promise<unknown> {
  const folder = await mkdtemp(join(tmpdir(), 'deck-'))
  try {
    const path = join(folder, 'deck.pptx')
    await writeTestDeck(path, deck)
    const order = ['-B', '-c', `${READ}print(json.dumps(${answer}))`, import.meta.dirname, path]
    return JSON.parse(execFileSync('/usr/bin/python3', order, { encoding: 'utf8' }))
  } finally {
    await rm(folder, { recursive: true })
  }
}

test('what cannot be read of a slide costs the others nothing, and a map among smaller texts stays as it is', async () => {
  const passes = (time: string) => ({ extra: `<p:transition advTm="${time}"/>` })
  const style = '<p:defaultTextStyle><a:lvl1pPr><a:defRPr sz="3600"/></a:lvl1pPr></p:defaultTextStyle>'
  const outline = `<a:pathLst>${'<a:close/>'.repeat(200)}</a:pathLst>`
  const map = `Map</a:t></a:r></a:p></p:txBody></p:sp><p:sp><p:spPr><a:custGeom>${outline}</a:custGeom></p:spPr>
    <p:txBody><a:bodyPr/><a:p><a:r><a:t>`
  const slides = [passes('2000'), passes('soon'), passes('1000'), { ...passes('3000'), text: map, isTitle: true }]
  const deck = { slides, style, entries: { 'ppt/slides/slide3.xml': '<p:sld><broken' } }
  expect(await read(deck, '[[slide[seconds] for slide in deck.slides], deck.may(has_films)]')).toEqual([[2, null, null, 3], true])
  expect(await read(deck, `[[part.count(b'sz="3200"'), b'${outline}' in part] for part in changed]`)).toEqual([[1, true]])
})

const link = (part: string) => `<Relationships><Relationship Id="rId1" Target="/ppt/${part}.xml"/></Relationships>`

test('lines of a table are as high as the letters that its master has for it, not another one or the deck', async () => {
  const style = '<p:defaultTextStyle><a:lvl1pPr><a:defRPr sz="2400"/></a:lvl1pPr></p:defaultTextStyle>'
  const designs = [1000, 3000].map((size, index) => ({
    [`ppt/slides/_rels/slide${index + 1}.xml.rels`]: link(`slideLayouts/slideLayout${index + 1}`),
    [`ppt/slideLayouts/_rels/slideLayout${index + 1}.xml.rels`]: link(`slideMasters/slideMaster${index + 1}`),
    [`ppt/slideMasters/slideMaster${index + 1}.xml`]: `<p:sldMaster><p:txStyles><p:otherStyle><a:lvl1pPr><a:defRPr sz="${size}"/></a:lvl1pPr></p:otherStyle></p:txStyles></p:sldMaster>`,
  }))
  const deck = { slides: [{ cell: 'Row' }, { cell: 'Row' }], style, entries: Object.assign({}, ...designs) }
  const heights = `[next(parse(part).iter('a:spcPts')).get('val') for part in changed]`
  expect(await read(deck, heights)).toEqual(['1200', '3600'])
})

test('a film of which only a part is to be seen is whole in a live show, which would never leave it otherwise, and a turned one in its place', async () => {
  const film =
    '<p:nvPicPr><p:nvPr><a:videoFile/></p:nvPr></p:nvPicPr><p:blipFill><a:srcRect l="9000"/></p:blipFill><p:spPr><a:xfrm rot="5400000"/></p:spPr>'
  const deck = { slides: [{}], entries: { 'ppt/slides/slide1.xml': `<p:sld><p:pic>${film}</p:pic></p:sld>` } }
  expect(await read(deck, `[b'<a:srcRect />' in part and b'<a:xfrm />' in part for part in changed]`)).toEqual([true])
})

test('clicks of a live show bring what the speaker knows', async () => {
  const target = (id: string) => `<p:tgtEl><p:spTgt spid="${id}"/></p:tgtEl>`
  const click = (rest: string, id = '5') =>
    `<p:par><p:cTn><p:childTnLst><p:par><p:cTn presetClass="entr">${target(id)}${rest}</p:cTn></p:par></p:childTnLst></p:cTn></p:par>`
  const goes = '<p:subTnLst><p:set><p:cBhvr><p:cTn dur="1" masterRel="nextClick"/></p:cBhvr></p:set></p:subTnLst>'
  const repeats = '<p:endCondLst><p:cond evt="onNext"/></p:endCondLst>'
  const clicks = click(repeats + goes) + click('', 'gone') + click('') + click(goes)
  const names = (id: number) => `<p:cNvPr id="${id}"/>`
  const table = `<p:graphicFrame><p:nvGraphicFramePr>${names(5)}</p:nvGraphicFramePr><p:oleObj><p:pic>${names(0)}</p:pic></p:oleObj></p:graphicFrame>`
  const slide = `<p:sld>${table}<p:cTn nodeType="mainSeq"><p:childTnLst>${clicks}</p:childTnLst></p:cTn></p:sld>`
  const deck = { slides: [{}], entries: { 'ppt/slides/slide1.xml': slide } }
  const part = 'parse(next(iter(changed)))'
  const events = `[[event.tag for event in click.iter() if event.tag in ('p:set', 'p:cond')] for click in find(${part}, 'p:cTn', 'p:childTnLst')]`
  expect(await read(deck, events)).toEqual([[], ['p:set'], []])
  expect(await read(deck, `[name.get('id') for name in ${part}.iter('p:cNvPr')]`)).toEqual(['5', '5'])
})

test('slides of a live show come as their speaker knows them', async () => {
  const newer = (way: string) => `<mc:AlternateContent><mc:Choice><p:transition><p14:${way}/></p:transition></mc:Choice>
    <mc:Fallback><p:transition><p:push/></p:transition></mc:Fallback></mc:AlternateContent>`
  const slide = `<p:sld>${newer('pan')}${newer('flash')}<p:pull dir="r"/><p:cover dir="u"/></p:sld>`
  const kinds = `('p:push', 'p:pull', 'p:cover', 'p14:pan', 'p14:flash')`
  const ways = `[[way.tag, way.get('dir')] for way in parse(next(iter(changed))).iter() if way.tag in ${kinds}]`
  const expected = [
    ['p:push', 'r'],
    ['p:push', 'r'],
    ['p14:flash', null],
    ['p:push', 'r'],
    ['p:pull', 'l'],
    ['p:cover', 'u'],
  ]
  expect(await read({ slides: [{}], entries: { 'ppt/slides/slide1.xml': slide } }, ways)).toEqual(expected)
})

test('neither a show of some slides that is gone nor a link to a slide that is gone ends the office', async () => {
  const entries = {
    'ppt/presProps.xml': '<p:presentationPr><p:showPr><p:custShow id="3"/></p:showPr></p:presentationPr>',
    'ppt/slides/slide1.xml': '<p:sld><p:cNvPr><a:hlinkClick action="ppaction://hlinksldjump"/></p:cNvPr></p:sld>',
  }
  const kept = `[b'custShow' in part or b'hlinkClick' in part for part in changed]`
  expect(await read({ slides: [{}], entries }, kept)).toEqual([false, false])
})

test('a table whose style nobody has is plain: newer offices would end at it', async () => {
  const [ofDeck, ofPowerPoint, unknown] = ['{0A40773F-1392}', '{5C22544A-7EE6}', '{12345678-AAAA}']
  const tables = [ofDeck, ofPowerPoint, unknown].map((style) => `<a:tableStyleId>${style}</a:tableStyleId>`)
  const entries = {
    'ppt/slides/slide1.xml': `<p:sld>${tables.join('')}<a:tableStyleId/></p:sld>`,
    'ppt/tableStyles.xml': `<a:tblStyleLst><a:tblStyle styleId="${ofDeck}"/></a:tblStyleLst>`,
  }
  const styles = `[style.get('styleId') for part in changed for style in parse(part)]`
  expect(await read({ slides: [{}], entries }, styles)).toEqual([ofDeck, unknown])
})

test('slides have the numbers that PowerPoint shows where it does not count them from 1', async () => {
  const number = (shown: string) => `<a:fld type="slidenum"><a:t>${shown}</a:t></a:fld>`
  const entries = {
    'ppt/presentation.xml': '<p:presentation firstSlideNum="0"/>',
    'ppt/slides/slide1.xml': `<p:sld>${number('0')}${number('‹#›')}</p:sld>`,
  }
  const numbers = `[[[text.tag, text[0].text] for text in parse(part)] for part in changed]`
  expect(await read({ slides: [{}], entries }, numbers)).toEqual([
    [
      ['a:r', '0'],
      ['a:fld', '‹#›'],
    ],
  ])
})

test('words can be read below a marker, and what was painted over in white has no grey edges', async () => {
  const strokes = (link: string) =>
    `<mc:AlternateContent><mc:Choice><p:contentPart r:id="${link}"/></mc:Choice><mc:Fallback><a:blip/></mc:Fallback></mc:AlternateContent>`
  const entries = {
    'ppt/slides/_rels/slide1.xml.rels':
      '<Relationships><Relationship Id="rId1" Target="../ink/ink1.xml"/><Relationship Id="rId2" Target="/ppt/ink/ink2.xml"/></Relationships>',
    'ppt/ink/ink1.xml': '<inkml:ink><inkml:brushProperty name="color" value="#FFFFFF"/></inkml:ink>',
    'ppt/ink/ink2.xml': '<inkml:ink><inkml:brushProperty name="rasterOp" value="maskPen"/></inkml:ink>',
  }
  const deck = { slides: [{ extra: strokes('rId1') + strokes('rId2') }], entries }
  const white = '<a:duotone><a:srgbClr val="FFFFFF" /><a:srgbClr val="FFFFFF" /></a:duotone>'
  const pictures =
    `<mc:AlternateContent><mc:Fallback><a:blip>${white}</a:blip></mc:Fallback></mc:AlternateContent>` +
    '<mc:AlternateContent><mc:Fallback><a:blip><a:alphaModFix amt="50000" /></a:blip></mc:Fallback></mc:AlternateContent>'
  expect(await read(deck, `[b'${pictures}' in part for part in changed]`)).toEqual([true])
})

test.each([
  ['is lost', '<a:blip r:embed="rId1"/>'],
  ['stands elsewhere', '<a:off x="0" y="100000"/>'],
])('a formula whose picture %s comes in letters', async (_, picture) => {
  const run = '<a:r><a:rPr baseline="0" i="0" /><a:t>x</a:t></a:r>'
  const text = '<mc:Choice><a:off x="0" y="0"/><a:p><a14:m><m:r><m:t>x</m:t></m:r></a14:m></a:p></mc:Choice>'
  const slide = `<p:sld><mc:AlternateContent>${text}<mc:Fallback>${picture}</mc:Fallback></mc:AlternateContent></p:sld>`
  const entries = {
    'ppt/slides/slide1.xml': slide,
    'ppt/slides/_rels/slide1.xml.rels':
      '<Relationships><Relationship Id="rId1" Target="NULL" TargetMode="External"/></Relationships>',
  }
  expect(await read({ slides: [{}], entries }, `[b'${run}' in part for part in changed]`)).toEqual([true])
})

test('texts of a diagram have the colour of their style', async () => {
  const entries = {
    'ppt/diagrams/drawing1.xml': '<dsp:sp modelId="7"><dsp:style><a:fontRef/></dsp:style></dsp:sp>',
    'ppt/diagrams/data1.xml': '<dgm:pt modelId="7"><dgm:prSet presStyleLbl="revTx"/></dgm:pt>',
    'ppt/diagrams/colors1.xml':
      '<dgm:styleLbl name="revTx"><dgm:txFillClrLst><a:schemeClr val="bg1"/></dgm:txFillClrLst></dgm:styleLbl>',
  }
  const colours = `[colour.get('val') for colour in parse(deck.changed['ppt/diagrams/drawing1.xml']).iter('a:schemeClr')]`
  expect(await read({ slides: [{}], entries }, colours)).toEqual(['bg1'])
})

test.each([
  ['zh-CN', '<a:ea typeface="SimSun"'],
  ['th-TH', '<a:cs typeface="Cordia New"'],
  ['he-IL', '<a:cs typeface="David"'],
])('texts in %s have the letters that their theme names for that language', async (language, letters) => {
  const usual = '<a:ea typeface=""/><a:cs typeface=""/>'
  const own = { Jpan: 'Meiryo', Hans: 'SimSun', Thai: 'Cordia New', Hebr: 'David' }
  const fonts = Object.entries(own).map(([script, name]) => `<a:font script="${script}" typeface="${name}"/>`)
  const text = `</a:t></a:r><a:r><a:rPr lang="${language}"/><a:t>图`
  const entries = { 'ppt/theme/theme1.xml': `<a:theme><a:minorFont>${usual}${fonts.join('')}</a:minorFont></a:theme>` }
  expect(await read({ slides: [{ text }], entries }, `[b'${letters}' in part for part in changed]`)).toEqual([true])
})

test('a Greek text has the letters that its theme names for that language', async () => {
  const style =
    '<p:defaultTextStyle><a:lvl1pPr><a:defRPr><a:latin typeface="+mn-lt"/></a:defRPr></a:lvl1pPr></p:defaultTextStyle>'
  const entries = {
    'ppt/slides/_rels/slide1.xml.rels': link('slideLayouts/slideLayout1'),
    'ppt/slideLayouts/_rels/slideLayout1.xml.rels': link('slideMasters/slideMaster1'),
    'ppt/slideMasters/_rels/slideMaster1.xml.rels': link('theme/theme1'),
    'ppt/theme/theme1.xml': '<a:theme><a:minorFont><a:font script="Grek" typeface="Arial"/></a:minorFont></a:theme>',
  }
  const text = 'Ada</a:t></a:r><a:r><a:rPr lang="el-GR"/><a:t>Ομάδα 5'
  const letters = '<a:rPr lang="el-GR"><a:latin typeface="Arial" /></a:rPr>'
  expect(await read({ slides: [{ text }], style, entries }, `[part.count(b'${letters}') for part in changed]`)).toEqual([1])
})

test('the space above the first line stays where PowerPoint shows it, and away in what Google itself has written', async () => {
  const spaced = '<a:p><a:pPr><a:spcBef><a:spcPts val="1200"/></a:spcBef></a:pPr></a:p>'
  const slide = (names: string) => `<p:sld${names}><p:txBody><a:bodyPr spcFirstLastPara="1"/>${spaced}</p:txBody></p:sld>`
  const entries = { 'ppt/slides/slide1.xml': slide(''), 'ppt/slides/slide2.xml': slide(' xmlns:ahyp="links"') }
  expect(await read({ slides: [{}, {}], entries }, '[*deck.changed]')).toEqual(['ppt/slides/slide1.xml'])
})

test('a text whose lines are far apart begins higher, by as much as its design leaves, unless it stands in the middle', async () => {
  const shape = (place: string, text: string) =>
    `<p:sp><p:nvSpPr><p:nvPr>${place}</p:nvPr></p:nvSpPr><p:txBody>${text}</p:txBody></p:sp>`
  const [first, second] = ['<p:ph type="body" idx="1"/>', '<p:ph type="body" idx="2"/>']
  const apart = '<a:lnSpc><a:spcPct val="150000"/></a:lnSpc>'
  const own = `<a:bodyPr><a:spAutoFit/></a:bodyPr><a:p><a:pPr>${apart}</a:pPr><a:r><a:rPr sz="1000"/></a:r></a:p>`
  const ofGoogle = own.replace('<a:bodyPr><a:spAutoFit/>', '<a:bodyPr spcFirstLastPara="1">').replace('150', '110')
  const designed = '<a:bodyPr/><a:p/>'
  const entries = {
    'ppt/slides/slide1.xml': `<p:sld>${[own, ofGoogle].map((text) => shape('', text)).join('')}${shape(first, designed)}${shape(second, designed)}</p:sld>`,
    'ppt/slides/_rels/slide1.xml.rels': link('slideLayouts/slideLayout1'),
    'ppt/slideLayouts/slideLayout1.xml': `<p:sldLayout>${shape(first, '<a:bodyPr tIns="20000"/>')}${shape(second, '<a:bodyPr anchor="ctr"/>')}</p:sldLayout>`,
    'ppt/slideLayouts/_rels/slideLayout1.xml.rels': link('slideMasters/slideMaster1'),
    'ppt/slideMasters/slideMaster1.xml': `<p:sldMaster><p:txStyles><p:bodyStyle><a:lvl1pPr>${apart}<a:defRPr sz="2000"/></a:lvl1pPr></p:bodyStyle></p:txStyles></p:sldMaster>`,
  }
  const edges = `[[frame.attrib for frame in parse(part).iter('a:bodyPr')] for part in changed]`
  expect(await read({ slides: [{}], entries }, edges)).toEqual([
    [{ tIns: '20320', bIns: '71120' }, { spcFirstLastPara: '1', tIns: '30480' }, { tIns: '-30800' }, {}],
  ])
})

test('a title along an arch leaves the place of its design, but keeps how that looks', async () => {
  const title = (look: string, lines: string) =>
    `<p:sp><p:nvSpPr><p:nvPr><p:ph type="title"/></p:nvPr></p:nvSpPr><p:spPr>${look}</p:spPr><p:txBody>${lines}</p:txBody></p:sp>`
  const arch = '<a:bodyPr><a:prstTxWarp prst="textArchUp"/></a:bodyPr><a:p><a:r><a:t>Ada</a:t></a:r></a:p>'
  const letters = (size: number, colour: string) =>
    `<a:defRPr sz="${size}"><a:solidFill><a:srgbClr val="${colour}"/></a:solidFill></a:defRPr>`
  const entries = {
    'ppt/slides/slide1.xml': `<p:sld>${title('<a:xfrm/>', arch)}</p:sld>`,
    'ppt/slides/_rels/slide1.xml.rels': link('slideLayouts/slideLayout1'),
    'ppt/slideLayouts/slideLayout1.xml': `<p:sldLayout>${title('', `<a:lstStyle><a:lvl1pPr>${letters(6000, 'FFFFFF')}</a:lvl1pPr></a:lstStyle>`)}</p:sldLayout>`,
    'ppt/slideLayouts/_rels/slideLayout1.xml.rels': link('slideMasters/slideMaster1'),
    'ppt/slideMasters/slideMaster1.xml': `<p:sldMaster><p:txStyles><p:titleStyle><a:lvl1pPr algn="ctr">${letters(4400, '000000')}</a:lvl1pPr></p:titleStyle></p:txStyles></p:sldMaster>`,
  }
  const looks = `[[[look.get(name) for look in shape.iter() for name in ('type', 'algn', 'sz', 'val') if look.get(name)] for shape in parse(deck.changed['ppt/slides/slide1.xml'])]]`
  expect(await read({ slides: [{}], entries }, looks)).toEqual([[['6000', 'FFFFFF', 'ctr']]])
})

const WIDE_SLIDE = 12_192_000

test('tabs are counted from the edge of the frame, and those that indent the lines of a sentence do so wherever it breaks', async () => {
  const style = `<p:defaultTextStyle><a:lvl1pPr marL="300000" defTabSz="400000"/>
    <a:lvl2pPr marL="300000" defTabSz="400000"><a:tabLst><a:tab pos="900000" algn="r"/></a:tabLst></a:lvl2pPr>
    <a:lvl3pPr marL="300000" indent="-300000" defTabSz="400000"/></p:defaultTextStyle>`
  const long = `somebody has made ${'longer '.repeat(5)}`
  const named = '</a:t></a:r></a:p><a:p><a:pPr lvl="1"/><a:r><a:t>Name:\tAda'
  const hanging = '</a:t></a:r></a:p><a:p><a:pPr lvl="2"/><a:r><a:t>1.\tAda'
  const texts = ['Name:\tAda', named, hanging, `\tA sentence that ${long}\tthan a line.`, `\tA cost that ${long}\t45 %`]
  const looks = `[[*parse(part).iter('a:pPr')][-1] for part in changed]`
  const answer = `[[look.get('marL'), *[tab.get('pos') for tab in look.iter('a:tab')][:2]] for look in ${looks}]`
  const usual = [null, '100000', '500000']
  expect(await read({ slides: texts.map((text) => ({ text })), style }, answer)).toEqual([
    usual,
    [null, '600000', '900000'],
    [null, '0', '100000'],
    ['400000'],
    usual,
  ])
  const farthest = `max(int(tab.get('pos')) for part in changed for tab in parse(part).iter('a:tab'))`
  expect(await read({ slides: [{ text: 'Name:\tAda' }], style }, farthest)).toBeGreaterThan(WIDE_SLIDE)
})

test('a line that stands in two frames has all tabs that the wider one has room for', async () => {
  const frame = (width: number, edge = '0') => `</a:t></a:r></a:p></p:txBody></p:sp><p:sp>
    <p:spPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="${width}" cy="0"/></a:xfrm></p:spPr>
    <p:txBody><a:bodyPr rIns="${edge}"/><a:p><a:pPr indent="0"/><a:r><a:t>Name:\tAda`
  const places = `[len(tabs) for slide in deck.slides for tabs in slide[tabs_of].values()]`
  const [alone] = (await read({ slides: [{ text: frame(9_500_000) }] }, places)) as number[]
  expect(alone).toBeGreaterThan(9)
  expect(await read({ slides: [{ text: frame(9_500_000) + frame(1_000_000) }] }, places)).toEqual([alone])
  // Its lines may reach as far.
  expect(await read({ slides: [{ text: frame(1_000_000, '-8500000') }] }, places)).toEqual([alone])
  expect(await read({ slides: [{ text: frame(1_000_000, '-0.1in') }] }, places)).toHaveLength(1)
})

test('newer offices keep the space above an empty last line', async () => {
  const text = 'Title</a:t></a:r></a:p><a:p><a:pPr><a:buChar char="-"/></a:pPr><a:r><a:t>'
  const last = '<a:p><a:pPr><a:buNone /></a:pPr><a:r><a:rPr /><a:t> </a:t></a:r></a:p></p:txBody>'
  expect(await read({ slides: [{ text }] }, `[b'${last}' in part for part in Deck(sys.argv[2], 25).changed.values()]`)).toEqual([
    true,
  ])
})

test('newer offices make rows lower whose lines are far apart', async () => {
  const look = '<a:pPr><a:lnSpc><a:spcPct val="150000"/></a:lnSpc></a:pPr>'
  const cell = `<a:tc><a:txBody><a:p>${look}<a:r><a:rPr sz="2000"/></a:r></a:p></a:txBody><a:tcPr marT="0"/></a:tc>`
  const entries = { 'ppt/slides/slide1.xml': `<p:sld><a:tbl>${cell}</a:tbl></p:sld>` }
  const edges = `[next(parse(part).iter('a:tcPr')).attrib for part in Deck(sys.argv[2], 25).changed.values()]`
  expect(await read({ slides: [{}], entries }, edges)).toMatchObject([{ marT: '-27000', marB: '18720' }])
})

const inSpace = (view: string, turn: string) => `<a:camera prst="${view}"><a:rot lat="${turn}" lon="0" rev="600000" /></a:camera>`

test.each([
  [
    'a table without a style has no lines',
    '<a:tblPr />',
    '<a:tblPr><a:tableStyle styleId="{2D5ABB26-0587-4C30-8999-92F81FD0307C}" styleName="" /></a:tblPr>',
  ],
  [
    'a picture keeps its shadow, and is as clear as it should be',
    '<p:pic><p:blipFill><a:blip /></p:blipFill><p:spPr><a:effectLst><a:outerShdw /></a:effectLst></p:spPr></p:pic><p:pic><p:blipFill><a:blip><a:alphaModFix /></a:blip></p:blipFill></p:pic>',
    '<p:pic><p:blipFill><a:blip><a:lum bright="1000" /></a:blip></p:blipFill><p:spPr><a:effectLst><a:outerShdw /></a:effectLst></p:spPr></p:pic><p:pic><p:blipFill><a:blip><a:lum bright="1000" /><a:alphaModFix /></a:blip></p:blipFill></p:pic>',
  ],
  ['a shape stays below its text', inSpace('perspectiveAbove', '900000'), inSpace('orthographicFront', '0')],
  [
    'blocks without a text are tilted',
    `<p:sp>${inSpace('isometricTopUp', '900000')}</p:sp><p:sp>${inSpace('isometricTopUp', '10800000')}</p:sp>`,
    `<p:sp>${inSpace('isometricTopUp', '900000')}</p:sp><p:sp>${inSpace('orthographicFront', '0')}</p:sp>`,
  ],
])('in newer offices %s', async (_, written, readable) => {
  const entries = { 'ppt/slides/slide1.xml': `<p:sld>${written}</p:sld>` }
  const answer = `[b'<p:sld>${readable}</p:sld>' in part for part in Deck(sys.argv[2], 25).changed.values()]`
  expect(await read({ slides: [{}], entries }, answer)).toEqual([true])
})

test('a quote that a drawing names by its place in a font is a quote', async () => {
  const [letter, drawing] = [76, Buffer.alloc(80)]
  const drawsText = 84
  drawing.writeUInt32LE(drawsText)
  const [one, byPlace, quote] = [1, 16, 182]
  for (const [index, number] of [one, letter, byPlace].entries()) drawing.writeUInt32LE(number, 44 + 4 * index)
  drawing.writeUInt32LE(quote, letter)
  const entries = { 'ppt/slides/slide1.xml': '<p:sld/>', 'ppt/media/image1.emf': drawing }
  expect(await read({ slides: [{}], entries }, `[[part[52], part[${letter}:].decode('utf-16le')] for part in changed]`)).toEqual([
    [0, '’\0'],
  ])
})

test('of a formula that is drawn twice the office gets the first drawing', async () => {
  const within = (...bytes: number[]) =>
    Buffer.from([0x08, 0x40, ...bytes, ...Array<number>(8).fill(0), 0x02, 0x10, 0xc0, 0xdb, 2, 0, 0, 0])
  const [both, onlyNew] = [1, 0].map((kind) =>
    Buffer.concat([Buffer.from('EMF+'), Buffer.from([0x01, 0x40, kind, 0]), within(1, 5)]),
  )
  const entries = {
    'ppt/slides/slide1.xml': '<p:sld/>',
    'ppt/media/image1.emf': both ?? '',
    'ppt/media/image2.emf': onlyNew ?? '',
  }
  expect(await read({ slides: [{}], entries }, `[[name, b'EMF+' in part] for name, part in deck.changed.items()]`)).toEqual([
    ['ppt/media/image1.emf', false],
  ])
})

test('texts are as small as an office like ours has made them in a deck of its own, and break where it breaks them', async () => {
  const slides = [{ text: 'Name:\tAda/Eve', isTitle: true, cell: 'Row' }]
  const own = { 'docProps/app.xml': '<Application>LibreOffice/7.4$Linux LibreOffice_project/40</Application>' }
  expect(await read({ slides }, '[*deck.changed]')).toEqual(['ppt/slides/slide1.xml'])
  expect(await read({ slides, entries: own }, '[*deck.changed]')).toEqual([])
})
