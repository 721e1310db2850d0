import { deepCopy } from '#contracts/core/deep-copy.ts'
import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'
import type { OverlayLayer } from '#contracts/overlay/overlay-state.ts'
import type { FrameRelay } from '#native/frame-relay/index.ts'
import { createSerialQueue } from '#application/core/serial-queue.ts'
import type { PageCompositor } from '../compositor/page-compositor.ts'
import { createSignal } from '../compositor/signal.ts'
import type { ReportError } from '../frame/safe-report.ts'
import { createPictureRelay, type PictureRelay } from './relay-pictures.ts'

export interface ProgramOverlaysOptions {
  /** A transparent page of the program's size. */
  readonly createPage: () => PageCompositor
  readonly createRelay: () => FrameRelay
  readonly limited: <Result>(code: string, step: () => Promise<Result>) => Promise<Result>
  /** Waits until no take is on its way, and fails when the program has ended. */
  readonly whenCalm: () => Promise<unknown>
  readonly blackProvider: () => FrameProviderHandle
  /** The program has other overlays now: its core needs to know. */
  readonly changed: () => void
  readonly report: ReportError
}

/** Lies over the program and all its overlays. */
export type ProgramCover = OverlayLayer | 'black' | null

interface Host {
  readonly page: PageCompositor
  readonly pictures: PictureRelay
  readonly detach: () => void
  /** Given by the first picture of the list painted last; absent once it came. */
  awaited?: ReturnType<typeof createSignal>
}

/** After this time without a new picture, what the page shows stands still. */
const STILL_AFTER_MS = 250
/** A page that doesn't answer by then must not hold on the program what is hidden. */
const LONGEST_SILENCE_MS = 100
/** After its answer it fades: on a busy machine the first picture of that takes longer. */
const LONGEST_FAREWELL_MS = 250
const WARM_UP_ATTEMPTS = 4

/** Everything that lies over a program: overlays, and above them the cover. One page paints them all. */
export function createProgramOverlays(options: ProgramOverlaysOptions) {
  const { createPage, createRelay, blackProvider, limited, whenCalm, changed, report } = options
  const work = createSerialQueue()
  let newestPage: PageCompositor | undefined
  let opening: Promise<Host> | undefined
  /** Whose picture lies over the program. */
  let painted: Host | undefined
  let layers: readonly OverlayLayer[] = []
  let cover: OverlayLayer | null = null
  let isBlack = false
  /** How often the cover was changed: only the last word counts. */
  let covers = 0
  /** What the callers count, and what the page is told. */
  let revision = 0
  let raster = 0
  let handle: FrameProviderHandle | null = null
  let closed = false
  /** Runs while pictures come. */
  let movement: ReturnType<typeof setTimeout> | undefined

  /** Answers whether this picture is the first after a rest. */
  function keepMoving(): boolean {
    const rested = movement === undefined
    clearTimeout(movement)
    movement = setTimeout(() => {
      movement = undefined
      if (handle !== null) changed()
    }, STILL_AFTER_MS)
    return rested
  }

  async function open(): Promise<Host> {
    const page = createPage()
    newestPage = page
    const pictures = createPictureRelay(createRelay())
    const detach = page.attachNative('native-overlay', async (frame) => {
      const { overlayRevision } = frame.metadata
      const isPainted = overlayRevision === raster && raster > 0 && (await pictures.copy(frame))
      if (!isPainted || overlayRevision !== raster || closed) return
      const { awaited } = host
      const isNew = keepMoving() || awaited !== undefined || handle !== pictures.handle()
      handle = pictures.handle()
      delete host.awaited
      if (isNew) changed()
      awaited?.give()
    })
    const host: Host = { page, pictures, detach }
    page.lost.then(() => forget(host)).catch((error: unknown) => report(error, { operation: 'overlay-renewal' }))
    try {
      await limited('NATIVE_PROGRAM_OVERLAY_START_TIMEOUT', async () => {
        await page.start()
        await page.commit(await page.prepare({ presentation: null, materialId: null, metadata: { sceneRevision: 0 } }))
      })
      return host
    } catch (error) {
      await close(host).catch((failure: unknown) => report(failure, { operation: 'overlay-start-cleanup' }))
      throw error
    }
  }

  async function close({ page, pictures, detach }: Host): Promise<void> {
    detach()
    await pictures.close()
    await limited('NATIVE_PROGRAM_OVERLAY_DISPOSE_TIMEOUT', async () => page.dispose())
  }

  const host = (): Promise<Host> => {
    const own = (opening ??= open())
    own.catch(() => {
      if (opening === own) opening = undefined
    })
    return own
  }

  /** The page ended. What it painted last stays on air until a new page has painted it again. */
  async function forget(lost: Host): Promise<void> {
    if (closed) return
    opening = undefined
    // Its next picture never comes.
    lost.awaited?.give()
    // Whatever can't be loaded is told of when it is painted.
    if (shown().length > 0) await prewarm(shown()).catch(() => undefined)
    try {
      await work.run(async () => {
        if (shown().length === 0) takeOff()
        else if (!closed) await paint()
      })
    } finally {
      await close(lost)
    }
  }

  const shown = () => [...layers, ...(cover ? [cover] : [])]
  const prewarm = async (next: readonly OverlayLayer[]): Promise<boolean> => (await host()).page.prewarmOverlays(next)

  async function paint(): Promise<void> {
    const list = shown()
    if (list.length === 0) return clear()
    const current = await host()
    // The audience has seen them come: on a new page they stand there at once, and fade only when they leave.
    const atOnce = list.map((layer) => ({ ...layer, transitionDuration: 0 }))
    if (painted && painted !== current) await paintOn(current, atOnce)
    painted = current
    await paintOn(current, list)
  }

  async function paintOn(current: Host, list: readonly OverlayLayer[]): Promise<void> {
    raster++
    const awaited = createSignal()
    current.awaited = awaited
    await limited('NATIVE_PROGRAM_OVERLAY_TIMEOUT', async () => {
      await current.page.paintOverlays(list, { revision: raster })
      await awaited.given
    })
  }

  /** Nothing lies over the program any more, whatever pages still have to say. */
  function takeOff(): void {
    raster++
    handle = null
    changed()
  }

  /** The last overlays stay as they are until their page shows how they fade. Nobody waits for that. */
  function clear(): void {
    const last = painted
    painted = undefined
    if (!last) return
    const awaited = createSignal()
    last.awaited = awaited
    const endAfter = (ms: number) => setTimeout(() => last.awaited === awaited && takeOff(), ms).unref()
    const silence = endAfter(LONGEST_SILENCE_MS)
    last.page
      .paintOverlays([], { revision: ++raster })
      .then((isFading) => {
        if (!isFading) return
        clearTimeout(silence)
        endAfter(LONGEST_FAREWELL_MS)
      })
      .catch((error: unknown) => report(error, { operation: 'overlay-clearing' }))
  }

  /** Keeps what was there when the new list can't be painted. */
  function change(apply: () => () => unknown): Promise<boolean> {
    return work.run(async () => {
      await whenCalm()
      const undo = apply()
      try {
        await paint()
        return true
      } catch (error) {
        undo()
        throw error
      }
    })
  }

  const paintCover = (next: OverlayLayer | null): Promise<boolean> =>
    change(() => {
      const before = cover
      cover = deepCopy(next)
      return () => (cover = before)
    })

  function turnBlack(on: boolean): void {
    if (isBlack === on) return
    isBlack = on
    changed()
  }

  /** Black needs no page: it has to come at once, whatever state they are in. */
  async function setCover(next: ProgramCover): Promise<boolean> {
    const own = ++covers
    if (next === 'black') {
      await whenCalm()
      turnBlack(true)
      if (cover) paintCover(null).catch((error: unknown) => report(error, { operation: 'cover-clearing' }))
      return true
    }
    if (next || cover) await paintCover(next)
    if (own === covers) turnBlack(false)
    return true
  }

  return Object.freeze({
    handle: () => (isBlack ? blackProvider() : handle),
    revision: () => revision,
    /** Whether the picture moves: clips, live sources, everything that comes, goes, wanders or is being edited. */
    isLive: () => !isBlack && handle !== null && movement !== undefined,
    async paint(next: readonly OverlayLayer[], wanted: number | undefined): Promise<boolean> {
      return change(() => {
        const before = { layers, revision }
        const target = wanted !== undefined && Number.isSafeInteger(wanted) ? wanted : revision + 1
        layers = deepCopy(next)
        revision = target
        return () => ({ layers, revision } = before)
      })
    },
    setCover,
    prewarm,
    /** Opens the page ahead of its first use. A studio that starts on a busy machine may need a few attempts. */
    async warmUp(): Promise<void> {
      for (let attempt = 0; attempt < WARM_UP_ATTEMPTS && !closed; attempt++) {
        try {
          await host()
          return
        } catch (error) {
          report(error, { operation: 'overlay-prewarm' })
        }
      }
    },
    async dispose(): Promise<void> {
      closed = true
      clearTimeout(movement)
      // One that is still opening ends at once.
      await newestPage?.dispose()
      const current = await opening?.catch(() => undefined)
      if (current) await close(current)
    },
  })
}

export type ProgramOverlays = ReturnType<typeof createProgramOverlays>
