import { createSerialQueue } from '#application/core/serial-queue.ts'
import { errorCode } from '#contracts/core/coded-error.ts'
import { officeEnded, startOffice, type OfficeCommands, type OfficeProcess } from './office-process.ts'
import { requireOffice } from './office-program.ts'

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
  let isDisposed = false

  async function start(): Promise<OfficeProcess> {
    const started = await startOffice({ office: await requireOffice() })
    office = started
    void started.ended.then(() => (office = undefined))
    return started
  }

  async function print(wish: PrintWish, signal?: AbortSignal): Promise<void> {
    const wasRunning = office !== undefined
    const running = office ?? (await start())
    if (isDisposed) throw officeEnded()
    signal?.throwIfAborted()
    const giveUp = () => void running.end()
    signal?.addEventListener('abort', giveUp)
    try {
      await running.ask('export', wish, { limitMs: PRINT_LIMIT_MS })
    } catch (error) {
      if (errorCode(error) === 'PPTX_OFFICE_TIMEOUT') await running.end()
      if (errorCode(error) !== 'PPTX_OFFICE_ENDED') throw error
      // Until then it would be asked again.
      await running.ended
      // What ends an office that has worked before need not be this deck.
      if (wasRunning && !isDisposed) return await print(wish, signal)
      throw error
    } finally {
      signal?.removeEventListener('abort', giveUp)
    }
  }

  async function takeTurn(wish: PrintWish, signal?: AbortSignal): Promise<void> {
    if (isDisposed) throw officeEnded()
    clearTimeout(idle)
    try {
      await print(wish, signal)
    } finally {
      idle = setTimeout(() => void office?.end(), idleMs).unref()
    }
  }

  return Object.freeze({
    /** A deck that is given up ends the office, which may never get out of its file: others must not wait for that. */
    print: (wish: PrintWish, signal?: AbortSignal): Promise<void> => queue.run(() => takeTurn(wish, signal)),
    async dispose(): Promise<void> {
      isDisposed = true
      await office?.end()
      await queue.whenIdle()
      clearTimeout(idle)
      await office?.end()
    },
  })
}

export type OfficePrinter = ReturnType<typeof createOfficePrinter>
