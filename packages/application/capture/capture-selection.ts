import type { WindowRegistry } from '#contracts/capture/desktop-windows.ts'
import { readWindowIdentity, type WindowIdentity } from '#contracts/capture/capture-source.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import { isText, ownField, textOf } from '#contracts/core/shape.ts'
import type { BoundSource, CaptureSourceCatalog } from './capture-source-catalog.ts'
import { wakeCaptureBinding } from './wake-capture-binding.ts'

export interface CaptureSelectionOptions {
  readonly catalog: Pick<CaptureSourceCatalog, 'resolveBinding' | 'resolve'>
  readonly registry: Pick<WindowRegistry, 'keepWindowVisible' | 'activateApplication'>
  /** Keeps the studio and its outputs in front while a window of another program comes back. */
  readonly guard: (on: boolean) => void
  /** Whether somebody still waits for the pictures of a capture. */
  readonly isPreparing: (captureId: string) => boolean
}

export interface SelectedCapture {
  readonly id: string
  readonly windowIdentity: WindowIdentity
  /** Only told of a probe: the window is there, and yet its last picture stands. */
  readonly isStill?: boolean
}

/** Chooses what the page's next capture of a display gets. */
export function createCaptureSelection({ catalog, registry, guard, isPreparing }: CaptureSelectionOptions) {
  let selected = ''
  /** Captures for which a window was woken and whose preparation goes on. */
  const waking = new Set<string>()

  function finish(captureId: string): void {
    if (waking.delete(captureId) && waking.size === 0) guard(false)
  }

  async function wake(requestedId: string, source: BoundSource): Promise<BoundSource> {
    waking.add(requestedId)
    guard(true)
    try {
      const awake = await wakeCaptureBinding({ source, catalog, native: registry })
      // It came to the front after the operator had gone on to something else.
      if (waking.size === 0) guard(false)
      return awake
    } catch (error) {
      finish(requestedId)
      throw error
    }
  }

  async function select(request: unknown): Promise<SelectedCapture | null> {
    const captureId = isText(request) ? request : textOf(ownField(request, 'captureId'))
    const probe = ownField(request, 'probe') === true
    const windowIdentity = readWindowIdentity(ownField(request, 'windowIdentity'))
    const bound = await catalog.resolveBinding({ captureId, windowIdentity, probe })
    if (probe)
      return bound && { id: bound.id, windowIdentity: bound.windowIdentity, isStill: bound.systemWindow?.isPainted === false }
    // What is captured already is only woken: the next capture may be waiting for what was chosen before.
    const openedFor = textOf(ownField(request, 'openedFor'))
    if (!openedFor) selected = bound?.id ?? ''
    if (!bound) throw codedError('CAPTURE_SOURCE_UNAVAILABLE', 'CAPTURE_SOURCE_UNAVAILABLE: Выбранное окно больше недоступно.')
    const isAsleep = bound.systemWindow?.onScreen === false && ownField(request, 'background') !== true
    const requestedId = openedFor || captureId || bound.id
    const source = isAsleep && isPreparing(requestedId) ? await wake(requestedId, bound) : bound
    if (!openedFor) selected = source.id
    return { id: source.id, windowIdentity: source.windowIdentity }
  }

  return Object.freeze({
    select,
    /** What the next capture gets; nothing when it is gone, or was never chosen. */
    selectedSource: async () => (selected === '' ? null : catalog.resolve(selected)),
    /** The preparation of a capture has ended, whatever came of it. */
    finish,
  })
}

export type CaptureSelection = ReturnType<typeof createCaptureSelection>
