import fc from 'fast-check'
import { test, vi } from 'vitest'
import { errorMessage } from '#contracts/core/coded-error.ts'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import type { StudioDialogRequest, StudioDialogResult } from '../renderer/toolkit/studio-dialog.ts'
import type { PlayedDisk } from './played-desk.ts'
import { startRun, type PlayedPage } from './played-run.ts'
import { createPace, expectNoFault, PATIENCE_MS, sequenceOf, settled } from './sequences.ts'

const operator = vi.hoisted(() => ({ answer: async (_question: StudioDialogRequest): Promise<StudioDialogResult> => false }))
vi.mock('../renderer/toolkit/studio-dialog.ts', () => ({
  showStudioDialog: (_page: Document, question: StudioDialogRequest) => operator.answer(question),
  cancelStudioDialogs() {},
}))

/* What an operator does, what happens to him, and how often. */
const PRESSES = {
  add: [6, 'drops a film'],
  save: [4, 'saves the project'],
  saveAs: [2, 'saves it under a new name'],
  open: [4, 'opens a saved project'],
  create: [2, 'begins a new project'],
} as const
const ENDS = {
  close: [4, 'closes the window'],
  losePage: [4, '(the page ends, and comes back)'],
  endSession: [1, '(the machine is shut down)'],
  kill: [1, '(the studio is killed)'],
} as const
const HABITS = { ...PRESSES, ...ENDS }

const step = fc.record({
  act: fc.oneof(
    ...Object.entries(HABITS).map(([act, [weight]]) => ({ weight, arbitrary: fc.constant(act as keyof typeof HABITS) })),
  ),
  /** Which project he opens. */
  number: fc.nat(3),
  /** To whatever he is asked until his next press. */
  answer: fc.constantFrom('save', 'save', 'discard', 'cancel'),
  pace: fc.nat(10_000),
  wait: fc.constantFrom(200, 700, 700, 10_000),
})
type Step = typeof step extends fc.Arbitrary<infer Value> ? Value : never

/** From what he sees to his next press. */
const REACTION_MS = 200
/** After a change its copy for the next start is on the disk. */
const KEPT_MS = 5_000

interface Film {
  readonly projectId: string | null
  readonly droppedAt: number
  /** He was told that it was not added, or the studio was killed before it could keep it. */
  isExcused?: boolean
}

const filmsOf = (project: ProjectDocument | null): readonly string[] =>
  project?.workspace.materials.map(({ source }) => source.lastKnownPath ?? '') ?? []

/** Sits before one run of the studio after another, and remembers which film he has put into which project. */
async function createOperator() {
  const disk: PlayedDisk = { projects: new Map(), unsavedWork: null }
  const pace = createPace()
  const films = new Map<string, Film>()
  const report: string[] = []
  const faults: string[] = []
  const jobs: { readonly words: string; readonly page: PlayedPage; isDone: boolean }[] = []
  /** Each with the page in which it stands. */
  const questions = new Map<object, unknown>()
  let choice = 0
  let answer: Step['answer'] = 'save'
  let names = 0
  let wasKilled = false

  const say = (words: string) => report.push(`${(Date.now() / 1000).toFixed(2)} s: ${words}`)
  const newName = (kind: string) => `/${kind.replace('.', `-${(names += 1)}.`)}`
  function excuse(isMeant: (name: string, film: Film) => boolean): void {
    for (const [name, film] of films) film.isExcused ||= isMeant(name, film)
  }
  function start() {
    say('starts the studio')
    const opened = () => [...disk.projects.keys()][choice % disk.projects.size] ?? ''
    const savedAs = () => newName('show.lyrstudio2')
    return settled(startRun({ disk, pace, opened, savedAs, onRefused: (film) => excuse((name) => name === film) }))
  }
  let run = await start()

  const saved = () => new Set([...disk.projects.values()].flatMap(filmsOf))
  const openFilms = () => filmsOf(run.root.need('projectCoordinator').snapshot())
  /** Films that the open project has, or is only getting, and that are in no file. */
  function unsaved(): readonly string[] {
    const safe = saved()
    const open = run.page()?.project().projectId
    const expected = [...films.keys()].filter((film) => films.get(film)?.projectId === open)
    return [...expected, ...openFilms()].filter((film) => !safe.has(film))
  }

  operator.answer = async (question) => {
    const { title, notice, filename = '', signal } = question
    const page = run.page()
    // A project that has no file yet is always asked about, and what was saved just before a sudden end may come back as unsaved.
    const isIdle = !notice && !wasKilled && page?.project().location && unsaved().length === 0
    if (isIdle) faults.push(`he is asked "${title}" though nothing would be lost`)
    questions.set(question, page)
    // What is only told goes by itself.
    await new Promise((resolve) => (notice ? signal?.addEventListener('abort', resolve) : setTimeout(resolve, 300)))
    questions.delete(question)
    // A studio that ends takes its questions back.
    if (notice || page?.isOver() || run.isClosing()) return false
    say(`    answers "${title}" with ${answer}`)
    if (answer === 'discard') for (const film of unsaved()) films.delete(film)
    return answer === 'save' ? { action: 'save', name: filename } : answer === 'discard' && 'discard'
  }

  /** The page as soon as he can press something there, and has seen that. */
  async function freePage() {
    let freeFor = 0
    for (let waited = 0; waited < 120_000; waited += 50) {
      if (run.isOver()) run = await start()
      const page = run.page()
      const isFree = page?.isReady() && !run.isClosing() && ![...questions.values()].includes(page)
      freeFor = isFree ? freeFor + 50 : 0
      if (page && freeFor > REACTION_MS) return page
      await vi.advanceTimersByTimeAsync(50)
    }
    throw new Error('the window can never be used again')
  }

  function perform(act: Step['act'], page: PlayedPage): unknown {
    if (act === 'add') {
      const film = newName('film.mp4')
      films.set(film, { projectId: page.project().projectId, droppedAt: Date.now() })
      return page.drop(film)
    }
    if (!(act in ENDS)) return page.press(act as keyof typeof PRESSES as 'save')
    if (act === 'kill') {
      wasKilled = true
      excuse((_, { droppedAt }) => droppedAt > Date.now() - KEPT_MS)
    }
    return run[act as keyof typeof ENDS]()
  }

  async function take(step: Step): Promise<void> {
    const page = step.act in PRESSES || run.isOver() ? await freePage() : run.page()
    if (!page || (step.act === 'open' && disk.projects.size === 0)) return
    choice = step.number
    answer = step.answer
    pace.set(step.pace)
    const words = HABITS[step.act][1]
    say(words)
    const job = { words, page, isDone: false }
    jobs.push(job)
    const end = () => void (job.isDone = true)
    void Promise.resolve(perform(step.act, page)).then(end, end)
    await vi.advanceTimersByTimeAsync(step.wait)
  }

  /** Until nothing is on its way any more. */
  async function rest(): Promise<PlayedPage> {
    pace.set(0)
    answer = 'save'
    for (let waited = 0; waited < 200; waited += 1) {
      const page = await freePage()
      await vi.advanceTimersByTimeAsync(page.isAdding() ? 1_000 : 10_000)
      if (page === run.page() && !page.isOver() && !page.isAdding()) return page
    }
    throw new Error('files are being added for ever')
  }

  function look(): void {
    if (disk.unsavedWork) faults.push('saved work comes back as unsaved')
    for (const [film, { isExcused }] of films) if (!saved().has(film) && !isExcused) faults.push(`${film} is lost`)
    for (const project of disk.projects.values()) {
      const own = filmsOf(project)
      if (new Set(own).size < own.length) faults.push('a film was added twice')
      const strange = own.find((film) => films.has(film) && films.get(film)?.projectId !== project.projectId)
      if (strange) faults.push(`${strange} is in another project`)
    }
  }

  /** In the end everything is saved, the studio closes, and the next day all is as it was. */
  async function finish(): Promise<void> {
    const page = await rest()
    for (const { words, isDone, page: own } of jobs) if (!isDone && !own.isOver()) faults.push(`nobody answers when he ${words}`)
    if (page.project().status === 'busy') faults.push('the header says for ever that something is being done')
    await settled(Promise.resolve(page.press('save')))
    const [before, { location }] = [openFilms(), page.project()]
    run.close()
    for (let waited = 0; waited < 600 && !run.isOver(); waited += 1) await vi.advanceTimersByTimeAsync(100)
    if (!run.isOver()) throw new Error('the studio can not be closed')
    look()
    choice = [...disk.projects.keys()].indexOf(location ?? '')
    const next = await freePage()
    await settled(Promise.resolve(next.press('open')))
    if (String(openFilms()) !== String(before)) faults.push('a project does not come back as it was saved')
  }

  return { take, finish, report, faults, leave: () => run.kill() }
}

async function faultsAfter(steps: readonly Step[]): Promise<readonly string[]> {
  vi.useFakeTimers({ now: 0 })
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const { take, finish, report, faults, leave } = await createOperator()
  try {
    for (const one of steps) await take(one)
    await finish()
  } catch (error) {
    faults.push(errorMessage(error))
  }
  leave()
  log.mockRestore()
  vi.useRealTimers()
  return faults.length > 0 ? [...report, ...faults.map((fault) => `-> ${fault}`)] : []
}

test('what the operator has made is where he left it', () => expectNoFault(sequenceOf(step), faultsAfter), PATIENCE_MS)
