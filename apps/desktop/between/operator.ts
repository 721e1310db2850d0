import fc from 'fast-check'
import { vi } from 'vitest'
import { errorMessage } from '#contracts/core/coded-error.ts'
import type { MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import { DESKS, FILES, MATERIALS, pageOf, SURFACES, surfacesOf } from './played-show.ts'
import type { MaterialName, Overlaid, PlayedShow } from './played-show.ts'
import type { Bar, Desk } from './played-stages.ts'
import { sequenceOf, settled } from './sequences.ts'

/* What an operator does, and how often. */
const SCENES = { show: 6, choose: 5, take: 5 }
const PRESSES = { next: 10, hurry: 9, previous: 3, play: 4, pause: 4, restart: 1, turn: 5, look: 2, set: 4 }
const WRITING = { write: 1.5, wipe: 1 }
const PROJECT = { compose: 1, prepare: 1, remove: 0.5, mirror: 0.5, reopen: 0.5 }
/* What happens to him. Nobody has to wonder then that something did not come. */
const TROUBLES = { saved: 1, damaged: 1, unread: 1, silent: 1, closed: 0.5, undrawn: 0.5 }

const QUIET = { ...SCENES, ...PRESSES, ...WRITING, ...PROJECT }
const HABITS = { ...QUIET, ...TROUBLES }
type Act = keyof typeof HABITS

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
const overlaidOf = (desk: Desk): Overlaid => (desk === 'stream' ? 'stream' : 'main')
/** As often as somebody presses a button who is in a hurry. */
const QUICK = 3

/** Each act takes of it what it needs. */
export interface Step {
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

const stepOf = (habits: Partial<typeof HABITS>): fc.Arbitrary<Step> =>
  fc.record({
    act: fc.oneof(...Object.entries(habits).map(([act, often]) => ({ weight: often * 2, arbitrary: fc.constant(act as Act) }))),
    desk: fc.constantFrom('main', 'main', 'physical-1', 'stream', ...DESKS),
    isLive: fc.constantFrom(true, true, false),
    stays: fc.constantFrom(true, true, false),
    material: fc.constantFrom('short document', 'long document', 'photos', 'deck', ...MATERIALS),
    number: fc.integer({ min: 1, max: 8 }),
    pace: fc.nat(10_000),
    after: fc.constantFrom('waits for it', 'waits', 'goes on'),
  })
/** Every other evening goes without trouble: then the operator must get all that he asks for. */
export const evening = fc.oneof(sequenceOf(stepOf(QUIET)), sequenceOf(stepOf(HABITS)))

export const isTrouble = ({ act }: Step): boolean => act in TROUBLES

/** What he has asked for last under a stage. */
interface Wish {
  readonly id: string
  readonly page?: number
  readonly isPaused?: boolean
  /** He has pressed "play". Until that is answered its bar doesn't say so. */
  readonly plays?: boolean
}

/** Sits before the studio, writes down what he does, and remembers what he has asked for. */
export function createOperator(show: PlayedShow) {
  const { stages, bridge, files, decks, idOf, nameOf } = show
  const report: string[] = []
  const jobs: (readonly [sentence: string, job: Promise<unknown>])[] = []
  const wishes = new Map<MaterialSurface, Wish>()
  const texts = new Map<Overlaid, string | null>()
  /** Scenes that are being changed: what is pressed meanwhile may mean what goes or what comes. */
  const changing: MaterialSurface[] = []
  /** Surfaces under which he has pressed something that is not answered yet. */
  const pressing: MaterialSurface[] = []
  /** Where he pressed something in the very moment in which something else came. */
  const hasty = new Set<MaterialSurface>()
  let pressed: MaterialSurface | undefined
  let unanswered = 0

  async function hurry(surface: MaterialSurface, pauseMs: number): Promise<void> {
    const presses: Promise<unknown>[] = []
    for (let count = 0; count < QUICK; count += 1) {
      presses.push(stages.press(surface, 'next').catch(() => {}))
      await new Promise((resolve) => setTimeout(resolve, pauseMs))
    }
    await Promise.all(presses)
  }

  /** A step in words, and as it is done. */
  function doing({ act, desk, material, number }: Step, surface: MaterialSurface): readonly [string, () => unknown] {
    const id = idOf(material) ?? ''
    const bar = stages.barOn(surface)
    const page = Math.min(number, bar?.end ?? 1)
    const other = MATERIALS[number] ?? material
    const setting = SETTINGS[number - 1] ?? {}
    const [file, failing] = [
      FILES[number % 2 ? 'short document' : 'long document'][1],
      material === 'composition' ? 'logo' : material,
    ]
    const over = overlaidOf(desk)
    switch (act) {
      case 'choose':
        return [`chooses the ${material} on ${desk}`, () => stages.choose(desk, id)]
      case 'take':
        return [`takes on ${desk}`, () => stages.take(desk, number % 3 ? undefined : { type: 'dissolve', durationMs: 250 })]
      case 'show':
        return [`chooses and takes the ${material} on ${desk}`, () => stages.choose(desk, id).then(() => stages.take(desk))]
      case 'hurry':
        return [`presses next ${QUICK} times under ${surface}, quickly`, () => hurry(surface, number * 10)]
      case 'turn':
        return [`moves the slider under ${surface} to ${page}`, () => stages.turnTo(surface, page)]
      case 'look':
        return [`looks through the pages with the slider under ${surface}, up to ${page}`, () => stages.lookUpTo(surface, page)]
      case 'set':
        return [
          `sets the ${nameOf(bar?.materialId)} to ${JSON.stringify(setting)}`,
          () => stages.materials.update(bar?.materialId ?? '', setting),
        ]
      case 'write':
        return [`writes "${number}" over ${over}`, () => show.write(over, String(number))]
      case 'wipe':
        return [`hides what is written over ${over}`, () => show.write(over, null)]
      case 'compose':
        return [`puts the ${other} over the ${material} in the composition`, () => show.compose(material, other)]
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
        return [`(the file of the ${failing} can't be read once)`, () => files.failNext(FILES[failing][1])]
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

  /** Only what has one plain meaning: a show that plays turns meanwhile, and some steps are no whole page. */
  function wishAfter({ act, number }: Step, { materialId: id, place, end, playing }: Bar, surface: MaterialSurface): Wish {
    const before = wishes.get(surface)
    const last: Wish = before?.id === id ? before : { id }
    const turned = (page: number) => ({ ...last, page: Math.min(end, Math.max(1, page)) })
    // A live show is one, wherever it stands. Of a song its player knows, and nobody listens here.
    if (['live show', 'song'].includes(nameOf(id))) return { id }
    if (act === 'pause') return { ...last, isPaused: true }
    if (act === 'set') return last
    const plays = playing || act === 'play' || (last.plays === true && unanswered > 0)
    if (plays || nameOf(id) === 'deck with hidden slides') return { id, plays }
    if (act === 'turn' || act === 'look') return turned(number)
    // After a hasty press the next one may still go on from there.
    const from = last.page ?? (unanswered === 0 && !hasty.has(surface) ? place : undefined)
    const pages = { next: 1, previous: -1, hurry: QUICK }[act as string]
    return pages && from !== undefined ? turned(from + pages) : { id }
  }

  async function take(step: Step): Promise<void> {
    const { act, desk, number, pace, after } = step
    const isPress = act in PRESSES
    const own = isPress && step.stays && pressed ? pressed : surfacesOf(desk)[step.isLive ? 1 : 0]
    const surface = !isPress || stages.barOn(own) ? own : SURFACES.find(stages.barOn)
    if (!surface || !idOf(step.material)) return
    // When the last of several quick presses fails, the picture may be one page ahead of the bar.
    if (act === 'undrawn' && pressing.length > 0) return
    const bar = stages.barOn(surface)
    const touched = isPress || act in WRITING ? [] : act in SCENES ? surfacesOf(desk) : SURFACES
    const forget = () => {
      for (const one of touched) wishes.delete(one)
      if (act === 'reopen') texts.clear()
    }
    forget()
    const [busy, places] = isPress ? [pressing, [surface]] : [changing, touched]
    busy.push(...places)
    for (const one of touched) if (pressing.includes(one)) hasty.add(one)
    if (act in WRITING) texts.set(overlaidOf(desk), act === 'write' ? String(number) : null)
    if (isPress) pressed = surface
    if (isPress && changing.includes(surface)) hasty.add(surface)
    else if (isPress && bar) wishes.set(surface, wishAfter(step, bar, surface))

    show.pace.set(pace)
    const [sentence, run] = doing(step, surface)
    report.push(`${(Date.now() / 1000).toFixed(2)} s: ${sentence}, ${after}`)
    unanswered += 1
    const job = (async () => run())()
      .catch((error: unknown) => void report.push(`    ${sentence}: ${errorMessage(error)}`))
      .finally(() => {
        unanswered -= 1
        for (const one of places) busy.splice(busy.indexOf(one), 1)
        forget()
      })
    jobs.push([sentence, job])
    // Until he has pressed as often as he wants.
    if (act === 'hurry') await vi.advanceTimersByTimeAsync(QUICK * number * 10)
    if (after === 'waits for it') await settled(job)
    if (after === 'waits') await vi.advanceTimersByTimeAsync(number > 6 ? pace % 1200 : pace % 80)
  }

  /** Waits until everything has answered and stands still, and tells what never did. */
  async function rest(): Promise<readonly string[]> {
    show.pace.set(0)
    files.switchShare(false)
    const faults: string[] = []
    for (const [sentence, job] of jobs) await settled(job).catch(() => faults.push(`nobody answers "${sentence}"`))
    await vi.advanceTimersByTimeAsync(3000)
    return faults
  }

  /** What he does not have, though he asked for it last. */
  function missed(): readonly string[] {
    const faults = [...texts].flatMap(([over, text]) =>
      show.readOver(over) === text
        ? []
        : [`over ${over} stands ${show.readOver(over) ?? 'nothing'}, and should stand ${text ?? 'nothing'}`],
    )
    for (const [surface, { id, page, isPaused }] of wishes) {
      const shown = show.shownOn(surface)
      if (shown?.materialId !== id) continue
      const now = pageOf(shown)
      if (isPaused && shown.playing) faults.push(`the ${nameOf(id)} on ${surface} was paused, and plays`)
      if (page !== undefined && now !== undefined && !shown.playing && now !== page)
        faults.push(`page ${page} of the ${nameOf(id)} on ${surface} was asked for last, there stands ${now}`)
    }
    return faults
  }

  return { report, hasty, take, rest, missed }
}
