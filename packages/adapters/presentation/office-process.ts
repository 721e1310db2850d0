import { execFile, spawn } from 'node:child_process'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'
import { codedError } from '#contracts/core/coded-error.ts'
import { deckFaults } from '#contracts/presentation/deck-faults.ts'
import { createWorkFolder } from '../files/work-folder.ts'
import type { OfficeProgram } from './office-program.ts'

/** Offices that were killed together with everything around them leave folders of this name. */
export const OFFICE_WORK_FOLDERS = 'lyr2-office-'

/** Steers the office from inside. The build puts it beside the main process, with the scripts that it is made of. */
const SCRIPT = fileURLToPath(new URL('./office.py', import.meta.url))
const LETTERS_SCRIPT = fileURLToPath(new URL('./brought_letters.py', import.meta.url))
/** Python would keep copies of them there. */
const WITHOUT_COPIES = '-B'

const START_LIMIT_MS = 60_000
const END_LIMIT_MS = 5_000
const LETTERS_LIMIT_MS = 10_000
/** A deck made to swell its reader must not take the memory of the show. */
const MAX_UNSEEN_BYTES = 4 * 1024 ** 3

export interface OfficeOptions {
  readonly office: OfficeProgram
  /** Where its windows stand. Without one it works unseen, and behind everything that the studio does itself. */
  readonly display?: string
  readonly environment?: Readonly<Record<string, string>>
  /** A deck that brings letters along. Others may bring different ones of the same name: this office is for no other deck. */
  readonly lettersOf?: string | undefined
}

/** What the office can be asked, and what it answers. */
export interface OfficeCommands {
  /** Writes all slides into a PDF file, one a page, hidden ones too. With `links` its readers can follow them. */
  export: [ask: { readonly path: string; readonly pdf: string; readonly links?: boolean }, answer: { readonly slides: number }]
  /** Only a deck that is opened this way can be shown. */
  open: [ask: { readonly path: string }, answer: { readonly slides: number }]
  start: [ask: object, answer: ShowState]
  state: [ask: object, answer: ShowState]
  /** Slides are counted from 1. Without a number it is the one with which the show begins. */
  go: [ask: { readonly slide?: number | undefined }, answer: ShowState]
  next: [ask: object, answer: ShowState]
  previous: [ask: object, answer: ShowState]
  /** Whether anybody sees the show. */
  audience: [ask: { readonly present: boolean }, answer: ShowState]
  pause: [ask: object, answer: ShowState]
  resume: [ask: object, answer: ShowState]
}

export interface ShowState {
  readonly slide: number
}

const REFUSALS = {
  damaged: (cause: unknown) => deckFaults.damaged('PPTX_PACKAGE_INVALID', cause),
  password: deckFaults.locked,
  failed: (cause: unknown) => codedError('PPTX_OFFICE_FAILED', 'LibreOffice Impress не справился с презентацией.', { cause }),
}

interface Turn {
  readonly resolve: (answer: never) => void
  readonly reject: (error: Error) => void
}

type Line =
  | { readonly event: 'ready'; readonly pid: number }
  | { readonly id: number; readonly error?: keyof typeof REFUSALS; readonly message?: string }

export const officeEnded = (lastWords = '') =>
  lastWords.includes('No space left on device')
    ? codedError('ENOSPC', 'ENOSPC: no space left on device', { cause: lastWords })
    : codedError('PPTX_OFFICE_ENDED', 'LibreOffice Impress неожиданно завершился.', { cause: lastWords })

function environmentOf({ display, environment }: OfficeOptions, folder: string): NodeJS.ProcessEnv {
  const { LC_ALL, LC_CTYPE, LANG, ...inherited } = process.env
  // It reads the names of files by the letters of the locale.
  const letters = [LC_ALL, LC_CTYPE, LANG].find((value) => value !== undefined && value !== '')
  const locale = letters !== undefined && /utf-?8/i.test(letters) ? { LC_ALL, LC_CTYPE, LANG } : { LC_ALL: 'C.UTF-8' }
  const window = { DISPLAY: display, SAL_USE_VCLPLUGIN: 'gtk3', GDK_BACKEND: 'x11', GDK_RENDERING: 'image', NO_AT_BRIDGE: '1' }
  // Unseen it works on one thread at a time, and each would keep memory for itself.
  const looks = display === undefined ? { SAL_USE_VCLPLUGIN: 'svp', MALLOC_ARENA_MAX: '1' } : window
  return { ...inherited, ...locale, TMPDIR: folder, ...looks, ...environment }
}

/** Starts an office of its own, which ends with the studio, however that ends. It does one thing after another. */
export async function startOffice(options: OfficeOptions) {
  const { office, display, lettersOf } = options
  const folder = await createWorkFolder(OFFICE_WORK_FOLDERS)
  if (lettersOf !== undefined) {
    const order = [WITHOUT_COPIES, LETTERS_SCRIPT, lettersOf, join(folder, 'letters')]
    // Without them its texts come in others.
    await promisify(execFile)(office.python, order, { timeout: LETTERS_LIMIT_MS, killSignal: 'SIGKILL' }).catch(() => undefined)
  }
  const isSeen = display !== undefined
  const bounds = isSeen ? [] : ['nice', '-n', '5', 'prlimit', `--data=${MAX_UNSEEN_BYTES}`]
  const script = [office.python, WITHOUT_COPIES, SCRIPT, office.program, folder]
  const [command = '', ...args] = [...bounds, ...script, ...(isSeen ? [] : ['--headless'])]
  const child = spawn(command, args, {
    stdio: ['pipe', 'pipe', 'pipe'],
    env: environmentOf(options, folder),
    // A group of its own: what the office starts ends with it, and a key that interrupts a terminal doesn't reach it.
    detached: true,
  })
  const turns = new Map<number, Turn>()
  let lastNumber = 0
  let lastWords = ''
  let isOver = false
  child.stderr.setEncoding('utf8').on('data', (text: string) => (lastWords = (lastWords + text).slice(-2_000)))
  // When it can't be reached any more, its end is told next.
  child.stdin.on('error', () => undefined)

  const ended = new Promise<void>((resolve) => {
    function finish(): void {
      isOver = true
      for (const { reject } of turns.values()) reject(officeEnded(lastWords))
      turns.clear()
      // The script has done it already, unless it was killed itself.
      rm(folder, { recursive: true, force: true }).then(resolve, resolve)
    }
    child.once('close', finish)
    child.on('error', () => child.pid === undefined && finish())
  })

  const ready = new Promise<number>((resolve, reject) => {
    void ended.then(() => reject(officeEnded(lastWords)))
    createInterface({ input: child.stdout }).on('line', (text) => {
      const line = JSON.parse(text) as Line
      if ('event' in line) return resolve(line.pid)
      const turn = turns.get(line.id)
      turns.delete(line.id)
      if (line.error === undefined) return turn?.resolve(line as never)
      turn?.reject(REFUSALS[line.error](line.message))
    })
  })

  /** Ends the office at once, whatever it does. */
  async function end(): Promise<void> {
    child.stdin.end()
    const limit = setTimeout(() => child.kill('SIGKILL'), END_LIMIT_MS)
    await ended
    clearTimeout(limit)
  }

  async function ask<Name extends keyof OfficeCommands>(
    name: Name,
    values: OfficeCommands[Name][0],
    { limitMs }: { readonly limitMs: number },
  ): Promise<OfficeCommands[Name][1]> {
    if (isOver) throw officeEnded()
    const id = ++lastNumber
    const limit = AbortSignal.timeout(limitMs)
    try {
      return await new Promise((resolve, reject) => {
        turns.set(id, { resolve, reject })
        limit.addEventListener('abort', () => reject(codedError('PPTX_OFFICE_TIMEOUT', 'LibreOffice Impress не отвечает.')))
        child.stdin.write(`${JSON.stringify({ id, do: name, ...values })}\n`)
      })
    } finally {
      turns.delete(id)
    }
  }

  const startLimit = setTimeout(() => void end(), START_LIMIT_MS)
  try {
    /** Of the office itself, not of its script: sound and windows belong to it. */
    const processId = await ready
    return Object.freeze({ processId, ask, end, ended })
  } finally {
    clearTimeout(startLimit)
  }
}

export type OfficeProcess = Awaited<ReturnType<typeof startOffice>>
