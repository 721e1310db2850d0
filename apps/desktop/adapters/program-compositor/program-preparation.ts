import { codedError } from '#contracts/core/coded-error.ts'
import type { PreparedProgram, ProgramRequest } from '#contracts/scene/program-compositor.ts'
import type { ProgramCore } from '#native/program-compositor/index.ts'
import type { ReportError } from '../frame/safe-report.ts'
import type { Limited } from './asset-hosts.ts'
import type { PictureSize } from './direction-program.ts'
import type { PreparationIntent, PreparationIntents } from './preparation-intents.ts'
import { createEntry, type ProgramEntry } from './program-entry.ts'
import type { ProgramPicture } from './program-picture.ts'
import type { MakeProgramPicture } from './program-pictures.ts'
import { createWarmProgram } from './warm-program.ts'

export interface ProgramPreparationOptions {
  readonly core: Pick<ProgramCore, 'releaseReservation'>
  readonly intents: PreparationIntents
  readonly makePicture: MakeProgramPicture
  readonly blackPicture: () => ProgramPicture
  /** Resolves when the program can show something. */
  readonly open: () => Promise<void>
  readonly canvas: () => PictureSize
  readonly frameRate: () => number
  readonly onAir: () => ProgramEntry | undefined
  readonly limited: Limited
  readonly report: ReportError
}

export interface PreparationWish {
  readonly size?: PictureSize
  /** Not worth waiting for. */
  readonly optional?: boolean
}

/** Besides the one on air: the next picture, and one that is being prepared ahead. */
const MOST_WAITING = 2

/** Makes pictures ready for their take, and lets go of them afterwards. */
export function createProgramPreparation(options: ProgramPreparationOptions) {
  const { core, intents, makePicture, blackPicture, open, canvas, frameRate, onAir, limited, report } = options
  const entries = new Map<number, ProgramEntry>()
  let lastEntry = 0

  const warm = createWarmProgram({
    prepare: (request, signal) => prepareEntry(request, intents.until(signal), { optional: true }),
    close: (entry) => close(entry).catch((error: unknown) => report(error, { operation: 'warm-release' })),
    canvas,
  })

  function close(entry: ProgramEntry): Promise<void> {
    entry.closing ??= (async () => {
      entries.delete(entry.id)
      if (entry.ready) core.releaseReservation(entry.ready.pixels)
      delete entry.ready
      entry.wake()
      await limited('NATIVE_PROGRAM_RELEASE_TIMEOUT', async () => entry.picture.close())
    })()
    return entry.closing
  }

  async function prepareEntry(
    request: ProgramRequest,
    intent: PreparationIntent,
    { size = canvas(), optional = false }: PreparationWish = {},
  ): Promise<ProgramEntry> {
    await intent.step('NATIVE_PROGRAM_START_TIMEOUT', open)
    // What nobody wants any more is on its way out.
    const waiting = [...entries.values()].filter((entry) => entry !== onAir() && entry.intent.isWanted())
    if (waiting.length >= MOST_WAITING) throw codedError('COMPOSITION_STAGE_LIMIT', 'COMPOSITION_STAGE_LIMIT')
    const id = ++lastEntry
    const entry = createEntry(request, { id, size, picture: blackPicture(), intent, status: 'prepared' })
    const { presentation, materialId } = entry
    // From now on it counts among those that wait.
    entries.set(id, entry)
    if (!presentation) return entry
    try {
      const wish = { materialId, presentation, assetToken: `asset-${id}`, size, frameRate: frameRate(), optional }
      entry.picture = await makePicture(wish, intent)
      return entry
    } catch (error) {
      entries.delete(id)
      throw error
    }
  }

  async function prepare(request: ProgramRequest): Promise<PreparedProgram> {
    const intent = intents.ofCommand()
    const pending = warm.pending(request)
    if (pending) await intent.step('NATIVE_PROGRAM_WARM_TIMEOUT', () => pending.catch(() => false))
    const ahead = warm.take(request)
    if (ahead) {
      ahead.metadata = request.metadata
      ahead.intent = intent
    } else void warm.drop()
    const { id, materialId } = ahead ?? (await prepareEntry(request, intent))
    return Object.freeze({ token: String(id), materialId })
  }

  return Object.freeze({
    prepare,
    prepareEntry,
    close,
    prepareAhead: warm.prepare,
    /** Whatever was prepared ahead is of no more use. */
    dropAhead: () => void warm.drop(),
    find: ({ token }: PreparedProgram) => entries.get(Number(token)),
    count: () => entries.size,
    async dispose(): Promise<void> {
      void warm.drop()
      await Promise.all([warm.whenIdle(), ...[...entries.values()].map(close)])
    },
  })
}
