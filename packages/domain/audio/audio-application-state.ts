/*
 * Turns what is captured now, the stored policy and the mixer's state into the row an operator
 * reads for one application. The captured entry is looked up first: one that a material or the
 * screen capture manages shows its own routes and locks the row, any other row shows the policy's.
 * Status texts are then picked by precedence, and a reason for silence is added only to what is
 * connected without an error. A separate comparison tells whether the routes held under a claim
 * differ from the wanted ones. Nothing is kept between calls.
 */
import { AUDIO_DESTINATIONS } from '#contracts/audio/audio-destination.ts'
import type { AudioGraphState } from '#contracts/audio/audio-graph-state.ts'
import type { ProcessAudioRecord } from '#contracts/audio/process-audio-state.ts'
import { ownEntry } from '#contracts/core/shape.ts'
import {
  applicationRouteSelection,
  selectionOf,
  type ApplicationPolicy,
  type ApplicationRoutes,
  type ApplicationSelection,
  type PresentedApplication,
} from './audio-applications.ts'
import { isApplicationSendEnabled } from './audio-sends.ts'

/** What is captured now of one family of processes. */
export type CapturedApplication = Pick<
  ProcessAudioRecord,
  'sourceId' | 'bus' | 'enabled' | 'error' | 'routes' | 'suppressionHeld'
> & {
  readonly processes: readonly { readonly pid: number; readonly startedAt: string; readonly ownerCoalitionId?: string }[]
  /** A material brings the sound along. */
  readonly automatic?: boolean
  readonly managedByScreen?: boolean
  /** By their claims. */
  readonly manualRoutes?: Readonly<Record<string, Partial<ApplicationRoutes>>>
}

/** What names the operator's own routes for an application: one of its processes. */
export const manualClaimId = ({ pid, startedAt = '' }: Pick<PresentedApplication, 'pid' | 'startedAt'>) =>
  `manual:${pid}:${startedAt}`
export const isManualClaim = (claimId: string) => claimId.startsWith('manual:')

export interface ApplicationRow {
  readonly routes: ApplicationRoutes
  readonly isEditable: boolean
  readonly status: readonly string[]
}

/**
 * A bus that is missing here is shown by its raw id.
 */
const BUS_NAMES: Readonly<Record<string, string>> = {
  capture: 'Захват',
  material: 'Материалы',
  auxiliary: 'Приложение',
  microphone: 'Микрофон',
}
const SENT_NOWHERE = 'Маршрут выключен в матрице'

/** Where it is heard once the matrix has had its say. */
export function effectiveApplicationRoutes(policy: ApplicationPolicy | undefined, state: AudioGraphState): ApplicationSelection {
  const { routes } = applicationRouteSelection(policy)
  // A route stays on only if policy and matrix both allow it, so `enabled` turns false once the
  // matrix blocks every wanted route.
  return selectionOf((id) => routes[id] && isApplicationSendEnabled(state, id))
}

export function capturedEntry(
  { pid, startedAt, isSafariOwner, ownerCoalitionId }: PresentedApplication,
  entries: readonly CapturedApplication[],
): CapturedApplication | undefined {
  // A pid can be reused, so the start time has to match too. Processes run for Safari match by
  // coalition instead, as the captured process may be another one than the listed.
  const isSame = (process: CapturedApplication['processes'][number]) =>
    (startedAt !== undefined && process.pid === pid && process.startedAt === startedAt) ||
    (isSafariOwner && ownerCoalitionId !== undefined && process.ownerCoalitionId === ownerCoalitionId)
  return entries.find(({ processes }) => processes.some(isSame))
}

/**
 * The first match wins, so the order of the lines is the precedence.
 */
function mainStatus(entry: CapturedApplication | undefined, isWanted: boolean): string {
  if (entry?.managedByScreen) return 'Звук входит в захват всего экрана · Шина «Захват»'
  if (entry?.error) return `Ошибка: ${entry.error}`
  if (entry?.automatic) return `Управляется материалом · Шина «${BUS_NAMES[entry.bus] ?? entry.bus}»`
  if (entry?.enabled) return 'Подключено'
  return isWanted ? 'Ожидание подключения' : 'Выключено'
}

/** Why something that is captured can't be heard all the same. */
function silence({ bus, routes }: CapturedApplication, state: AudioGraphState): string | undefined {
  const isSilent = (id: keyof AudioGraphState['buses']) => {
    const { muted, enabled, level } = state.buses[id]
    return muted || !enabled || level === 0
  }
  // Only the first cause found is told, from the widest to the narrowest: a silent master makes
  // the state of the bus irrelevant.
  if (isSilent('master')) return '· Мастер выключен'
  if (isSilent(bus)) return '· Шина заглушена'
  const { air } = state.routes
  return routes.air && (!air.enabled || !air.buses[bus]) ? '· Выход в зал выключен в матрице' : undefined
}

/** How one application stands, in the operator's words. */
export function audioApplicationState(
  application: PresentedApplication,
  entries: readonly CapturedApplication[],
  policy: ApplicationPolicy | undefined,
  state: AudioGraphState,
): ApplicationRow {
  const selection = applicationRouteSelection(policy)
  const entry = capturedEntry(application, entries)
  const isAutomatic = entry?.automatic === true || entry?.managedByScreen === true
  const isOn = entry?.enabled === true && !entry.error
  // A managed row shows the routes in force, whatever the policy says, and a missing route counts
  // as off.
  const routes = isAutomatic ? selectionOf((id) => ownEntry(entry.routes, id) === true).routes : selection.routes
  // Waiting for a connection would mislead when the matrix passes none of the wanted routes. This
  // text replaces the others, even that of an error.
  if (selection.enabled && !isAutomatic && !isOn && !effectiveApplicationRoutes(policy, state).enabled)
    return { routes, isEditable: true, status: [SENT_NOWHERE] }
  // The screen capture and errors have a main text of their own, so neither needs this addition.
  const isHeldBack = isAutomatic && !isOn && !entry.managedByScreen && !entry.error
  const more = [isHeldBack ? '· Звук выключен' : undefined, isOn ? silence(entry, state) : undefined]
  return {
    routes,
    isEditable: !isAutomatic,
    status: [mainStatus(entry, selection.enabled), ...more.filter((text) => text !== undefined)],
  }
}

/** Whether an application has to be told anew where it is heard. */
export function hasOtherRoutes(entry: CapturedApplication | undefined, claim: string, wanted: ApplicationSelection): boolean {
  const present = ownEntry(entry?.manualRoutes ?? {}, claim)
  // Nothing held under the claim equals all routes off, so only a wish for at least one calls for
  // a change.
  if (!present) return wanted.enabled
  return AUDIO_DESTINATIONS.some((id) => (present[id] === true) !== wanted.routes[id])
}
