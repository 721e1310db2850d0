import { codedError } from '#contracts/core/coded-error.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import type { FinalFrameMetadata } from '#contracts/frame/final-frame-metadata.ts'
import type { OutputCover, OutputTransform } from '#contracts/output/output-snapshot.ts'
import type { OverlayState } from '#contracts/overlay/overlay-state.ts'
import { assertDisplayOutputPort } from '#ports/core/port-checks.ts'
import type { DisplayRecord, ProgramRecord } from '#ports/output/display-output.ts'
import type { OutputAdapter } from '#application/output/physical-output.ts'
import type { Channels, Displays, Rectangle, StudioWindow, WindowOptions } from '#platform/shell.ts'
import { isPageMainFrame } from '../lifecycle/is-page-main-frame.ts'
import type { NativeProgramPresenter } from '../program-view/native-program-presenter.ts'
import { listDisplayRecords } from './display-records.ts'

export interface DisplayOutputWindowOptions {
  readonly displays: Pick<Displays, 'all'>
  readonly channels: Pick<Channels, 'on'>
  readonly createWindow: (options: WindowOptions) => StudioWindow
  /** Tells whoever gets it that the program shows a new scene; answers how to end that. */
  readonly attachNative: (
    consumerId: string,
    consume: (frame: { readonly metadata: FinalFrameMetadata }) => unknown,
  ) => () => void
  readonly createPresenter: (window: StudioWindow, displayId: number) => NativeProgramPresenter
  /** The name of this output where its frames come from. */
  readonly consumerId?: string
  /** The window that shows the program has been closed by somebody else. */
  readonly onLost?: () => void
  readonly onError?: (error: unknown) => void
}

interface OutputWindow {
  readonly window: StudioWindow
  readonly presenter: NativeProgramPresenter
  /** Who waits until a revision is shown. */
  readonly waiting: Map<number, (shown: boolean) => void>
  readonly endings: (() => void)[]
  displayId: string
  bounds: Rectangle
}

const FIRST_FRAME_MS = 5_000
/** When another program takes the screen, it may do so several times while it starts. */
const PROTECTION_MS = [80, 180, 350, 700, 1_200, 1_800, 2_600, 4_000, 6_500, 10_000] as const
const FULL_PROTECTION_MS = 15_000
const MOST_LOST_EARLY = 5

const sameBounds = (a: Rectangle, b: Rectangle) => a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height

/** The code is the whole message: the coordinator above says it in the operator's words. */
const failure = (code: string) => codedError(code, code)

/** One output as a real window that covers its display. Its page only says where the picture lies and what covers it. */
export function createDisplayOutputWindowAdapter({
  displays,
  channels,
  createWindow,
  attachNative,
  createPresenter,
  consumerId = 'physical-output',
  onLost = () => {},
  onError = () => {},
}: DisplayOutputWindowOptions) {
  let active: OutputWindow | undefined
  let prepared: OutputWindow | undefined
  let lastRecord: ProgramRecord | undefined
  let cover: OutputCover = 'none'
  let transform: OutputTransform | undefined
  let overlays: OverlayState | undefined
  let protection: readonly NodeJS.Timeout[] = []
  /** Windows that were closed one after the other before they showed anything. */
  let lostEarly = 0

  const live = (entry: OutputWindow | undefined) => (entry && !entry.window.isDestroyed() ? entry : undefined)
  const isPinned = ({ window, bounds }: OutputWindow) => sameBounds(window.bounds(), bounds) && window.isVisible()

  function pin(entry = active): void {
    const current = live(entry)
    if (!current) return
    if (!sameBounds(current.window.bounds(), current.bounds)) current.window.setBounds(current.bounds)
    if (!current.window.isVisible()) current.window.show()
  }

  function sendState({ window: { page } }: OutputWindow): void {
    page.send('lyr2:output:transform', transform)
    if (overlays) page.send('lyr2:output:overlays', overlays)
  }

  /** The surface stays on the screen when the page under it ends; the page comes back to where it was. */
  async function bringPageBack(entry: OutputWindow): Promise<void> {
    await entry.window.page.reload()
    if (!live(entry)) return
    sendState(entry)
    if (entry !== active || !lastRecord) return
    entry.presenter.repeatNotice()
    entry.window.page.send('lyr2:output:presentation', lastRecord)
    entry.window.page.send('lyr2:output:cover', 'none')
  }

  function cancelWaiting({ waiting }: OutputWindow): void {
    for (const settle of [...waiting.values()]) settle(false)
  }

  function listen(entry: OutputWindow): void {
    const { window, presenter, waiting, endings } = entry
    endings.push(
      channels.on('lyr2:output:native-layout', (sender, layout) => {
        if (!isPageMainFrame(sender, window)) return
        try {
          presenter.setLayout(layout)
        } catch (error) {
          onError(error)
        }
      }),
      channels.on('lyr2:output:presented', (sender, revision) => {
        if (isPageMainFrame(sender, window)) waiting.get(Number(revision) || 0)?.(true)
      }),
      window.page.on('render-process-gone', () => void bringPageBack(entry).catch(onError)),
      window.on('closed', () => {
        cancelWaiting(entry)
        // Also one that was only about to be shown, though not without end: maybe none can be opened at all.
        if (entry === active || (entry === prepared && ++lostEarly <= MOST_LOST_EARLY)) onLost()
      }),
    )
  }

  async function dispose(entry = active): Promise<boolean> {
    if (!entry) return true
    if (entry === active) {
      stopProtection()
      active = undefined
    }
    if (entry === prepared) prepared = undefined
    for (const end of entry.endings.splice(0)) end()
    cancelWaiting(entry)
    await entry.presenter.dispose()
    if (!entry.window.isDestroyed()) entry.window.destroy()
    return true
  }

  async function prepare({ display, transform: wanted }: { display: DisplayRecord; transform: OutputTransform }) {
    if (prepared) await dispose(prepared)
    const bounds = { ...display.bounds }
    const window = createWindow({
      page: 'output',
      show: false,
      kiosk: true,
      bounds,
      title: 'ЛИР Vozora — Эфир',
      backgroundColor: '#000000',
      fullscreenable: false,
      pageArguments: ['--lyr2-final-composition', '--lyr2-native-output'],
    })
    const presenter = createPresenter(window, Number(display.id))
    const entry: OutputWindow = { window, presenter, waiting: new Map(), endings: [], displayId: display.id, bounds }
    prepared = entry
    transform = wanted
    listen(entry)
    try {
      await window.page.load()
    } catch (error) {
      await dispose(entry)
      throw error
    }
    sendState(entry)
    return entry
  }

  async function commit(candidate: OutputWindow): Promise<boolean> {
    if (candidate !== prepared || !live(candidate)) throw failure('OUTPUT_CANDIDATE_STALE')
    if (active) await dispose(active)
    prepared = undefined
    active = candidate
    lostEarly = 0
    candidate.endings.push(attachNative(consumerId, candidate.presenter.consume))
    pin()
    return true
  }

  function shown({ waiting }: OutputWindow, revision: number): Promise<boolean> {
    return new Promise((resolve, reject) => {
      const settle = (isShown: boolean) => {
        clearTimeout(limit)
        if (waiting.get(revision) === settle) waiting.delete(revision)
        resolve(isShown)
      }
      const limit = setTimeout(() => {
        if (waiting.get(revision) === settle) waiting.delete(revision)
        reject(failure('OUTPUT_FIRST_FRAME_TIMEOUT'))
      }, FIRST_FRAME_MS)
      waiting.set(revision, settle)
    })
  }

  async function present(record: ProgramRecord): Promise<boolean> {
    const entry = live(active)
    if (!entry) throw failure('OUTPUT_WINDOW_UNAVAILABLE')
    if (!isPinned(entry)) pin(entry)
    lastRecord = deepCopy(record)
    const answer = shown(entry, Number(record.revision) || 0)
    entry.window.page.send('lyr2:output:presentation', record)
    if (!(await answer)) throw failure('OUTPUT_PRESENTATION_CANCELLED')
    if (entry !== active || !live(entry)) throw failure('OUTPUT_CANDIDATE_STALE')
    // The covers of the program lie in the program picture itself.
    entry.window.page.send('lyr2:output:cover', 'none')
    if (!isPinned(entry)) pin(entry)
    return true
  }

  function stopProtection(): void {
    for (const timer of protection) clearTimeout(timer)
    protection = []
  }

  const toWindows = (channel: string, payload: unknown) => {
    for (const entry of [prepared, active]) live(entry)?.window.page.send(channel, payload)
  }

  return assertDisplayOutputPort(
    Object.freeze({
      listDisplays: async () => listDisplayRecords(displays),
      prepare,
      commit,
      present,
      async updateOverlays(state: OverlayState): Promise<boolean> {
        overlays = deepCopy(state)
        toWindows('lyr2:output:overlays', overlays)
        return true
      },
      async setCover(mode: OutputCover): Promise<boolean> {
        cover = mode
        live(active)?.window.page.send('lyr2:output:cover', 'none')
        return true
      },
      async updateTransform(next: OutputTransform): Promise<boolean> {
        transform = next
        toWindows('lyr2:output:transform', next)
        return true
      },
      async retarget(display: DisplayRecord): Promise<boolean> {
        const entry = live(active)
        if (!entry) return false
        entry.displayId = display.id
        entry.bounds = { ...display.bounds }
        // Also where it stands already: the display may be the operator's now.
        entry.window.setBounds(entry.bounds)
        pin(entry)
        entry.presenter.setOutputDisplayId(Number(display.id))
        return true
      },
      protectDuringExternalPrepare(milliseconds = FULL_PROTECTION_MS): boolean {
        stopProtection()
        pin()
        const last = Math.max(1_200, milliseconds || FULL_PROTECTION_MS)
        protection = [...PROTECTION_MS, last].map((delay) => setTimeout(() => pin(), delay).unref())
        return true
      },
      cancelPendingPresentations(): void {
        if (active) cancelWaiting(active)
        if (prepared) dispose(prepared).catch(onError)
      },
      dispose: (entry?: OutputWindow) => dispose(entry),
      diagnostics: () => ({
        activeDisplayId: active?.displayId ?? '',
        preparedDisplayId: prepared?.displayId ?? '',
        lastRevision: lastRecord?.revision ?? 0,
        window: live(active) && { bounds: active?.window.bounds(), presenter: active?.presenter.diagnostics() },
        cover,
        transform,
      }),
    }),
  ) satisfies OutputAdapter
}
