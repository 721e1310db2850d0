import { test, vi } from 'vitest'
import { errorMessage } from '#contracts/core/coded-error.ts'
import type { MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import { createOperator, evening, isTrouble, type Step } from './operator.ts'
import { FILES, openPlayedShow, pageOf, partsOf, SURFACES, surfacesOf, type PlayedShow } from './played-show.ts'
import { createPlayedStages, type Bar } from './played-stages.ts'
import { expectNoFault, PATIENCE_MS, settled } from './sequences.ts'

/**
 * Where a hasty press may still have reached the material that was just leaving. A composition that came there with the same
 * material keeps its picture, but opens with the other page; and a bar may say "playing" of a film that was paused while the
 * stream got it anew. The next press is right again.
 */
type Hasty = ReadonlySet<MaterialSurface>

/** What is wrong on a surface while nobody does anything. */
function faultsOn(show: PlayedShow, surface: MaterialSurface, hasty: Hasty): string[] {
  const { root, stages, idOf, nameOf, shownOn, pictureOn } = show
  const [shown, bar, picture] = [shownOn(surface), stages.barOn(surface), pictureOn(surface)]
  const [page, name] = [pageOf(shown), nameOf(shown?.materialId)]
  const faults: string[] = []
  if (shown && !idOf(name)) faults.push('shows what was removed')
  if (bar && bar.materialId !== shown?.materialId) faults.push(`shows ${name} over the bar of the ${nameOf(bar.materialId)}`)
  else if (bar && page !== undefined && bar.place !== page)
    faults.push(`shows page ${page} of the ${name}, its bar says ${bar.place}`)
  else if (bar && bar.playing !== (shown?.playing === true) && !hasty.has(surface))
    faults.push(`has a bar that says ${bar.playing ? 'playing' : 'paused'}`)
  else if (!bar && page !== undefined && name !== 'live show') faults.push(`has no bar for the ${name}`)
  if (picture !== undefined && picture?.materialId !== shown?.materialId)
    faults.push(`has the ${nameOf(picture?.materialId)} on air, the studio says ${name}`)
  else if (picture && picture.kind !== 'pptx' && pageOf(picture) !== page)
    faults.push(`has page ${pageOf(picture)} on air, the studio says ${page}`)
  for (const part of shown?.layers && hasty.has(surface) ? [] : partsOf(shown)) {
    const owner = { pdf: root.need('pdfs'), 'pptx-static': root.need('presentations') }[part.kind]
    // A composition that can't be shown anew keeps what was removed.
    if (owner && idOf(nameOf(part.materialId)) && !owner.getFrame(String(part.materialId), pageOf(part) ?? 0))
      faults.push(`has lost a picture of the ${nameOf(part.materialId)}`)
  }
  return faults.map((fault) => `${surface} ${fault}`)
}

/** What is still wrong after a while: a show that plays may just be turning. */
async function lastingFaults(show: PlayedShow, hasty: Hasty): Promise<readonly string[]> {
  show.decoders.tellTime()
  await vi.advanceTimersByTimeAsync(100)
  const look = () => SURFACES.flatMap((surface) => faultsOn(show, surface, hasty))
  let faults = look()
  for (let again = 0; again < 12 && faults.length > 0; again += 1) {
    await vi.advanceTimersByTimeAsync(37)
    const now = look()
    faults = faults.filter((fault) => now.includes(fault))
  }
  return faults
}

/** Shows that play turn their pages, and others stand. */
async function faultsInTime({ shownOn, nameOf, intervalOf }: PlayedShow): Promise<readonly string[]> {
  const before = SURFACES.map(shownOn)
  const pages = SURFACES.map(() => new Set<unknown>())
  for (let tenth = 0; tenth < 32; tenth += 1) {
    await vi.advanceTimersByTimeAsync(100)
    SURFACES.forEach((surface, index) => pages[index]?.add(pageOf(shownOn(surface))))
  }
  return SURFACES.flatMap((surface, index) => {
    const shown = before[index]
    if (!shown || pageOf(shown) === undefined || shown.kind === 'pptx') return []
    const turns = (pages[index]?.size ?? 0) > 1
    if (turns && !shown.playing) return [`the ${nameOf(shown.materialId)} on ${surface} turns its pages though it is paused`]
    // On its last page a show comes to its end.
    const isLate = !turns && shown.playing && shownOn(surface)?.playing && intervalOf(shown.materialId) < 1000
    return isLate ? [`the ${nameOf(shown.materialId)} on ${surface} plays and never turns`] : []
  })
}

/** What is kept for nobody, and cards without a material or the other way round. */
function faultsBehind({ stages, files, decks, idOf, nameOf }: PlayedShow): readonly string[] {
  const names = Object.keys(FILES) as (keyof typeof FILES)[]
  const cards = stages.cards().map(({ material }) => nameOf(material.id))
  // The cards of sounds belong to those who play them.
  const wrong = names.filter((name) => name !== 'song' && cards.includes(name) !== Boolean(idOf(name)))
  const count = (kind: string) => names.filter((name) => FILES[name][0] === kind && idOf(name)).length
  return [
    ...wrong.map((name) => `the ${name} ${idOf(name) ? 'has no card' : 'was removed, and has a card'}`),
    ...(files.open.size > count('pdf') ? ['a document is kept open that nobody has'] : []),
    ...(decks.sessions.size > count('presentation') ? ['a deck is kept open that nobody has'] : []),
  ]
}

/** A page whose process ended comes back with the same bars. */
async function faultsAfterReturn({ bridge, stages, nameOf }: PlayedShow): Promise<readonly string[]> {
  const page = await createPlayedStages(bridge)
  await settled(bridge.lifecycle.rendererReady())
  const tell = (bar: Bar | null) =>
    bar ? `the ${nameOf(bar.materialId)} ${bar.playing ? 'playing' : `at ${bar.place}`}` : 'nothing'
  const faults = [...surfacesOf('main'), ...surfacesOf('stream')].flatMap((surface) => {
    const [before, now] = [tell(stages.barOn(surface)), tell(page.barOn(surface))]
    return before === now ? [] : [`the bar under ${surface} says ${now} on a page that came back, and said ${before}`]
  })
  await page.dispose()
  return faults
}

/** What stands everywhere, in words. A live show waits until its operator prepares it again. */
const tellStages = ({ shownOn, nameOf, overlay }: PlayedShow, unknown: Hasty): readonly string[] => [
  ...SURFACES.map((surface) => {
    const parts = partsOf(shownOn(surface))
    const told = parts.map((part) => `${nameOf(part.materialId)} ${pageOf(part) ?? ''}`).join(' with ')
    return unknown.has(surface) || parts.some(({ kind }) => kind === 'pptx') ? '' : `${told || 'nothing'} on ${surface}`
  }),
  ...(['main', 'stream'] as const).map((over) => `"${overlay(over)?.text}" over ${over}`),
]

/** What is stored comes back the same. */
async function faultsAfterReopening(show: PlayedShow, hasty: Hasty): Promise<readonly string[]> {
  const { stages, reopen } = show
  for (const surface of SURFACES) if (stages.barOn(surface)?.playing) await settled(stages.press(surface, 'pause'))
  // A page that is just being turned still comes.
  await vi.advanceTimersByTimeAsync(500)
  const before = tellStages(show, hasty)
  await settled(reopen())
  const now = tellStages(show, hasty)
  const changed = before.flatMap((told, index) =>
    told === '' || told === now[index] ? [] : [`${told} was saved, and came back as ${now[index]}`],
  )
  return [...changed, ...(await lastingFaults(show, new Set()))]
}

async function faultsAfter(steps: readonly Step[]): Promise<readonly string[]> {
  vi.useFakeTimers({ now: 0 })
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const show = await openPlayedShow()
  const operator = createOperator(show)
  for (const step of steps) await operator.take(step)
  const faults = [...(await operator.rest()), ...(await lastingFaults(show, operator.hasty))]
  const isQuiet = !steps.some(isTrouble)
  if (isQuiet) faults.push(...operator.missed())
  faults.push(...faultsBehind(show), ...(await faultsInTime(show)), ...(await faultsAfterReturn(show)))
  if (isQuiet) faults.push(...(await faultsAfterReopening(show, operator.hasty)))
  await show.stages.dispose()
  await settled(show.close()).catch((error: unknown) => faults.push(`the studio can't be closed: ${errorMessage(error)}`))
  log.mockRestore()
  vi.useRealTimers()
  return faults.length > 0 ? [...operator.report, ...faults.map((fault) => `-> ${fault}`)] : []
}

test('what the operator sees is what is shown, whatever he did', () => expectNoFault(evening, faultsAfter), PATIENCE_MS)
