import { codedError } from '#contracts/core/coded-error.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import { deepEqual } from '#contracts/core/deep-equal.ts'
import { isLiveMaterialSurface, type MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { Activation } from './decoder-sounding.ts'
import { isAvailable } from './film-loader.ts'
import type { FilmRoles } from './film-roles.ts'
import type { RunningDecoder, RunningDecoders } from './running-decoders.ts'

/** One video of a scene that is to be shown. */
export interface VideoDestination {
  readonly sourceId: string
  readonly surface: MaterialSurface
  readonly playing: boolean
  /** Milliseconds for which it still stands at its beginning. */
  readonly beginsIn?: number
  readonly settings?: Readonly<Record<string, unknown>>
}

/** What a scene makes of one video. */
interface Change {
  readonly decoder: RunningDecoder
  /** Whether the scene shows it. */
  readonly isNamed: boolean
  readonly isLeaving: boolean
  readonly beginsIn: number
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
    if (surfaces) return available.filter((decoder) => isNamed(decoder) || surfaces.includes(decoder.request.surface))
    if (destinations.length > 0 && destinations.every(({ surface }) => isPhysical(surface))) return available.filter(isNamed)
    return available.filter((decoder) => isNamed(decoder) || !isPhysical(decoder.request.surface))
  }

  function changeOf(decoder: RunningDecoder, destination: VideoDestination | undefined): Change {
    const before = roles.activationOf(decoder)
    const role = roles.of(decoder)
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
      : { ...before, active: false, playing: isSeen || (before.playing && roles.playsHidden(decoder)) }
    return { decoder, isNamed: destination !== undefined, isLeaving, beginsIn: destination?.beginsIn ?? 0, before, next }
  }

  async function bring(decoder: RunningDecoder, before: Activation, next: Activation, { force = false } = {}): Promise<void> {
    if (!force && deepEqual(before, next)) return
    const switched = on(decoder, async () => {
      await decoders.configureLoop(decoder, next.settings, force)
      await sounding.apply(decoder, next, { updatePlayback: true })
    })
    if (roles.of(decoder).seeks === 0 || isOnAir(next)) return switched
    // Its file may have fallen silent, and the show does not wait for a film that it leaves: that one stops when it can.
    switched.catch((error: unknown) => isAvailable(decoder) && report(error, { sourceId: decoder.id }))
    await sounding.silence(decoder)
  }

  /** From film to film the hall hears no hole, and the take does not wait for that. */
  function leave({ decoder, next }: Change, followedIn: number): void {
    decoder.leaving = on(decoder, async () => {
      await wait(followedIn + LINGER_MS)
      try {
        await decoders.configureLoop(decoder, next.settings)
        await sounding.apply(decoder, next, { updatePlayback: true })
      } catch (error) {
        // The take is over: what can't be stopped must at least not go on in the hall.
        await sounding.silence(decoder)
        throw error
      }
    }).catch((error: unknown) => {
      if (isAvailable(decoder)) report(error, { sourceId: decoder.id })
    })
  }

  async function bringAll(changes: readonly Change[]): Promise<readonly unknown[]> {
    const outcomes = await Promise.allSettled(changes.map(({ decoder, before, next }) => bring(decoder, before, next)))
    return outcomes.flatMap((outcome, index) => {
      const change = changes[index]
      const counts = change && (change.isNamed || isAvailable(change.decoder))
      return outcome.status === 'rejected' && counts ? [outcome.reason as unknown] : []
    })
  }

  async function takeBack(changes: readonly Change[], failures: readonly unknown[]): Promise<unknown> {
    const outcomes = await Promise.allSettled(
      changes
        .filter(({ decoder }) => isAvailable(decoder))
        .map(({ decoder, before, next }) => bring(decoder, next, before, { force: true })),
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
    const changes = scopeOf(destinations, surfaces).map((decoder) =>
      changeOf(
        decoder,
        destinations.find(({ sourceId }) => sourceId === decoder.id),
      ),
    )
    // The new Program is there before the old one falls silent.
    const beginning = changes.filter(({ before, next }) => isOnProgram(next) && !isOnProgram(before))
    const leaves = ({ decoder, before, next }: Change) =>
      isOnProgram(before) && !isOnProgram(next) && decoder.hasSound && roles.of(decoder).seeks === 0
    const following = [...beginning, ...changes.filter(({ beginsIn }) => beginsIn > 0)].filter(({ decoder }) => decoder.hasSound)
    const leaving = following.length > 0 ? changes.filter(leaves) : []
    const others = changes.filter((change) => !beginning.includes(change) && !leaving.includes(change))

    const failures = [...(await bringAll(beginning))]
    if (failures.length === 0) failures.push(...(await bringAll(others)))
    if (failures.length === 0 && changes.some(({ decoder, isNamed }) => isNamed && !isAvailable(decoder)))
      failures.push(codedError(MISSING, 'Входящий видеоисточник завершился во время переключения.'))
    if (failures.length > 0) throw await takeBack(changes, failures)
    const followedIn = Math.min(...following.map(({ beginsIn }) => beginsIn))
    for (const change of leaving) leave(change, followedIn)

    for (const { decoder, next, isLeaving } of changes) {
      if (!isAvailable(decoder)) continue
      decoder.active = next.active
      roles.of(decoder).isLeaving = isLeaving
      roles.assign(decoder, next)
      decoders.change(decoder, { surface: next.surface })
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
    for (const decoder of scopeOf(wanted, surfaces)) roles.of(decoder).playOrders++
    await decoders.inTurn(() => switchTo(wanted, surfaces))
  }
}
