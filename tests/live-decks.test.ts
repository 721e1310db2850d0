import { execFileSync, spawnSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { writeTestDeck, type TestDeck } from '#adapters/presentation/test-deck.ts'
import { BLACK, BLUE, coloursOf, RED } from './colours.ts'
import { dropFiles } from './drop-files.ts'
import { openSoundServer, sine, type SoundServer } from './sound-server.ts'
import { startStudio, temporaryFolder, type Studio } from './studio.ts'
import { watchDisplay } from './watch-display.ts'
import { waveFile } from './wave-file.ts'

const TONE = 440
const WHITE = '255,255,255'
const SILENT = expect.toSatisfy((level: number) => level < -60)
const HEARD = expect.toSatisfy((level: number) => level > -30)
const settled = { timeout: 60_000 }
const RELATIONS = 'http://schemas.openxmlformats.org/package/2006/relationships'
const OFFICE = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'

let server: SoundServer
let folder: string
let studio: Studio
beforeAll(async () => {
  server = await openSoundServer()
  folder = await temporaryFolder()
  // A minute of it in a small file.
  const tone = waveFile(sine(6 * TONE, 10), 8_000)
  const sounding = '<p:transition><p:sndAc><p:stSnd><p:snd r:embed="rId1" name="tone.wav"/></p:stSnd></p:sndAc></p:transition>'
  const toFile = `<Relationship Id="rId1" Type="${OFFICE}/audio" Target="../media/tone.wav"/>`
  const film = join(folder, 'film.webm')
  // Red for as long as a busy machine may take to show it.
  const seconds = 'color=red:s=64x36:r=10:d=20[a];color=black:s=64x36:r=10:d=60[b];[a][b]concat'
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', seconds, '-c:v', 'libvpx', film])
  await writeTestDeck(join(folder, 'live.pptx'), {
    slides: [{ film: '../media/film.webm' }, { colour: '0000FF', extra: sounding }],
    entries: {
      'ppt/slides/_rels/slide2.xml.rels': `<Relationships xmlns="${RELATIONS}">${toFile}</Relationships>`,
      'ppt/media/tone.wav': tone,
      'ppt/media/film.webm': readFileSync(film),
    },
  })
  studio = await startStudio()
})
afterAll(async () => {
  await studio?.dispose()
  await server?.close()
  await rm(folder, { recursive: true, force: true })
})

/** What a slide does at its first click, as PowerPoint writes it. */
const atClick = (kind: string, action: string) => `<p:timing><p:tnLst><p:par><p:cTn nodeType="tmRoot"><p:childTnLst>
  <p:seq><p:cTn nodeType="mainSeq"><p:childTnLst><p:par><p:cTn><p:stCondLst><p:cond delay="indefinite"/></p:stCondLst><p:childTnLst>
  <p:par><p:cTn><p:childTnLst><p:par><p:cTn presetID="1" presetClass="${kind}" nodeType="clickEffect"><p:childTnLst>${action}
  </p:childTnLst></p:cTn></p:par></p:childTnLst></p:cTn></p:par></p:childTnLst></p:cTn></p:par>
  </p:childTnLst></p:cTn></p:seq></p:childTnLst></p:cTn></p:par></p:tnLst></p:timing>`
const PLAYS = atClick(
  'mediacall',
  `<p:cmd type="call" cmd="playFrom(0.0)"><p:cBhvr><p:cTn dur="2000"/><p:tgtEl><p:spTgt spid="4"/></p:tgtEl></p:cBhvr></p:cmd>`,
)

/** In one colour, then in black for a second. */
function makeShortFilm(colour = 'white', duration = 1): Buffer {
  const film = join(folder, 'short.webm')
  const seconds = `color=${colour}:s=64x36:r=10:d=${duration}[a];color=black:s=64x36:r=10:d=1[b];[a][b]concat`
  execFileSync('ffmpeg', ['-v', 'error', '-y', '-f', 'lavfi', '-i', seconds, '-c:v', 'libvpx', film])
  return readFileSync(film)
}

const childrenOf = (process: number, name: string, ...which: readonly string[]) =>
  spawnSync('pgrep', ['-P', String(process), '-f', ...which, name], { encoding: 'utf8' })
    .stdout.split('\n')
    .flatMap((id) => Number(id) || [])
const stageShows = (stage: 'program' | 'preview', colour: string) =>
  vi.waitFor(async () => expect((await coloursOf(studio.page, `#${stage}Frame`, [[20, 20]]))[0]).toBe(colour), settled)
const programShows = (colour: string) => stageShows('program', colour)

test('a deck that runs live begins its film for the audience, is heard only while it is on air, and leaves its last picture when it breaks off', async () => {
  const { page } = studio
  const card = page.locator('.media-item:visible')
  const prepare = async () => {
    await card.locator('[data-material-control=prepare]').click()
    await card.locator('.is-prepared').waitFor()
  }
  await dropFiles(page, [join(folder, 'live.pptx')])
  await prepare()
  await card.locator('.media-preview').click()
  await stageShows('preview', RED)
  await stageShows('preview', BLACK)
  await page.locator('#sceneTake').click()
  await programShows(RED)
  await page.locator('#sceneTake').click()
  const next = page.locator('.lyr-preview-panel').getByRole('button', { name: 'Следующая страница' })
  await next.click()
  await page.locator('.lyr-preview-panel').getByText('2 / 2').waitFor()
  // Behind the last slide the office has a black page.
  await next.click()
  await vi.waitFor(() => expect(server.control('list', 'short', 'sink-inputs')).toContain('8000Hz'), settled)
  const studioId = studio.process.pid ?? 0
  for (const id of childrenOf(studioId, 'звук приложений')) process.kill(id, 'SIGKILL')
  expect(await server.listen('hall', TONE)).toEqual([SILENT])

  await page.locator('#sceneTake').click()
  await programShows(BLUE)
  await vi.waitFor(async () => expect(await server.listen('hall', TONE)).toEqual([HEARD]), settled)

  const [office] = childrenOf(studioId, 'office.py').flatMap((script) => childrenOf(script, 'soffice'))
  // It hangs, and its picture looks as before.
  process.kill(office!, 'SIGSTOP')
  await page.locator('#programMeta', { hasText: 'Окно показа LibreOffice Impress закрыто' }).waitFor({ timeout: 60_000 })
  await programShows(BLUE)
  expect(await server.listen('hall', TONE)).toEqual([SILENT])
  await prepare()
  await page.locator('.lyr-program-panel').getByRole('button', { name: 'Предыдущая страница' }).click()
  await programShows(RED)
})

/** How a deck of so many slides is to be shown. */
function showing(slides: number, how: string) {
  const namespace = 'xmlns:p="http://schemas.openxmlformats.org/presentationml/2006/main"'
  const link = (kind: string, target: string, index: number) =>
    `<Relationship Id="rId${index + 1}" Type="${OFFICE}/${kind}" Target="${target}"/>`
  const links = Array.from({ length: slides }, (_, index) => link('slide', `slides/slide${index + 1}.xml`, index))
  return {
    'ppt/presProps.xml': `<p:presentationPr ${namespace}>${how}</p:presentationPr>`,
    'ppt/_rels/presentation.xml.rels': `<Relationships xmlns="${RELATIONS}">${links.join('')}${link('presProps', 'presProps.xml', slides)}</Relationships>`,
  }
}

test('a deck that waits for its audience goes round by itself, with the slides that are chosen and not hidden', async () => {
  const { page } = studio
  const extra = '<p:transition advTm="2000"/>'
  // Its text comes at a click.
  const timing = atClick(
    'entr',
    `<p:set><p:cBhvr><p:cTn dur="1"/><p:tgtEl><p:spTgt spid="2"/></p:tgtEl>
    <p:attrNameLst><p:attrName>style.visibility</p:attrName></p:attrNameLst></p:cBhvr><p:to><p:strVal val="visible"/></p:to></p:set>`,
  )
  const chosen = [4, 1, 2, 3].map((slide) => `<p:sld r:id="rId${slide}"/>`)
  await writeTestDeck(join(folder, 'waiting.pptx'), {
    slides: [
      { colour: 'FF0000', text: 'Later', extra: extra + timing },
      { film: '../media/film.webm', extra: extra + PLAYS },
      { colour: '0000FF', extra },
      { colour: '00FF00', isHidden: true },
      { colour: '00FF00' },
    ],
    style: `<p:custShowLst><p:custShow name="Hall" id="0"><p:sldLst>${chosen.join('')}</p:sldLst></p:custShow></p:custShowLst>`,
    entries: {
      'ppt/media/film.webm': makeShortFilm(),
      ...showing(5, '<p:showPr loop="1"><p:custShow id="0"/></p:showPr>'),
    },
  })
  await dropFiles(page, [join(folder, 'waiting.pptx')])
  const card = page.locator('.media-item:visible', { hasText: 'waiting' })
  await card.locator('[data-material-control=prepare]').click()
  await card.locator('.is-prepared').waitFor()
  await card.locator('.media-preview').click()
  for (const colour of [BLUE, RED, WHITE, BLUE]) await stageShows('preview', colour)
  await page.locator('.lyr-preview-panel').getByText('3 / 5').waitFor()
})

test('a film that is to begin at a click waits for it, also where another slide passes by itself', async () => {
  const { page } = studio
  const slides = [
    { colour: 'FF0000', extra: '<p:transition advTm="600000"/>' },
    { film: '../media/film.webm', extra: PLAYS },
  ]
  await writeTestDeck(join(folder, 'click.pptx'), { slides, entries: { 'ppt/media/film.webm': makeShortFilm() } })
  await dropFiles(page, [join(folder, 'click.pptx')])
  const card = page.locator('.media-item:visible', { hasText: 'click' })
  await card.locator('[data-material-control=prepare]').click()
  await card.locator('.is-prepared').waitFor()
  await card.locator('.media-preview').click()
  const preview = page.locator('.lyr-preview-panel')
  await preview.getByText('1 / 2').waitFor()
  const next = preview.getByRole('button', { name: 'Следующая страница' })
  await next.click()
  await stageShows('preview', WHITE)
  // It would be black by then.
  await page.waitForTimeout(3000)
  await stageShows('preview', WHITE)
  await next.click()
  await stageShows('preview', BLACK)
})

test('every quick press turns a slide, however slowly slides come', async () => {
  const { page } = studio
  const extra = '<p:transition spd="slow"><p:fade/></p:transition>'
  const fade = (delay: number) => `<p:animEffect transition="in" filter="fade"><p:cBhvr>
    <p:cTn dur="9000"><p:stCondLst><p:cond delay="${delay}"/></p:stCondLst></p:cTn><p:tgtEl><p:spTgt spid="2"/></p:tgtEl></p:cBhvr></p:animEffect>`
  const comes = atClick('entr', fade(0) + fade(9000))
  const slides = Array.from({ length: 6 }, (_, index) => ({ text: 'Slow', extra: index === 1 ? extra + comes : extra }))
  await writeTestDeck(join(folder, 'slow.pptx'), { slides })
  await dropFiles(page, [join(folder, 'slow.pptx')])
  // The card of the deck that made room for it names it, too.
  const card = page.locator('.media-item:visible', { hasText: 'slow' }).last()
  await card.locator('[data-material-control=prepare]').click()
  await card.locator('.is-prepared').waitFor()
  await card.locator('.media-preview').click()
  const preview = page.locator('.lyr-preview-panel')
  await preview.getByText('1 / 6').waitFor()
  // One of them brings the words of the second slide, and the next doesn't wait for them.
  for (let press = 0; press < 6; press++) await preview.getByRole('button', { name: 'Следующая страница' }).click()
  await preview.getByText('6 / 6').waitFor()
})

test('whoever goes back comes past a film that waits for a click on itself, and from the first slide nowhere', async () => {
  const { page } = studio
  const onItself = '<p:cond evt="onClick" delay="0"><p:tgtEl><p:spTgt spid="4"/></p:tgtEl></p:cond>'
  const extra = PLAYS.replace('delay="indefinite"', 'delay="0"')
    .replace('"mainSeq">', `"interactiveSeq"><p:stCondLst>${onItself}</p:stCondLst>`)
    .replace('</p:seq>', `<p:nextCondLst>${onItself}</p:nextCondLst></p:seq>`)
  await writeTestDeck(join(folder, 'itself.pptx'), {
    slides: [{ colour: 'FF0000' }, { colour: '00FF00' }, { film: '../media/film.webm', extra }, { colour: '0000FF' }],
    entries: { 'ppt/media/film.webm': makeShortFilm('white', 60) },
  })
  await dropFiles(page, [join(folder, 'itself.pptx')])
  const card = page.locator('.media-item:visible', { hasText: 'itself' }).last()
  await card.locator('[data-material-control=prepare]').click()
  await card.locator('.is-prepared').waitFor()
  await card.locator('.media-preview').click()
  await stageShows('preview', RED)
  const preview = page.locator('.lyr-preview-panel')
  for (const [name, slide] of [
    ['Предыдущая страница', 1],
    ['Следующая страница', 2],
    ['Следующая страница', 3],
    ['Следующая страница', 4],
    ['Предыдущая страница', 3],
    ['Предыдущая страница', 2],
  ] as const) {
    await preview.getByRole('button', { name }).click()
    await preview.getByText(`${slide} / 4`).waitFor()
    // Nor does it go on from there.
    await page.waitForTimeout(700)
    expect(await preview.innerText()).toContain(`${slide} / 4`)
  }
})

/** Looks at the screen of the deck that was prepared last. */
async function watchShow() {
  const [script = 0] = childrenOf(studio.process.pid ?? 0, 'office.py', '--newest')
  const [, display = ''] = /\0DISPLAY=([^\0]+)/.exec(readFileSync(`/proc/${script}/environ`, 'utf8')) ?? []
  const watch = watchDisplay(display, { x: 0, y: 0, width: 1920, height: 1080 })
  await watch.begun
  return watch
}

test('the slide that is leaving never comes back where a press breaks its transition off', async () => {
  const { page } = studio
  const extra = '<p:transition spd="slow"><p:push/></p:transition>'
  await writeTestDeck(join(folder, 'pushed.pptx'), {
    slides: ['FF0000', '0000FF', '00FF00'].map((colour) => ({ colour, extra })),
  })
  await dropFiles(page, [join(folder, 'pushed.pptx')])
  const card = page.locator('.media-item:visible', { hasText: 'pushed' }).last()
  await card.locator('[data-material-control=prepare]').click()
  await card.locator('.is-prepared').waitFor()
  await card.locator('.media-preview').click()
  await stageShows('preview', RED)
  const watch = await watchShow()
  const next = page.locator('.lyr-preview-panel').getByRole('button', { name: 'Следующая страница' })
  await next.click()
  await page.waitForTimeout(700)
  await next.click()
  await stageShows('preview', '0,255,0')
  const isRed = (await watch.end()).map((look) => look.every(([red = 0]) => red > 200))
  expect(isRed.lastIndexOf(true)).toBeLessThan(isRed.indexOf(false))
})

test('a slide fades in where nothing can draw its own transition', async () => {
  const { page } = studio
  const vortex = `<mc:AlternateContent xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006">
    <mc:Choice xmlns:p14="http://schemas.microsoft.com/office/powerpoint/2010/main" Requires="p14"><p:transition spd="slow"><p14:vortex/></p:transition></mc:Choice>
    <mc:Fallback><p:transition spd="slow"><p:fade/></p:transition></mc:Fallback></mc:AlternateContent>`
  await writeTestDeck(join(folder, 'fading.pptx'), {
    slides: [
      { colour: 'FF0000' },
      { colour: '0000FF', extra: vortex },
      { colour: 'FF0000', extra: '<p:transition spd="slow"><p:newsflash/></p:transition>' },
    ],
  })
  await dropFiles(page, [join(folder, 'fading.pptx')])
  const card = page.locator('.media-item:visible', { hasText: 'fading' }).last()
  await card.locator('[data-material-control=prepare]').click()
  await card.locator('.is-prepared').waitFor()
  await card.locator('.media-preview').click()
  await stageShows('preview', RED)
  for (const colour of [BLUE, RED]) {
    const watch = await watchShow()
    await page.locator('.lyr-preview-panel').getByRole('button', { name: 'Следующая страница' }).click()
    await stageShows('preview', colour)
    expect((await watch.end()).some((look) => look.every(([red = 0, , blue = 0]) => red > 50 && blue > 50))).toBe(true)
  }
})

test('a slide that somebody has gone back to comes on air as it stands on Preview', async () => {
  const { page } = studio
  const comes = atClick(
    'entr',
    `<p:set><p:cBhvr><p:cTn dur="1" fill="hold"/><p:tgtEl><p:spTgt spid="3"/></p:tgtEl>
    <p:attrNameLst><p:attrName>style.visibility</p:attrName></p:attrNameLst></p:cBhvr><p:to><p:strVal val="visible"/></p:to></p:set>`,
  )
  const picture = await sharp({ create: { width: 16, height: 9, channels: 3, background: red } })
    .png()
    .toBuffer()
  await writeTestDeck(join(folder, 'points.pptx'), {
    slides: [
      { picture: '../media/red.png', extra: `<p:transition advTm="600000"/>${comes}` },
      { colour: '0000FF', picture: '../media/red.png', extra: `<p:transition spd="slow"><p:fade/></p:transition>${comes}` },
    ],
    entries: { 'ppt/media/red.png': picture },
  })
  await dropFiles(page, [join(folder, 'points.pptx')])
  const card = page.locator('.media-item:visible', { hasText: 'points' }).last()
  await card.locator('[data-material-control=prepare]').click()
  await card.locator('.is-prepared').waitFor()
  await card.locator('.media-preview').click()
  await stageShows('preview', WHITE)
  const press = (name: string) => page.locator('.lyr-preview-panel').getByRole('button', { name }).click()
  await press('Следующая страница')
  await stageShows('preview', RED)
  await press('Следующая страница')
  // The next one is still on its way.
  await page.locator('.lyr-preview-panel').getByText('2 / 2').waitFor()
  await press('Предыдущая страница')
  await stageShows('preview', RED)
  // Its picture waits for a click each time.
  for (const [name, colour] of [
    ['Следующая страница', BLUE],
    ['Предыдущая страница', RED],
    ['Следующая страница', BLUE],
    ['Предыдущая страница', RED],
  ] as const) {
    await press(name)
    await stageShows('preview', colour)
  }
  await page.locator('#sceneTake').click()
  await page.locator('#programMeta', { hasText: 'points' }).waitFor()
  await page.waitForTimeout(1000)
  await programShows(RED)
})

/** What leaves its slide by itself after five seconds. */
const LEAVES = atClick(
  'exit',
  `<p:set><p:cBhvr><p:cTn dur="1" fill="hold"><p:stCondLst><p:cond delay="5000"/></p:stCondLst></p:cTn><p:tgtEl><p:spTgt spid="3"/></p:tgtEl>
  <p:attrNameLst><p:attrName>style.visibility</p:attrName></p:attrNameLst></p:cBhvr><p:to><p:strVal val="hidden"/></p:to></p:set>`,
).replace('clickEffect', 'afterEffect')

const red = { r: 255, g: 0, b: 0 }
const passes = (seconds: number) => `<p:transition advTm="${seconds * 1000}"><p:fade/></p:transition>`
/** All begin red, and are blue after six seconds. */
const PASSING: Readonly<Record<string, () => TestDeck | Promise<TestDeck>>> = {
  'timed.pptx': () => ({
    slides: ['00FF00', 'FF0000', '0000FF', '00FF00'].map((colour) => ({ colour, extra: passes(6) })),
    // Only the second and the third one are to be shown.
    entries: showing(4, '<p:showPr><p:sldRg st="2" end="3"/></p:showPr>'),
  }),
  'old.ppt': () => ({ slides: [{ colour: 'FF0000', extra: passes(6) }, { colour: '0000FF' }] }),
  'film.pptx': () => ({
    slides: [{ film: '../media/film.webm', extra: passes(6) }, { colour: '0000FF' }],
    entries: { 'ppt/media/film.webm': makeShortFilm('red', 5) },
  }),
  'effect.pptx': async () => ({
    slides: [{ picture: '../media/red.png', extra: passes(1) + LEAVES }, { colour: '0000FF' }],
    entries: {
      'ppt/media/red.png': await sharp({ create: { width: 16, height: 9, channels: 3, background: red } })
        .png()
        .toBuffer(),
    },
  }),
}

test.each(Object.keys(PASSING))('a slide begins anew for each audience, and passes only while it has one: %s', async (name) => {
  const { page } = studio
  const path = join(folder, name)
  const isOld = name.endsWith('.ppt')
  await writeTestDeck(isOld ? `${path}x` : path, await PASSING[name]!())
  const home = `-env:UserInstallation=file://${folder}/office`
  const order = [home, '--headless', '--convert-to', 'ppt', '--outdir', folder, `${path}x`]
  if (isOld) execFileSync('soffice', order, { stdio: 'ignore' })
  await dropFiles(page, [path])
  if (isOld) await page.getByRole('button', { name: 'Открыть для чтения' }).click()
  const card = page.locator('.media-item:visible', { hasText: name }).last()
  await card.locator('[data-material-control=prepare]').click()
  await card.locator('.is-prepared').waitFor()
  await card.locator('.media-preview').click()
  const untilItWouldHavePassed = async () => {
    await page.locator('#previewMeta', { hasText: name }).waitFor()
    await page.waitForTimeout(7000)
  }
  await untilItWouldHavePassed()
  await page.locator('#sceneTake').click()
  await programShows(RED)
  await page.locator('#sceneTake').click()
  await untilItWouldHavePassed()
  await page.locator('#sceneTake').click()
  await programShows(RED)
  await programShows(BLUE)
  // It makes room for the next one.
  await page.locator('#sceneTake').click()
})
