/*
 * Feeds small pieces of slide XML through `readSlideTraits` and then `classifyPresentation`, and
 * checks the reasons and the route that come out. The table covers what may be found in slides and
 * media names, one finding or near miss per row. The last test covers what is read from the
 * presentation XML itself.
 */
import { expect, test } from 'vitest'
import { classifyPresentation, readSlideTraits } from './classify-presentation.ts'

/**
 * With an empty `presentationXml` there is no slide list, so slides are counted by their entry
 * names. Entries and map keys must therefore be numbered alike.
 */
const classify = (slides: readonly string[], media: readonly string[] = [], presentationXml = '') =>
  classifyPresentation({
    entries: [...slides.map((_, index) => `ppt/slides/slide${index + 1}.xml`), ...media.map((name) => `ppt/media/${name}`)],
    presentationXml,
    relationsXml: '',
    slides: new Map(slides.map((xml, index) => [`ppt/slides/slide${index + 1}.xml`, readSlideTraits(xml)])),
  })

// Near misses matter as much as hits: `video.mp4.png` ends as a picture, and `advTm` keeps an
// otherwise empty transition from being stripped. The last row never closes its tag, so no
// condition may match, however long the text.
test.each<[what: string, slide: string, media: readonly string[], reasons: readonly string[]]>([
  ['pictures alone', '<p:pic/><p:timings/><a:hlinkHover/>', ['image1.png', 'video.mp4.png'], []],
  ['a transition', '<mc:Choice><P:Transition spd="slow"/></mc:Choice>', [], ['переходы']],
  ['a transition that is none', '<p:transition spd="slow" p14:dur="2000"></p:transition>', [], []],
  ['a slide that turns by itself', '<p:transition spd="slow" advTm="3000"></p:transition>', [], ['переходы']],
  [
    'an empty time line',
    '<p:timing><p:tnLst><p:par><p:cTn id="1" dur="indefinite" restart="never" nodeType="tmRoot"/></p:par></p:tnLst></p:timing>',
    [],
    [],
  ],
  ['an animation without a prefix', '<timing><tnLst/></timing>', [], ['анимации']],
  ['a film, whose element counts once', '<p14:media r:embed="rId1"/>', ['media1.MP4'], ['видео']],
  ['a media element alone', '<p14:media r:embed="rId1"/>', [], ['аудио']],
  ['a film and a sound', '', ['b.wav', 'a.mkv'], ['видео', 'аудио']],
  ['a click that starts a film', "<a:hlinkClick r:id='' action='PPAction://Media'/>", [], []],
  ['a link', '<a:hlinkClick action="ppaction://media"/><a:hlinkClick r:id="rId2"/>', [], ['интерактивные переходы']],
  ['a click sequence', '<p:cTn id="5" nodeType="interactiveSeq">', [], ['интерактивные переходы']],
  ['a click on a shape', '<p:cond evt="onClick" delay="0"><p:tgtEl><p:spTgt spid="4"/>', [], ['интерактивные переходы']],
  ['a shape before any click', '<p:spTgt spid="4"/><p:cond evt="onClick" delay="0">', [], []],
  ['a tag made to be read for hours', `<p:cond ${'evt="onClick" '.repeat(500_000)}`, [], []],
])('%s', (_, slide, media, reasons) => {
  // The blank slide comes first to show that one telling slide among several is enough.
  const analysis = classify(['<p:sld/>', slide], media)
  expect(analysis).toMatchObject({ slideCount: 2, mediaCount: media.length, reasons })
  expect(analysis.route).toBe(reasons.length > 0 ? 'powerpoint-capture' : 'quicklook-pdf')
})

test('the deck itself tells its size and whether it may be changed', () => {
  const deck = '<p:sldSz cx="9144000" cy="6858000" type="screen4x3"/><p:notesSz cx="1" cy="1"/><p:modifyVerifier/>'
  expect(classify([''], [], deck)).toMatchObject({ width: 9144000, height: 6858000, aspectRatio: 4 / 3, requiresReadOnly: true })
  // Without a slide size the key must be absent, not zero or undefined.
  expect(classify([''])).not.toHaveProperty('aspectRatio')
})
