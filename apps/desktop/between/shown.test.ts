import fc from 'fast-check'
import { test, vi } from 'vitest'
import { errorMessage } from '#contracts/core/coded-error.ts'
import type { MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import { DESKS, FILES, MATERIALS, openPlayedShow, pageOf, partsOf, SURFACES, surfacesOf } from './played-show.ts'
import type { MaterialName, PlayedShow } from './played-show.ts'
import type { Bar, Desk } from './played-stages.ts'
import { expectNoFault, PATIENCE_MS, sequenceOf, settled } from './sequences.ts'

/** What happens on an evening, and how often. */
const HABITS = {
  show: 6,
  choose: 5,
  take: 5,
  // On the bar under a stage.
  next: 10,
  hurry: 6,
  previous: 3,
  play: 4,
  pause: 4,
  restart: 1,
  turn: 5,
  look: 2,
  set: 4,
  // Everywhere at once.
  compose: 1,
  write: 1.5,
  wipe: 1,
  prepare: 1,
  remove: 0.5,
  mirror: 0.5,
  reopen: 0.5,
  // Nobody did it.
  saved: 1,
  damaged: 1,
  unread: 1,
  silent: 1,
  closed: 0.5,
  undrawn: 0.5,
}
type Act = keyof typeof HABITS

const PRESSES: readonly Act[] = ['next', 'hurry', 'previous', 'play', 'pause', 'restart', 'turn', 'look', 'set']
const SCENES: readonly Act[] = ['show', 'choose', 'take']
/** Nobody has to wonder then that something did not come. */
const TROUBLES: readonly Act[] = ['saved', 'damaged', 'unread', 'silent', 'closed', 'undrawn']
const SETTINGS = [
  { autoplay: true },
  { loop: true },
  { intervalMs: 250 },
  { transitionType: 'dissolve', transitionDurationMs: 400 },
  { scale: 80 },
  { autoplay: false },
  { loop: false },
  { intervalMs: 60_000 },
]

interface Step {
  readonly act: Act
  readonly desk: Desk
  readonly isLive: boolean
  /** Presses where he pressed last. */
  readonly stays: boolean
  readonly material: MaterialName
  /** From 1 to 8, for whatever is counted. */
  readonly number: number
  /** How quickly everything answers. */
  readonly pace: number
  readonly after: 'waits for it' | 'waits' | 'goes on'
}

const stepOf = (acts: readonly Act[]): fc.Arbitrary<Step> =>
  fc.record({
    act: fc.oneof(...acts.map((act) => ({ weight: HABITS[act] * 2, arbitrary: fc.constant(act) }))),
    desk: fc.constantFrom('main', 'main', 'physical-1', 'stream', ...DESKS),
    isLive: fc.constantFrom(true, true, false),
    stays: fc.constantFrom(true, true, false),
    material: fc.constantFrom('short document', 'long document', 'photos', 'deck', ...MATERIALS),
    number: fc.integer({ min: 1, max: 8 }),
    pace: fc.nat(10_000),
    after: fc.constantFrom('waits for it', 'waits', 'goes on'),
  })
const ACTS = Object.keys(HABITS) as Act[]
/** Every other evening goes without trouble: then the operator must get all that he asks for. */
const evening = fc.oneof(sequenceOf(stepOf(ACTS.filter((act) => !TROUBLES.includes(act)))), sequenceOf(stepOf(ACTS)))

const QUICK = 3
async function hurry(press: () => Promise<unknown>, pauseMs: number): Promise<void> {
  const presses: Promise<unknown>[] = []
  for (let count = 0; count < QUICK; count += 1) {
    presses.push(press().catch(() => {}))
    await new Promise((resolve) => setTimeout(resolve, pauseMs))
  }
  await Promise.all(presses)
}

const overlaid = (desk: Desk) => (desk === 'stream' ? desk : 'main')
const slotOf = (number: number) => 1 + (number % 2)

/** A step in the operator's words, and as it is done. */
function doing(
  show: PlayedShow,
  { act, desk, material, number }: Step,
  surface: MaterialSurface,
): readonly [string, () => unknown] {
  const { stages, bridge, files, decks, idOf, nameOf } = show
  const id = idOf(material) ?? ''
  const other = MATERIALS[number] ?? material
  const file = FILES[number % 2 ? 'short document' : 'long document'][1]
  const setting = SETTINGS[number - 1] ?? {}
  const bar = stages.barOn(surface)
  const page = Math.min(number, bar?.end ?? 1)
  switch (act) {
    case 'choose':
      return [`chooses the ${material} on ${desk}`, () => stages.choose(desk, id)]
    case 'take':
      return [`takes on ${desk}`, () => stages.take(desk, number % 3 ? undefined : { type: 'dissolve', durationMs: 250 })]
    case 'show':
      return [`chooses and takes the ${material} on ${desk}`, () => stages.choose(desk, id).then(() => stages.take(desk))]
    case 'turn':
      return [`moves the slider under ${surface} to ${page}`, () => stages.turnTo(surface, page)]
    case 'look':
      return [
        `looks through the pages with the slider under ${surface}, up to ${page}`,
        () => Promise.all([stages.turnTo(surface, 1, true).catch(() => {}), stages.turnTo(surface, page)]),
      ]
    case 'set':
      return [
        `sets the ${nameOf(bar?.materialId)} to ${JSON.stringify(setting)}`,
        () => stages.materials.update(bar?.materialId ?? '', setting),
      ]
    case 'compose':
      return [`puts the ${other} over the ${material} in the composition`, () => show.compose(material, other)]
    case 'hurry':
      return [
        `presses next ${QUICK} times under ${surface}, quickly`,
        () => hurry(() => stages.press(surface, 'next'), number * 10),
      ]
    case 'write':
      return [
        `writes "${number}" over the picture, in slot ${slotOf(number)} of ${overlaid(desk)}`,
        () => show.write(desk, slotOf(number), String(number)),
      ]
    case 'wipe':
      return [`hides slot ${slotOf(number)} of ${overlaid(desk)}`, () => show.write(desk, slotOf(number), null)]
    case 'prepare':
      return ['prepares the live show', () => stages.materials.prepare(idOf('live show') ?? '')]
    case 'remove':
      return [`removes the ${material}`, () => stages.materials.remove(id)]
    case 'mirror':
      return ['gives the stream the main program', () => bridge.streamScene.command({ type: 'stream.scene.mirror.v1' })]
    case 'reopen':
      return ['saves the project and opens it again', show.reopen]
    case 'saved':
      return [`(${file} is saved anew with ${number + 1} pages)`, () => files.saveAnew(file, number + 1)]
    case 'damaged':
      return [`(page ${number} of ${file} gets damaged)`, () => files.documentAt(file).damaged.add(number)]
    case 'unread':
      return [
        `(the file of the ${material} can't be read once)`,
        () => material === 'composition' || files.failNext(FILES[material][1]),
      ]
    case 'silent':
      return ['(the share falls silent, or is back)', () => files.switchShare()]
    case 'closed':
      return ['(the program of the live show ends)', () => decks.shows.clear()]
    case 'undrawn':
      return [`(the next picture on ${desk} fails)`, () => show.failPicture(desk)]
    default:
      return [`presses ${act} under ${surface}`, () => stages.press(surface, act)]
  }
}

/** What the operator has asked for last under a stage. */
interface Wish {
  readonly id: string
  readonly page?: number
  readonly isPaused?: boolean
}

/** Where a step is not always a page. */
const PASSING: readonly string[] = ['deck with hidden slides', 'live show']

/** Only what has one plain meaning: a show that plays turns meanwhile. */
function wishAfter(
  { act, number }: Step,
  { materialId: id, place, end, playing }: Bar,
  name: string,
  isCalm: boolean,
  before?: Wish,
): Wish {
  const last: Wish = before?.id === id ? before : { id }
  const turned = (page: number) => ({ ...last, page: Math.min(end, Math.max(1, page)) })
  if (act === 'pause') return { ...last, isPaused: true }
  if (act === 'set') return last
  if (playing || PASSING.includes(name)) return { id }
  if (act === 'turn' || act === 'look') return turned(number)
  const steps = { next: 1, previous: -1, hurry: QUICK }[act as string]
  const from = last.page ?? (isCalm ? place : undefined)
  return steps && from !== undefined ? turned(from + steps) : { id }
}

/** What is wrong on a surface while nobody does anything. */
function faultsOn(show: PlayedShow, surface: MaterialSurface): string[] {
  const { root, stages, idOf, nameOf, shownOn, pictureOn } = show
  const [shown, bar, picture] = [shownOn(surface), stages.barOn(surface), pictureOn(surface)]
  const [page, name] = [pageOf(shown), nameOf(shown?.materialId)]
  const faults: string[] = []
  if (shown && (name === 'nothing' || !idOf(name as MaterialName))) faults.push('shows what was removed')
  if (bar && bar.materialId !== shown?.materialId) faults.push(`shows the ${name} over the bar of the ${nameOf(bar.materialId)}`)
  else if (bar && page !== undefined && bar.place !== page)
    faults.push(`shows page ${page} of the ${name}, its bar says ${bar.place}`)
  else if (bar && bar.playing !== (shown?.playing === true))
    faults.push(`has a bar that says ${bar.playing ? 'playing' : 'paused'}`)
  else if (!bar && page !== undefined && name !== 'live show') faults.push(`has no bar for the ${name}`)
  if (picture !== undefined && picture?.materialId !== shown?.materialId)
    faults.push(`has the ${nameOf(picture?.materialId)} on air, the studio says the ${name}`)
  else if (picture && picture.kind !== 'pptx' && pageOf(picture) !== page)
    faults.push(`has page ${pageOf(picture)} on air, the studio says ${page}`)
  for (const part of partsOf(shown)) {
    const owner = { pdf: root.need('pdfs'), 'pptx-static': root.need('presentations') }[part.kind]
    if (owner && !owner.getFrame(String(part.materialId), pageOf(part) ?? 0))
      faults.push(`has lost a picture of the ${nameOf(part.materialId)}`)
  }
  return faults.map((fault) => `${surface} ${fault}`)
}

/** What is still wrong after a while: a show that plays may just be turning. */
async function lastingFaults(show: PlayedShow): Promise<readonly string[]> {
  show.decoders.tellTime()
  await vi.advanceTimersByTimeAsync(100)
  const look = () => SURFACES.flatMap((surface) => faultsOn(show, surface))
  let faults = look()
  for (let again = 0; again < 12 && faults.length > 0; again += 1) {
    await vi.advanceTimersByTimeAsync(37)
    const now = look()
    faults = faults.filter((fault) => now.includes(fault))
  }
  return faults
}

/** Pictures of a show that plays follow one another, and others stand. */
async function faultsInTime({ shownOn, nameOf, intervalOf }: PlayedShow): Promise<readonly string[]> {
  const before = SURFACES.map(shownOn)
  const pages = SURFACES.map(() => new Set<unknown>())
  for (let tenth = 0; tenth < 32; tenth += 1) {
    await vi.advanceTimersByTimeAsync(100)
    SURFACES.forEach((surface, index) => pages[index]?.add(pageOf(shownOn(surface))))
  }
  return SURFACES.flatMap((surface, index) => {
    const shown = before[index]
    const seen = pages[index]?.size ?? 0
    if (!shown || pageOf(shown) === undefined || shown.kind === 'pptx') return []
    const isQuick = intervalOf(shown.materialId) < 1000
    if (!shown.playing && seen > 1) return [`the ${nameOf(shown.materialId)} on ${surface} turns its pages though it is paused`]
    return shown.playing && isQuick && seen === 1 ? [`the ${nameOf(shown.materialId)} on ${surface} plays and never turns`] : []
  })
}

/** What stands everywhere, in words. */
const tellStages = ({ shownOn, nameOf, overlaysOf }: PlayedShow): readonly string[] => [
  ...SURFACES.map((surface) => {
    const parts = partsOf(shownOn(surface)).filter(({ kind }) => kind !== 'pptx')
    return `${surface} with ${parts.map((part) => [nameOf(part.materialId), pageOf(part)].join(' ')).join(' and ') || 'nothing'}`
  }),
  ...(['main', 'stream'] as const).map(
    (desk) =>
      `the overlays of ${desk} with "${overlaysOf(desk)
        .map((layer) => layer?.text)
        .join()}"`,
  ),
]

/** What is stored comes back the same. A live show waits until its operator prepares it. */
async function faultsAfterReopening(show: PlayedShow): Promise<readonly string[]> {
  const { stages, shownOn } = show
  for (const surface of SURFACES) if (stages.barOn(surface)?.playing) await settled(stages.press(surface, 'pause'))
  const isWaiting = SURFACES.map((surface) => partsOf(shownOn(surface)).some(({ kind }) => kind === 'pptx'))
  const before = tellStages(show)
  await settled(show.reopen())
  const now = tellStages(show)
  return before.flatMap((told, index) =>
    told === now[index] || isWaiting[index] ? [] : [`the project was saved having ${told}, and opened having ${now[index]}`],
  )
}

/** What is kept for nobody. */
function faultsBehind({ files, decks, idOf }: PlayedShow): string[] {
  const count = (kind: string) =>
    Object.entries(FILES).filter(([name, [own]]) => own === kind && idOf(name as MaterialName)).length
  return [
    ...(files.open.size > count('pdf') ? ['a document is kept open that nobody has'] : []),
    ...(decks.sessions.size > count('presentation') ? ['a deck is kept open that nobody has'] : []),
  ]
}

async function faultsAfter(steps: readonly Step[]): Promise<readonly string[]> {
  vi.useFakeTimers({ now: 0 })
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const show = await openPlayedShow()
  const { stages, pace, idOf, nameOf, shownOn } = show
  const report: string[] = []
  const jobs: (readonly [string, Promise<unknown>])[] = []
  const wishes = new Map<MaterialSurface, Wish>()
  /** Scenes that are being changed: what is pressed meanwhile may mean what goes or what comes. */
  const changing: MaterialSurface[] = []
  /** What he has written last in each slot. */
  const texts = new Map<string, readonly [Desk, number, string | null]>()
  let pressed: MaterialSurface | undefined
  let unanswered = 0

  for (const step of steps) {
    const { act, desk, isLive, stays, after } = step
    const isPress = PRESSES.includes(act)
    const own = isPress && stays && pressed ? pressed : surfacesOf(desk)[isLive ? 1 : 0]
    const surface = !isPress || stages.barOn(own) ? own : SURFACES.find(stages.barOn)
    if (!surface || !idOf(step.material)) continue
    if (isPress) pressed = surface
    pace.set(step.pace)
    const bar = stages.barOn(surface)
    const isWriting = act === 'write' || act === 'wipe'
    const touched = isPress || isWriting ? [] : SCENES.includes(act) ? surfacesOf(desk) : SURFACES
    for (const one of touched) wishes.delete(one)
    if (isWriting) {
      const slot = slotOf(step.number)
      texts.set(`${overlaid(desk)} ${slot}`, [desk, slot, act === 'write' ? String(step.number) : null])
    }
    if (act === 'reopen') texts.clear()
    changing.push(...touched)
    if (isPress && bar && !changing.includes(surface))
      wishes.set(surface, wishAfter(step, bar, nameOf(bar.materialId), unanswered === 0, wishes.get(surface)))

    const [sentence, run] = doing(show, step, surface)
    report.push(`${(Date.now() / 1000).toFixed(2)} s: ${sentence}, ${after}`)
    unanswered += 1
    const job = (async () => run())()
      .catch((error: unknown) => void report.push(`    ${sentence}: ${errorMessage(error)}`))
      .finally(() => {
        unanswered -= 1
        if (act === 'reopen') texts.clear()
        for (const one of touched) {
          changing.splice(changing.indexOf(one), 1)
          wishes.delete(one)
        }
      })
    jobs.push([sentence, job])
    // Until he has pressed as often as he wants.
    if (act === 'hurry') await vi.advanceTimersByTimeAsync(QUICK * step.number * 10)
    if (after === 'waits for it') await settled(job)
    if (after === 'waits') await vi.advanceTimersByTimeAsync(step.number > 6 ? step.pace % 1200 : step.pace % 80)
  }

  pace.set(0)
  show.files.switchShare(false)
  const faults: string[] = []
  for (const [sentence, job] of jobs) await settled(job).catch(() => faults.push(`nobody answers "${sentence}"`))
  await vi.advanceTimersByTimeAsync(3000)
  faults.push(...(await lastingFaults(show)))
  for (const [place, [desk, slot, text]] of texts)
    if (show.readOn(desk, slot) !== text)
      faults.push(`overlay ${place} shows "${show.readOn(desk, slot)}", "${text}" was written last`)
  const isTroubled = steps.some(({ act }) => TROUBLES.includes(act))
  if (isTroubled) wishes.clear()
  for (const [surface, { id, page, isPaused }] of wishes) {
    const shown = shownOn(surface)
    if (shown?.materialId !== id) continue
    if (isPaused && shown.playing) faults.push(`the ${nameOf(id)} on ${surface} was paused, and plays`)
    if (page !== undefined && pageOf(shown) !== undefined && !shown.playing && pageOf(shown) !== page)
      faults.push(`page ${page} of the ${nameOf(id)} on ${surface} was asked for last, there stands ${pageOf(shown)}`)
  }
  faults.push(...faultsBehind(show), ...(await faultsInTime(show)))
  if (!isTroubled) faults.push(...(await faultsAfterReopening(show)), ...(await lastingFaults(show)))
  await stages.dispose()
  await settled(show.close()).catch((error: unknown) => faults.push(`the studio can't be closed: ${errorMessage(error)}`))
  log.mockRestore()
  vi.useRealTimers()
  if (process.env['DEBUG_REPORT']) console.info(report.join('\n'))
  return faults.length > 0 ? [...report, ...faults.map((fault) => `-> ${fault}`)] : []
}

test('what the operator sees is what is shown, whatever he did', () => expectNoFault(evening, faultsAfter), PATIENCE_MS)
