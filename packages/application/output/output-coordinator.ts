import { codedError, errorMessage } from '#contracts/core/coded-error.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import { isOneOf } from '#contracts/core/shape.ts'
import { toNumber } from '#contracts/core/to-number.ts'
import { isPhysicalOutputDisplay } from '#contracts/output/directions.ts'
import type { OutputWindowEvent, OutputWindowEventType } from '#contracts/output/output-event.ts'
import {
  isShowing,
  type OutputCover,
  type OutputState,
  type OutputTransform,
  type OutputWindowSnapshot,
} from '#contracts/output/output-snapshot.ts'
import { normalizeOutputTransform } from '#contracts/output/output-transform.ts'
import type { OverlayState } from '#contracts/overlay/overlay-state.ts'
import { assertDisplayOutputPort } from '#ports/core/port-checks.ts'
import type { DisplayOutputPort, DisplayRecord, ProgramRecord } from '#ports/output/display-output.ts'
import { createPublisher } from '../core/publisher.ts'
import { createSerialQueue } from '../core/serial-queue.ts'

export interface OutputCoordinatorOptions<Candidate> {
  readonly adapter: DisplayOutputPort<Candidate>
  /** Milliseconds since 1970. */
  readonly now?: () => number
  /** Only the display that was asked for may be used; otherwise another one takes its place when it is missing. */
  readonly strictTarget?: boolean
  /** Runs once a display was found and before its window opens. */
  readonly beforeAttach?: (() => Promise<unknown>) | undefined
}

export const isOutputCover = isOneOf(['none', 'blackout', 'calibration'] as const)

/**
 * The life of one output window on one display. Work runs in the order it was asked for; whoever attaches or detaches
 * makes everything older give up at its next step, so that nobody waits behind a window that does not answer.
 */
export function createOutputCoordinator<Candidate>({
  adapter,
  now = Date.now,
  strictTarget = false,
  beforeAttach,
}: OutputCoordinatorOptions<Candidate>) {
  assertDisplayOutputPort(adapter)
  const events = createPublisher<OutputWindowEvent>()
  const work = createSerialQueue()

  let state: OutputState = 'detached'
  let displayId = ''
  let revision = 0
  let cover: OutputCover = 'none'
  let transform: OutputTransform = normalizeOutputTransform()
  let wanted = false
  let preferredDisplayId = ''
  let generation = 0
  let overlays: OverlayState | undefined
  let sendingOverlays: Promise<boolean> | undefined

  const snapshot = (): OutputWindowSnapshot =>
    Object.freeze({ state, displayId, revision, cover, transform, wanted, preferredDisplayId, updatedAt: now() })

  function tell(type: OutputWindowEventType, fields: Partial<OutputWindowEvent> = {}): OutputWindowSnapshot {
    const current = snapshot()
    events.publish({ ...fields, type, snapshot: current })
    return current
  }

  function lose(reason: string, message?: string): OutputWindowSnapshot {
    displayId = ''
    revision = 0
    state = 'lost'
    return tell('output.display.lost.v1', { reason, ...(message !== undefined && { message }) })
  }

  function targetAmong(displays: readonly DisplayRecord[]): DisplayRecord | undefined {
    const asked = displays.find((display) => String(display.id) === preferredDisplayId)
    if (asked && isPhysicalOutputDisplay(asked, { allowPrimary: true })) return asked
    return strictTarget ? undefined : displays.find((display) => isPhysicalOutputDisplay(display))
  }

  async function openWindow(target: DisplayRecord, own: number): Promise<OutputWindowSnapshot> {
    let candidate: Candidate | undefined
    try {
      candidate = await adapter.prepare({ display: target, transform })
      if (own === generation) await adapter.commit(candidate)
      if (own !== generation) {
        await adapter.dispose(candidate)
        state = 'detached'
        return snapshot()
      }
      displayId = String(target.id)
      if (overlays) await adapter.updateOverlays?.(overlays)
      state = 'ready'
      return tell('output.display.ready.v1')
    } catch (error) {
      if (candidate !== undefined) await adapter.dispose(candidate).catch(() => undefined)
      return lose('attach-failed', errorMessage(error))
    }
  }

  async function attachTo(own: number, known?: readonly DisplayRecord[]): Promise<OutputWindowSnapshot> {
    if (own !== generation || !wanted) return snapshot()
    const displays = known ?? (await adapter.listDisplays())
    if (own !== generation) return snapshot()
    const target = targetAmong(displays)
    if (target && String(target.id) === displayId && isShowing(state)) return snapshot()

    if (displayId !== '' || (state !== 'detached' && state !== 'lost')) await adapter.dispose()
    displayId = ''
    revision = 0
    state = 'attaching'
    tell('output.display.attaching.v1')
    if (!target) return lose('display-unavailable')
    try {
      await beforeAttach?.()
    } catch (error) {
      lose('audio-unavailable')
      throw error
    }
    return own === generation && wanted ? openWindow(target, own) : snapshot()
  }

  async function attach(wantedDisplayId?: string | null): Promise<OutputWindowSnapshot> {
    wanted = true
    preferredDisplayId = wantedDisplayId || preferredDisplayId
    const own = ++generation
    return work.run(() => attachTo(own))
  }

  async function present(record: ProgramRecord): Promise<boolean> {
    const own = generation
    return work.run(async () => {
      const next = toNumber(record.revision) || 0
      if (own !== generation || displayId === '' || !isShowing(state) || next <= revision) return false
      try {
        await adapter.present(record)
      } catch (error) {
        if (own !== generation) return false
        throw error
      }
      if (own !== generation) return false
      revision = next
      state = 'presenting'
      tell('output.revision.presented.v1', { revision })
      return true
    })
  }

  async function sendNewestOverlays(): Promise<boolean> {
    let sent: OverlayState | undefined
    try {
      while (displayId !== '' && overlays && sent !== overlays) {
        sent = overlays
        if (!adapter.updateOverlays) return false
        await adapter.updateOverlays(sent)
      }
      return sent !== undefined
    } finally {
      sendingOverlays = undefined
    }
  }

  /** However fast they change, at most one sending waits, and it takes the newest. */
  async function updateOverlays(next: OverlayState): Promise<boolean> {
    overlays = deepCopy(next)
    sendingOverlays ??= work.run(sendNewestOverlays)
    return sendingOverlays
  }

  async function setCover(mode: OutputCover): Promise<OutputWindowSnapshot> {
    return work.run(async () => {
      if (!isOutputCover(mode)) throw codedError('OUTPUT_COVER_INVALID', 'Неверный режим перекрытия.')
      await adapter.setCover(mode)
      cover = mode
      return tell('output.cover.changed.v1', { cover })
    })
  }

  async function updateTransform(partial: unknown): Promise<OutputWindowSnapshot> {
    return work.run(async () => {
      const next = normalizeOutputTransform({ ...transform, ...(partial as object) })
      await adapter.updateTransform(next)
      transform = next
      return tell('output.transform.changed.v1')
    })
  }

  async function detach({ preserveIntent = false } = {}): Promise<OutputWindowSnapshot> {
    generation++
    adapter.cancelPendingPresentations?.()
    if (!preserveIntent) {
      wanted = false
      preferredDisplayId = ''
    }
    return work.run(async () => {
      if (state === 'detached') return snapshot()
      state = 'detaching'
      tell('output.display.detaching.v1')
      await adapter.setCover('none')
      await adapter.dispose()
      displayId = ''
      revision = 0
      cover = 'none'
      state = 'detached'
      return tell('output.display.detached.v1')
    })
  }

  async function reconcileDisplays(reason = 'display-change'): Promise<OutputWindowSnapshot> {
    return work.run(async () => {
      const own = generation
      const displays = await adapter.listDisplays({ ensureExtended: false })
      if (own !== generation) return snapshot()
      const current = displays.find((display) => String(display.id) === displayId)
      // Whoever is on air stays there, though monitors may lie on each other for a moment while they are plugged in.
      if (current && isShowing(state)) {
        const hasWindow = (await adapter.retarget?.(current)) !== false
        if (hasWindow) return tell('output.display.metrics.v1', { reason })
      }
      if (displayId !== '') {
        await adapter.dispose()
        lose(reason)
      }
      return wanted ? attachTo(own, displays) : snapshot()
    })
  }

  return Object.freeze({
    attach,
    present,
    updateOverlays,
    setCover,
    updateTransform,
    detach,
    reconcileDisplays,
    snapshot,
    subscribe: events.subscribe,
  })
}

export type OutputCoordinator = ReturnType<typeof createOutputCoordinator>
