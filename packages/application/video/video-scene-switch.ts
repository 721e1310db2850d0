import { codedError } from '#contracts/core/coded-error.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import { deepEqual } from '#contracts/core/deep-equal.ts'
import { isLiveMaterialSurface, type MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { Activation } from './decoder-sounding.ts'
import type { FilmRoles } from './film-roles.ts'
import { isAvailable, type RunningDecoder, type RunningDecoders } from './running-decoders.ts'

/** One video of a scene that is to be shown. */
export interface VideoDestination {
  readonly sourceId: string
  readonly surface: MaterialSurface
  readonly playing: boolean
  readonly settings?: Readonly<Record<string, unknown>>
}

/** What a scene makes of one video. */
interface Change {
  readonly entry: RunningDecoder
  /** Whether the scene shows it. */
  readonly isNamed: boolean
  readonly isLeaving: boolean
  readonly before: Activation
  readonly next: Activation
}

/** By which a film's beginning may be heard later than the end of the one before it. */
const LINGER_MS = 30

const MISSING = 'NATIVE_VIDEO_SOURCE_MISSING'
const isPhysical = (surface: string) => surface.startsWith('physical-')
const isOnAir = ({ active, surface }: Activation) => active && isLiveMaterialSurface(surface)
const isOnProgram = ({ active, surface, playing }: Activation) => active && surface === 'program' && playing
const wait = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds))

/** Brings every video of a scene to where it belongs, all or none. */
export function createVideoSceneSwitch(decoders: RunningDecoders, roles: FilmRoles) {
  const { find, on, sounding, report } = decoders

  function scopeOf(
    destinations: readonly VideoDestination[],
    surfaces: readonly string[] | undefined,
  ): readonly RunningDecoder[] {
    const named = new Set(destinations.map(({ sourceId }) => sourceId))
    const isNamed = ({ id }: RunningDecoder) => named.has(id)
    const available = decoders.available()
    if (surfaces) return available.filter((entry) => isNamed(entry) || surfaces.includes(entry.request.surface))
    if (destinations.length > 0 && destinations.every(({ surface }) => isPhysical(surface))) return available.filter(isNamed)
    return available.filter((entry) => isNamed(entry) || !isPhysical(entry.request.surface))
  }

  function changeOf(entry: RunningDecoder, destination: VideoDestination | undefined): Change {
    const before = roles.activationOf(entry)
    const role = roles.of(entry)
    const isSeen = before.playing && role.visualReferences > 0
    // A transition still shows it for a while.
    const isLeaving =
      isSeen && (isOnAir(before) || role.isLeaving) && destination !== undefined && !isLiveMaterialSurface(destination.surface)
    const next: Activation = destination
      ? {
          surface: destination.surface,
          active: true,
          playing: destination.playing || isLeaving,
          settings: destination.settings ?? before.settings,
        }
      : { ...before, active: false, playing: isSeen || (before.playing && roles.playsHidden(entry)) }
    return { entry, isNamed: destination !== undefined, isLeaving, before, next }
  }

  async function bring(entry: RunningDecoder, before: Activation, next: Activation, { force = false } = {}): Promise<void> {
    if (!force && deepEqual(before, next)) return
    const switched = on(entry, async () => {
      await decoders.configureLoop(entry, next.settings, force)
      await sounding.apply(entry, next, { updatePlayback: true })
    })
    if (roles.of(entry).seeks === 0 || isOnAir(next)) return switched
    // Its file may have fallen silent, and the show does not wait for a film that it leaves: that one stops when it can.
    switched.catch((error: unknown) => isAvailable(entry) && report(error, { sourceId: entry.id }))
    await sounding.silence(entry)
  }

  /** From film to film the hall hears no hole, and the take does not wait for that. */
  function leave({ entry, next }: Change): void {
    entry.leaving = on(entry, async () => {
      await wait(LINGER_MS)
      try {
        await decoders.configureLoop(entry, next.settings)
        await sounding.apply(entry, next, { updatePlayback: true })
      } catch (error) {
        // The take is over: what can't be stopped must at least not go on in the hall.
        await sounding.silence(entry)
        throw error
      }
    }).catch((error: unknown) => {
      if (isAvailable(entry)) report(error, { sourceId: entry.id })
    })
  }

  async function bringAll(changes: readonly Change[]): Promise<readonly unknown[]> {
    const outcomes = await Promise.allSettled(changes.map(({ entry, before, next }) => bring(entry, before, next)))
    return outcomes.flatMap((outcome, index) => {
      const change = changes[index]
      const counts = change && (change.isNamed || isAvailable(change.entry))
      return outcome.status === 'rejected' && counts ? [outcome.reason as unknown] : []
    })
  }

  async function takeBack(changes: readonly Change[], failures: readonly unknown[]): Promise<unknown> {
    const outcomes = await Promise.allSettled(
      changes
        .filter(({ entry }) => isAvailable(entry))
        .map(({ entry, before, next }) => bring(entry, next, before, { force: true })),
    )
    const problems = outcomes.flatMap((outcome) => (outcome.status === 'rejected' ? [outcome.reason as unknown] : []))
    const [cause] = failures
    if (problems.length > 0) {
      const message = 'Не удалось вернуть прежнее воспроизведение видео и звук.'
      return Object.assign(new AggregateError([...failures, ...problems], message, { cause }), {
        code: 'NATIVE_VIDEO_ACTIVATION_ROLLBACK_FAILED',
      })
    }
    return failures.length === 1 ? cause : new AggregateError(failures, 'Не удалось включить подготовленные видеоисточники.')
  }

  async function switchTo(destinations: readonly VideoDestination[], surfaces?: readonly string[]): Promise<void> {
    if (destinations.some(({ sourceId }) => !isAvailable(find(sourceId))))
      throw codedError(MISSING, 'Подготовленный видеоисточник больше недоступен.')
    const changes = scopeOf(destinations, surfaces).map((entry) =>
      changeOf(
        entry,
        destinations.find(({ sourceId }) => sourceId === entry.id),
      ),
    )
    // The new Program is there before the old one falls silent.
    const beginning = changes.filter(({ before, next }) => isOnProgram(next) && !isOnProgram(before))
    const leaves = ({ entry, before, next }: Change) =>
      isOnProgram(before) && !isOnProgram(next) && entry.hasSound && roles.of(entry).seeks === 0
    const leaving = beginning.some(({ entry }) => entry.hasSound) ? changes.filter(leaves) : []
    const others = changes.filter((change) => !beginning.includes(change) && !leaving.includes(change))

    const failures = [...(await bringAll(beginning))]
    if (failures.length === 0) failures.push(...(await bringAll(others)))
    if (failures.length === 0 && changes.some(({ entry, isNamed }) => isNamed && !isAvailable(entry)))
      failures.push(codedError(MISSING, 'Входящий видеоисточник завершился во время переключения.'))
    if (failures.length > 0) throw await takeBack(changes, failures)
    for (const change of leaving) leave(change)

    for (const { entry, next, isLeaving } of changes) {
      if (!isAvailable(entry)) continue
      entry.active = next.active
      roles.of(entry).isLeaving = isLeaving
      roles.assign(entry, next)
      decoders.change(entry, { surface: next.surface })
    }
  }

  return async function activate(
    destinations: readonly VideoDestination[],
    { surfaces }: { readonly surfaces?: readonly string[] | undefined } = {},
  ): Promise<void> {
    const isList = Array.isArray(destinations)
    if (!isList || new Set(destinations.map(({ sourceId }) => sourceId)).size !== destinations.length)
      throw codedError('NATIVE_VIDEO_ACTIVATION_INVALID', 'Неверный набор видеоисточников.')
    const wanted = deepCopy(destinations)
    for (const entry of scopeOf(wanted, surfaces)) roles.of(entry).playOrders++
    await decoders.inTurn(() => switchTo(wanted, surfaces))
  }
}
