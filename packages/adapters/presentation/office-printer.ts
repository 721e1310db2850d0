import { createSerialQueue } from '#application/core/serial-queue.ts'
import { errorCode } from '#contracts/core/coded-error.ts'
import { officeEnded, startOffice, type OfficeCommands, type OfficeProcess } from './office-process.ts'
import { requireOffice } from './office-program.ts'
import { bringsLetters } from './read-presentation.ts'

const PRINT_LIMIT_MS = 120_000

export type PrintWish = OfficeCommands['export'][0]

/**
 * One office that turns slide shows into PDF files, one after another. Starting it takes longer than printing most decks, so
 * it waits a while for the next one.
 */
export function createOfficePrinter({ idleMs = 5 * 60_000 } = {}) {
  const queue = createSerialQueue()
  let office: OfficeProcess | undefined
  let idle: NodeJS.Timeout | undefined
  const disposal = new AbortController()

  async function start(): Promise<OfficeProcess> {
    const started = await startOffice({ office: await requireOffice() })
    office = started
    void started.ended.then(() => (office = undefined))
    return started
  }

  async function printIn(running: OfficeProcess, wish: PrintWish, signal: AbortSignal): Promise<void> {
    const giveUp = () => void running.end()
    signal.addEventListener('abort', giveUp)
    try {
      await running.ask('export', wish, { limitMs: PRINT_LIMIT_MS })
    } finally {
      signal.removeEventListener('abort', giveUp)
    }
  }

  async function print(wish: PrintWish, signal: AbortSignal): Promise<void> {
    const wasRunning = office !== undefined
    const running = office ?? (await start())
    signal.throwIfAborted()
    try {
      await printIn(running, wish, signal)
    } catch (error) {
      // One that this deck was too much for would refuse the next ones, too.
      await running.end()
      // What ends an office that has worked before need not be this deck.
      if (errorCode(error) === 'PPTX_OFFICE_ENDED' && wasRunning && !disposal.signal.aborted) return await print(wish, signal)
      throw error
    }
  }

  /** The next deck may bring other letters of the same name: this office ends with its own. */
  async function printInOwnLetters(wish: PrintWish, signal: AbortSignal): Promise<void> {
    const own = await startOffice({ office: await requireOffice(), lettersOf: wish.path })
    try {
      signal.throwIfAborted()
      await printIn(own, wish, signal)
    } catch (error) {
      signal.throwIfAborted()
      if (errorCode(error) !== 'PPTX_OFFICE_ENDED') throw error
      // It may be the letters.
      await print(wish, signal)
    } finally {
      await own.end()
    }
  }

  async function takeTurn(printDeck: typeof print, wish: PrintWish, signal: AbortSignal): Promise<void> {
    signal.throwIfAborted()
    clearTimeout(idle)
    try {
      await printDeck(wish, signal)
    } finally {
      idle = setTimeout(() => void office?.end(), idleMs).unref()
    }
  }

  return Object.freeze({
    /** A deck that is given up ends the office, which may never get out of its file: others must not wait for that. */
    async print(wish: PrintWish, signal = disposal.signal): Promise<void> {
      // Outside the queue, as a share may take its time.
      const printDeck = (await bringsLetters(wish.path)) ? printInOwnLetters : print
      await queue.run(() => takeTurn(printDeck, wish, AbortSignal.any([disposal.signal, signal])))
    },
    async dispose(): Promise<void> {
      disposal.abort(officeEnded())
      await queue.whenIdle()
      clearTimeout(idle)
      await office?.end()
    },
  })
}

export type OfficePrinter = ReturnType<typeof createOfficePrinter>
