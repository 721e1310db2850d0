import { normalizeBrowserUrl } from '#contracts/browser/browser-address.ts'
import { BROWSER_CHROME_HEIGHT, BROWSER_SLOTS, browserNameOf, type BrowserRequest } from '#contracts/browser/managed-browser.ts'
import type { BrowserPage, CaptureSourceEntry } from '#contracts/capture/capture-source.ts'
import type { DesktopScreen } from '#contracts/capture/desktop-windows.ts'
import { codedError, errorMessage } from '#contracts/core/coded-error.ts'
import { isFilledText, ownField, textOf } from '#contracts/core/shape.ts'
import type { BrowserStart, ChildProgram } from '#ports/browser/browser-process.ts'
import { createOperationBoundary } from '../core/operation-boundary.ts'

/** The pages of a browser as something to capture. */
export interface ManagedBrowserSource extends CaptureSourceEntry {
  readonly kind: 'browser'
  readonly browserSlot: number
  /** Where the studio last sent it. Where somebody went from there does not matter. */
  readonly browserUrl: string
  readonly captureTopInset: number
}

export interface ManagedBrowsersOptions {
  readonly start: (wish: BrowserStart) => ChildProgram
  /** The pages that stand on a stage, a display or the stream, also in compositions and as overlays. */
  readonly shownPages: () => readonly BrowserPage[]
  readonly listWindows: () => Promise<readonly DesktopScreen[]>
  readonly readyMs?: number
  readonly report: (line: string, detail: unknown) => void
}

export interface OpenedBrowser {
  readonly ok: true
  readonly source: ManagedBrowserSource
  readonly reused?: true
}

interface Slot {
  readonly slotId: number
  readonly child: ChildProgram
  /** Where the studio last sent it, and whose page that is: the other browser's, if that has to keep what it shows. */
  page: BrowserPage
  source: ManagedBrowserSource | undefined
  /** Until it ends, the window still shows the page before, or none. */
  loading: Promise<void> | undefined
  arriving?: Promise<unknown>
  /** Until the page comes that it was started with, its window is empty. */
  isNew: boolean
  opening: Promise<OpenedBrowser> | undefined
  closing: Promise<{ readonly ok: true; readonly closed: true }> | undefined
}

const SOURCE_MS = 12_000
const LOOK_EVERY_MS = 250
/** So long after its arrival a page can be seen, though parts of it may load for much longer. */
const DRAWING_MS = 1_500
/** After the polite request: when it is asked to end, when it is ended, and when nobody waits any longer. */
const CLOSING_STAGES = { terminate: 3_000, kill: 3_800, giveUp: 4_400 } as const
const WINDOW_ID = /^window:\d+:\d+$/

const cancelled = () => codedError('MANAGED_BROWSER_CANCELLED', 'Подготовка браузера отменена.')
const pause = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds))

/** Up to two browsers, each a process of its own, whose pages the studio shows. */
export function createManagedBrowsers({ start, shownPages, listWindows, readyMs = 15_000, report }: ManagedBrowsersOptions) {
  const slots = new Map<number, Slot>()
  const looks = createOperationBoundary({ timeoutMs: SOURCE_MS })
  let listing: Promise<readonly DesktopScreen[]> | undefined

  const isCurrent = (slot: Slot) => slots.get(slot.slotId) === slot

  /** Both slots may look for their windows at once: one list serves them. */
  function windows(): Promise<readonly DesktopScreen[]> {
    listing ??= listWindows().finally(() => (listing = undefined))
    return listing
  }

  async function lookForWindow(id: string, signal: AbortSignal): Promise<DesktopScreen | undefined> {
    while (!signal.aborted) {
      await pause(LOOK_EVERY_MS)
      const found = (await windows()).find((window) => window.id === id)
      if (found) return found
    }
    return undefined
  }

  async function findSource(sourceId: string, slotId: number): Promise<ManagedBrowserSource> {
    const found = await looks.run(({ signal }) => lookForWindow(sourceId, signal), {
      code: 'MANAGED_BROWSER_SOURCE_TIMEOUT',
      message: 'Окно браузера не появилось в списке источников.',
    })
    return {
      id: sourceId,
      kind: 'browser',
      name: browserNameOf(slotId),
      ownerName: 'ЛИР Vozora',
      displayId: found?.displayId ?? '',
      thumbnailUrl: found?.thumbnailUrl ?? '',
      browserSlot: slotId,
      browserUrl: '',
      captureTopInset: BROWSER_CHROME_HEIGHT,
    }
  }

  /** The id of its window. Nothing when it ends before, or takes too long. */
  function whenReady({ child }: Slot): Promise<string | undefined> {
    return new Promise((resolve) => {
      const timer = setTimeout(resolve, readyMs)
      const ends = [
        child.on('message', (message) => {
          const sourceId = ownField(message, 'sourceId')
          if (ownField(message, 'type') === 'ready' && isFilledText(sourceId) && WINDOW_ID.test(sourceId)) settle(sourceId)
        }),
        child.on('exit', () => settle()),
        child.on('error', () => settle()),
      ]
      function settle(sourceId?: string): void {
        clearTimeout(timer)
        for (const end of ends) end()
        resolve(sourceId)
      }
    })
  }

  function load(slot: Slot, url: string): void {
    const { child } = slot
    let arrive = () => {}
    const arrived = new Promise<void>((resolve) => (arrive = resolve))
    const loading = new Promise<void>((resolve) => {
      const ends = [
        child.on('message', (message) => {
          if (ownField(message, 'url') !== url) return
          if (ownField(message, 'type') === 'arrived') arrive()
          if (ownField(message, 'type') === 'loaded') settle()
        }),
        child.on('exit', () => settle()),
      ]
      function settle(): void {
        for (const end of ends) end()
        if (slot.loading === loading) slot.loading = undefined
        resolve()
      }
    })
    slot.loading = loading
    slot.arriving = Promise.race([loading, arrived.then(() => pause(DRAWING_MS))])
  }

  async function prepare(slot: Slot, browserUrl: string): Promise<OpenedBrowser> {
    const ready = whenReady(slot)
    try {
      if (!slot.child.isConnected()) throw cancelled()
      slot.child.send({ type: 'initial-navigation' })
      const sourceId = await ready
      if (sourceId === undefined) throw new Error('Браузер не запустился.')
      const found = await findSource(sourceId, slot.slotId)
      if (!isCurrent(slot) || slot.child.hasEnded()) throw cancelled()
      slot.source = { ...found, browserUrl }
      return { ok: true, source: slot.source }
    } catch (error) {
      if (isCurrent(slot)) await close(slot.slotId)
      throw error
    }
  }

  function begin(slotId: number, page: BrowserPage): Promise<OpenedBrowser> {
    const url = page.browserUrl
    const child = start({ url, slotId })
    const slot: Slot = {
      slotId,
      child,
      page,
      source: undefined,
      loading: undefined,
      isNew: true,
      opening: undefined,
      closing: undefined,
    }
    slots.set(slotId, slot)
    load(slot, url)
    child.on('error', (error) => report('[LYR2 MANAGED BROWSER START FAILED]', errorMessage(error)))
    child.on('exit', () => {
      if (isCurrent(slot)) slots.delete(slotId)
    })
    slot.opening = prepare(slot, url)
    return slot.opening
  }

  const running = (slotId: number): Slot | undefined => {
    const slot = slots.get(slotId)
    return slot && !slot.child.hasEnded() ? slot : undefined
  }

  /** Both may have begun at the same address: that alone doesn't make it the same page. Slot 0 stands for any. */
  const shows = ({ slotId, page }: Slot, { browserSlot, browserUrl }: BrowserPage): boolean =>
    page.browserUrl === browserUrl && [0, slotId, page.browserSlot].includes(browserSlot)

  /** Its own browser, or the other one if that took the page because the own one had to keep what it shows. */
  const slotShowing = (page: BrowserPage): number | undefined =>
    [page.browserSlot, ...BROWSER_SLOTS].find((slotId) => {
      const slot = running(slotId)
      return slot && shows(slot, page)
    })

  /** A new page never takes the place of one that somebody sees. */
  function chooseSlot(asked: number | undefined): number {
    const shown = new Set(shownPages().map(slotShowing))
    const closed = BROWSER_SLOTS.filter((slotId) => !slots.has(slotId))
    const slotId = [...(asked ? [asked] : []), ...closed, ...BROWSER_SLOTS].find((id) => !shown.has(id))
    if (slotId !== undefined) return slotId
    const message = 'Страницы обоих браузеров сейчас на экранах. Сначала уберите одну из них.'
    throw codedError('MANAGED_BROWSERS_SHOWN', message)
  }

  async function open(request: unknown): Promise<OpenedBrowser> {
    const url = normalizeBrowserUrl(textOf(ownField(request, 'url')))
    const asked = BROWSER_SLOTS.find((id) => id === ownField(request, 'slotId'))
    const isReused = ownField(request, 'reuse') === true
    const present = isReused ? slotShowing({ browserSlot: asked ?? 0, browserUrl: url }) : undefined
    const slotId = present ?? chooseSlot(asked)
    const slot = slots.get(slotId)
    if (slot?.closing) {
      await slot.closing
      return open(request)
    }
    const page = { browserSlot: asked ?? slotId, browserUrl: url }
    if (!slot || slot.child.hasEnded()) return begin(slotId, page)
    await slot.opening
    if (!isCurrent(slot) || !slot.source) throw cancelled()
    if (!isReused || !shows(slot, page)) {
      load(slot, url)
      slot.child.send({ type: ownField(request, 'addAsTab') === true ? 'tab-add' : 'navigate', url })
      slot.page = page
      slot.isNew = false
      slot.source = { ...slot.source, browserUrl: url }
    }
    return { ok: true, source: slot.source, reused: true }
  }

  /** First asks, then insists. */
  function whenEnded({ child }: Slot): Promise<void> {
    return new Promise((resolve, reject) => {
      const timers = [
        setTimeout(() => child.signal('SIGTERM'), CLOSING_STAGES.terminate),
        setTimeout(() => child.signal('SIGKILL'), CLOSING_STAGES.kill),
        setTimeout(() => settle(new Error('MANAGED_BROWSER_SHUTDOWN_TIMEOUT')), CLOSING_STAGES.giveUp),
      ]
      const end = child.on('exit', () => settle())
      function settle(error?: Error): void {
        timers.forEach(clearTimeout)
        end()
        if (error && !child.hasEnded()) reject(error)
        else resolve()
      }
      if (child.hasEnded()) return settle()
      if (child.isConnected()) child.send({ type: 'shutdown' }, () => child.signal('SIGTERM'))
      else child.signal('SIGTERM')
    })
  }

  async function close(slotId: unknown): Promise<{ readonly ok: true; readonly closed: boolean }> {
    const slot = slots.get(Number(slotId))
    if (!slot) return { ok: true, closed: false }
    slot.closing ??= whenEnded(slot).then(
      () => {
        if (isCurrent(slot)) slots.delete(slot.slotId)
        return { ok: true, closed: true }
      },
      (error: unknown) => {
        // Whoever tries again later begins anew.
        slot.closing = undefined
        throw error
      },
    )
    return slot.closing
  }

  return Object.freeze({
    open,
    close,
    /** The browser that a material has, or would get. */
    slotOf: (page: BrowserPage): number => slotShowing(page) ?? page.browserSlot,
    /** What a slot shows now; nothing while it starts or when it is closed. */
    source: (slotId: number): ManagedBrowserSource | undefined => running(slotId)?.source,
    /** Ends when a slot shows the page that it was sent to last; nothing when it does so already. */
    loading: (slotId: number): Promise<void> | undefined => running(slotId)?.loading,
    /**
     * Ends when the audience may see the page that a slot was sent to last. Beside other layers an empty window does no harm, and a
     * server that says nothing must not keep those off the air.
     */
    arriving(slotId: number, isLayer = false): Promise<unknown> | undefined {
      const slot = running(slotId)
      return isLayer && slot?.isNew ? undefined : slot?.arriving
    },
    /** Its process and all that it started make its sound. */
    processId: (slotId: number): number => running(slotId)?.child.pid ?? 0,
    openSlots: (): readonly number[] => [...slots.keys()],
    /** False when nobody is there to hear it. */
    tell(slotId: number, message: BrowserRequest): boolean {
      const slot = running(slotId)
      if (!slot?.child.isConnected()) return false
      slot.child.send(message)
      return true
    },
  })
}

export type ManagedBrowsers = ReturnType<typeof createManagedBrowsers>
