import { errorCode } from '#contracts/core/coded-error.ts'
import type { ProgramRequest } from '#contracts/scene/program-compositor.ts'
import { createSerialQueue } from '#application/core/serial-queue.ts'
import type { PictureSize } from './direction-program.ts'
import type { ProgramEntry } from './program-entry.ts'

export interface WarmProgramOptions {
  /** Fails when there is no page to spare, and at once when the signal is given. */
  readonly prepare: (request: ProgramRequest, signal: AbortSignal) => Promise<ProgramEntry>
  /** Never fails. */
  readonly close: (entry: ProgramEntry) => Promise<void>
  readonly canvas: () => PictureSize
}

/** What stands still until it is shown, and is drawn by a page. */
const KINDS: readonly string[] = ['image', 'pdf', 'image-folder', 'pptx-static']
const NO_PLACE: readonly (string | undefined)[] = ['COMPOSITION_STAGE_LIMIT', 'NATIVE_PROGRAM_ASSET_LIMIT']

/** The likely next picture, drawn ahead, so that its take need not wait. It gives way to every newer wish at once. */
export function createWarmProgram({ prepare, close, canvas }: WarmProgramOptions) {
  const work = createSerialQueue()
  let warm: { readonly key: string; readonly entry: ProgramEntry } | undefined
  let warming: { readonly key: string; readonly job: Promise<boolean> } | undefined
  /** Of the newest wish: only that one matters. */
  let newest = new AbortController()

  /** Equal for requests that look the same, on whatever surface. */
  function keyOf({ presentation, materialId, metadata }: ProgramRequest): string {
    const { width, height } = canvas()
    const look = presentation && { ...presentation, surfaceId: undefined }
    const picture = look?.kind === 'image-folder' ? { ...look, url: null } : look
    return JSON.stringify([width, height, metadata.projectSession ?? null, materialId, picture])
  }

  async function prepareAhead(request: ProgramRequest, key: string, { signal }: AbortController): Promise<boolean> {
    if (signal.aborted || !request.presentation || !KINDS.includes(request.presentation.kind)) return false
    try {
      const entry = await prepare(request, signal)
      if (signal.aborted) await close(entry)
      else warm = { key, entry }
      return !signal.aborted
    } catch (error) {
      // Nobody misses what was replaced meanwhile.
      if (signal.aborted || NO_PLACE.includes(errorCode(error))) return false
      throw error
    } finally {
      if (!signal.aborted) warming = undefined
    }
  }

  /** Forgets what was drawn ahead, and what is being drawn. */
  async function drop(): Promise<void> {
    newest.abort()
    newest = new AbortController()
    const entry = warm?.entry
    warm = undefined
    warming = undefined
    if (entry) await close(entry)
  }

  return Object.freeze({
    prepare(request: ProgramRequest): Promise<boolean> {
      const key = keyOf(request)
      if (warm?.key === key) return Promise.resolve(true)
      if (warming?.key === key) return warming.job
      const dropped = drop()
      const own = newest
      const job = work.run(async () => {
        await dropped
        return prepareAhead(request, key, own)
      })
      warming = { key, job }
      return job
    },
    /** What is being drawn for this request already: sooner there than anything begun now. */
    pending: (request: ProgramRequest): Promise<boolean> | undefined =>
      warming?.key === keyOf(request) ? warming.job : undefined,
    /** Hands the picture over if it is the one wanted. */
    take(request: ProgramRequest): ProgramEntry | undefined {
      const entry = warm?.key === keyOf(request) ? warm.entry : undefined
      if (entry) warm = undefined
      return entry
    },
    drop,
    whenIdle: work.whenIdle,
  })
}

export type WarmProgram = ReturnType<typeof createWarmProgram>
