import { codedError } from '#contracts/core/coded-error.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import { deepEqual } from '#contracts/core/deep-equal.ts'
import type { ResourceLease } from '#contracts/core/envelopes.ts'
import { toNumber } from '#contracts/core/to-number.ts'
import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'
import { isFileSilence } from '#contracts/material/file-silence.ts'
import { isLiveMaterialSurface, isMaterialSurface, type MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { ClipStatus } from '#contracts/video/decoder-protocol.ts'
import type { VideoSourceRequest } from '#ports/video/decoder-process.ts'
import { createSerialQueue } from '../core/serial-queue.ts'
import type { Activation } from './decoder-sounding.ts'
import {
  createRunningDecoders,
  isAvailable,
  type RunningDecoder,
  type RunningDecodersOptions,
  type Size,
} from './running-decoders.ts'
import { loopProperties } from './video-loops.ts'

export type { VideoClock, VideoFailureContext } from './running-decoders.ts'

type Settings = Readonly<Record<string, unknown>>

/** One video of a scene that is to be shown. */
export interface VideoDestination {
  readonly sourceId: string
  readonly surface: MaterialSurface
  readonly playing: boolean
  readonly settings?: Settings
}

export interface VideoControl {
  readonly position?: number
  readonly playing?: boolean
  /** Those that change. */
  readonly settings?: Settings
}

export interface NativeVideoSourceOwnerOptions extends RunningDecodersOptions {
  readonly renderBoundsForSurface?: (surface: MaterialSurface) => Size
}

/** What the scenes have made of a decoder. */
interface Role {
  /** Under way or in line. */
  seeks: number
  /** How often somebody has said whether it is to play: only the newest counts, however long a seek before it takes. */
  playOrders: number
  activation: Activation | undefined
  usedInScene: boolean
  /** Pictures that hold it, but for those of Previews. */
  visualReferences: number
  /** It stands on Preview again, and moves only for a picture of it that is still on air. */
  isLeaving: boolean
}

const isOnAir = ({ active, surface }: Activation) => active && isLiveMaterialSurface(surface)
const isOnProgram = ({ active, surface, playing }: Activation) => active && surface === 'program' && playing

/** What a scene makes of one video. */
interface Change {
  readonly entry: RunningDecoder
  /** Whether the scene shows it. */
  readonly isNamed: boolean
  readonly isLeaving: boolean
  readonly before: Activation
  readonly next: Activation
}

const FULL_HD: Size = { width: 1920, height: 1080 }
const SAME_POSITION = 0.0001
/** By which a film's beginning may be heard later than the end of the one before it. */
const LINGER_MS = 30

const DISPOSED = 'NATIVE_VIDEO_DISPOSED'
const MISSING = 'NATIVE_VIDEO_SOURCE_MISSING'
const isPhysical = (surface: string) => surface.startsWith('physical-')
const isStream = (surface: string) => surface.startsWith('stream-')
const isMain = (surface: string) => surface === 'preview' || surface === 'program'
const wait = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds))

/** As large as it is shown, never larger than it is. */
function fitInto({ width, height }: Size, bounds: Size): Size {
  const factor = Math.min(1, bounds.width / width, bounds.height / height)
  const even = (length: number) => Math.max(2, Math.round((length * factor) / 2) * 2)
  return { width: even(width), height: even(height) }
}

/**
 * Gives every video of a scene its decoder. A running one is shared by all who want the same, and goes over from Preview to
 * Program in a take.
 */
export function createNativeVideoSourceOwner({
  renderBoundsForSurface = () => FULL_HD,
  ...options
}: NativeVideoSourceOwnerOptions) {
  const { audio, assertReadable = async () => {} } = options
  const decoders = createRunningDecoders(options)
  const { find, on, sounding, report, assertOpen, isClosed } = decoders
  const roles = new WeakMap<RunningDecoder, Role>()
  const activations = createSerialQueue()
  let warmEpoch = 0
  let disposing: Promise<void> | undefined

  function roleOf(entry: RunningDecoder): Role {
    const known = roles.get(entry)
    if (known) return known
    const role = { seeks: 0, playOrders: 0, activation: undefined, usedInScene: false, visualReferences: 0, isLeaving: false }
    roles.set(entry, role)
    return role
  }

  const playsHidden = (entry: RunningDecoder) => roleOf(entry).activation?.settings['pauseOnHide'] === false

  function assign(entry: RunningDecoder, activation: Activation): void {
    const role = roleOf(entry)
    role.activation = activation
    role.usedInScene ||= activation.active
    if (playsHidden(entry)) entry.whenIdle = activation.playing ? 'plays' : 'rests'
    else entry.whenIdle = role.usedInScene ? 'ends' : 'rests'
  }

  /** One scene at a time for all of them. */
  function inTurn<Result>(step: () => Promise<Result>): Promise<Result> {
    return activations.run(() => {
      assertOpen()
      return step()
    })
  }

  /** The decoder of another surface that goes on playing on the new one. */
  async function handOver(request: VideoSourceRequest, size: Size): Promise<RunningDecoder | undefined> {
    const { reuseSourceId = '', reuseAtPosition = false } = request
    const entry = find(reuseSourceId)
    if (!isAvailable(entry)) return undefined
    // The film's range, its footage or its file may just have been changed: that takes another decoder.
    const isSame =
      (['materialId', 'location', 'version', 'trimPreview', 'revision', 'trimStart', 'trimEnd'] as const).every(
        (field) => entry.request[field] === request[field],
      ) &&
      isStream(entry.request.surface) === isStream(request.surface) &&
      (deepEqual(entry.size, size) || (isMain(entry.request.surface) && isMain(request.surface)))
    const lacksSound = request.hasAudio && audio && isLiveMaterialSurface(request.surface) && !entry.hasSound
    if (!isSame || lacksSound) return undefined
    if (reuseAtPosition) {
      const { state } = entry
      const stands =
        state?.ready && state.paused && !state.seekPending && Math.abs(state['time-pos'] - request.position) <= SAME_POSITION
      if (isLiveMaterialSurface(entry.request.surface) || roleOf(entry).activation?.playing || !stands) return undefined
    }
    if (!deepEqual(entry.size, size)) await inTurn(() => decoders.resize(entry, size))
    return entry
  }

  async function prepare(request: VideoSourceRequest, { prewarm = false } = {}) {
    assertOpen()
    const epoch = warmEpoch
    const { surface, materialId, location } = request
    if (!isMaterialSurface(surface) || !materialId || !location)
      throw codedError('NATIVE_VIDEO_SOURCE_INVALID', 'Не определён материал или экран видео.')
    const size = fitInto(request, request.renderBounds ?? renderBoundsForSurface(surface))
    // A film goes on while its window in a composition on air is made larger or smaller.
    const layer = request.compositionKey === undefined ? undefined : decoders.findShown(request)
    if (layer && !deepEqual(layer.size, size)) await inTurn(() => decoders.resize(layer, size))
    const handed = await handOver(request, size)
    const { entry, isReused, resourceLease } = await decoders.obtain(request, size, handed)
    if (request.keepWarm || (prewarm && epoch === warmEpoch)) entry.warm = true
    entry.lastUsed = performance.now()
    try {
      await entry.started
      if (isClosed() || !isAvailable(entry)) throw codedError(DISPOSED, 'Подготовка видео отменена.')
      if (request.hasAudio && !entry.hasSound) await on(entry, () => sounding.openPort(entry, request))
      const { activation } = roleOf(entry)
      const goesOn =
        activation?.playing === true &&
        playsHidden(entry) &&
        request.settings['restartOnShow'] !== true &&
        !request.resetPosition &&
        !request.trimPreview
      const stands = Math.abs((entry.state?.['time-pos'] ?? 0) - request.position) <= SAME_POSITION
      // A composition that is taken again while it is on air has the decoders that it had.
      const startsAgain = request.resetPosition && activation?.playing === true && entry.state?.eofReached === true
      if (isReused && !handed && !prewarm && !goesOn && (request.trimPreview || request.forceNew || startsAgain) && !stands)
        await control(entry.id, { position: request.position, playing: false })
      const position = isReused && goesOn ? entry.state?.['time-pos'] : undefined
      return { sourceId: entry.id, resourceLease, ...entry.size, ...(position !== undefined && { position }) }
    } catch (error) {
      entry.warm = false
      void resourceLease.release()
      throw error
    }
  }

  async function configureLoop(entry: RunningDecoder, settings: Settings, force = false): Promise<void> {
    const { request } = entry
    const { loop = request.loop, trimStart = request.trimStart, trimEnd = request.trimEnd } = settings
    const range = { trimStart: toNumber(trimStart), trimEnd: trimEnd === null ? request.duration : toNumber(trimEnd) }
    const next = { ...range, loop: Boolean(loop) }
    const isMoved = range.trimStart !== request.trimStart || range.trimEnd !== request.trimEnd
    if (force || next.loop !== request.loop || isMoved) {
      const values = loopProperties({ ...next, duration: request.duration })
      await decoders.ask(entry, { type: 'properties', values, ...(isMoved && { range }) })
    }
    decoders.change(entry, { ...next, settings })
  }

  function activationOf(entry: RunningDecoder): Activation {
    const { request, active } = entry
    const { playing = false, settings = request.settings } = roleOf(entry).activation ?? {}
    return { surface: request.surface, active, playing, settings: deepCopy(settings) }
  }

  /** A decoder has its file open: it goes on with one that was renamed or deleted, not with one whose share has fallen silent. */
  const assertHeard = ({ request }: RunningDecoder): Promise<void> =>
    assertReadable(request.location).catch((error: unknown) => {
      if (isFileSilence(error)) throw error
    })

  async function control(sourceId: string, { position, playing, settings }: VideoControl): Promise<ClipStatus | undefined> {
    const entry = find(sourceId)
    if (!entry) throw codedError(MISSING, 'Источник видео отсутствует.')
    const role = roleOf(entry)
    const { surface } = entry.request
    if (playing !== undefined) {
      role.playOrders++
      role.isLeaving = false
    }
    const order = role.playOrders
    // Where its file does not answer, nobody waits for that but who asked: no scene does.
    if (position !== undefined) {
      role.seeks++
      await on(entry, async () => {
        await assertHeard(entry)
        await decoders.ask(entry, { type: 'seek', position })
      }).finally(() => role.seeks--)
    }
    if (playing === undefined && !settings) return entry.state
    await entry.work.whenIdle()
    return inTurn(() =>
      on(entry, async () => {
        const before = activationOf(entry)
        const own = { ...before.settings, ...deepCopy(settings) }
        if (settings) await configureLoop(entry, own)
        // What was said of Preview does not count for a film that a take has put on air meanwhile.
        const wanted = order === role.playOrders && before.surface === surface ? playing : undefined
        const next = { ...before, playing: wanted ?? before.playing, settings: own }
        await sounding.apply(entry, next, {
          updatePlayback: wanted !== undefined,
          updateTap: settings !== undefined,
        })
        assign(entry, next)
        return entry.state
      }),
    )
  }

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

  async function switchTo(entry: RunningDecoder, before: Activation, next: Activation, { force = false } = {}): Promise<void> {
    if (!force && deepEqual(before, next)) return
    const switched = on(entry, async () => {
      await configureLoop(entry, next.settings, force)
      await sounding.apply(entry, next, { updatePlayback: true })
    })
    if (roleOf(entry).seeks === 0 || isOnAir(next)) return switched
    // Its file may have fallen silent, and the show does not wait for a film that it leaves: that one stops when it can.
    switched.catch((error: unknown) => isAvailable(entry) && report(error, { sourceId: entry.id }))
    await sounding.silence(entry)
  }

  /** From film to film the hall hears no hole, and the take does not wait for that. */
  function leave({ entry, next }: Change): void {
    entry.leaving = on(entry, async () => {
      await wait(LINGER_MS)
      try {
        await configureLoop(entry, next.settings)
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

  async function activateNow(destinations: readonly VideoDestination[], surfaces?: readonly string[]): Promise<void> {
    if (destinations.some(({ sourceId }) => !isAvailable(find(sourceId))))
      throw codedError(MISSING, 'Подготовленный видеоисточник больше недоступен.')
    const changes = scopeOf(destinations, surfaces).map((entry): Change => {
      const destination = destinations.find(({ sourceId }) => sourceId === entry.id)
      const before = activationOf(entry)
      const role = roleOf(entry)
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
        : { ...before, active: false, playing: isSeen || (before.playing && playsHidden(entry)) }
      return { entry, isNamed: destination !== undefined, isLeaving, before, next }
    })
    const failures: unknown[] = []
    async function applyAll(group: readonly Change[]): Promise<void> {
      const outcomes = await Promise.allSettled(group.map(({ entry, before, next }) => switchTo(entry, before, next)))
      for (const [index, outcome] of outcomes.entries()) {
        const change = group[index]
        if (outcome.status === 'rejected' && change && (change.isNamed || isAvailable(change.entry)))
          failures.push(outcome.reason)
      }
    }
    // The new Program is there before the old one falls silent.
    const begins = ({ before, next }: Change) => isOnProgram(next) && !isOnProgram(before)
    const leaves = ({ entry, before, next }: Change) =>
      isOnProgram(before) && !isOnProgram(next) && entry.hasSound && roleOf(entry).seeks === 0
    const beginning = changes.filter(begins)
    const leaving = beginning.some(({ entry }) => entry.hasSound) ? changes.filter(leaves) : []
    await applyAll(beginning)
    if (failures.length === 0)
      await applyAll(changes.filter((change) => !beginning.includes(change) && !leaving.includes(change)))
    if (failures.length === 0 && changes.some(({ entry, isNamed }) => isNamed && !isAvailable(entry)))
      failures.push(codedError(MISSING, 'Входящий видеоисточник завершился во время переключения.'))
    if (failures.length > 0) throw await takeBack(changes, failures)
    for (const change of leaving) leave(change)

    for (const { entry, next, isLeaving } of changes) {
      if (!isAvailable(entry)) continue
      entry.active = next.active
      roleOf(entry).isLeaving = isLeaving
      assign(entry, next)
      decoders.change(entry, { surface: next.surface })
    }
  }

  async function takeBack(changes: readonly Change[], failures: readonly unknown[]): Promise<unknown> {
    const outcomes = await Promise.allSettled(
      changes
        .filter(({ entry }) => isAvailable(entry))
        .map(({ entry, before, next }) => switchTo(entry, next, before, { force: true })),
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

  /** Brings every video of a scene to where it belongs, all or none. */
  async function activate(
    destinations: readonly VideoDestination[],
    { surfaces }: { readonly surfaces?: readonly string[] | undefined } = {},
  ): Promise<void> {
    const isList = Array.isArray(destinations)
    if (!isList || new Set(destinations.map(({ sourceId }) => sourceId)).size !== destinations.length)
      throw codedError('NATIVE_VIDEO_ACTIVATION_INVALID', 'Неверный набор видеоисточников.')
    const wanted = deepCopy(destinations)
    for (const entry of scopeOf(wanted, surfaces)) roleOf(entry).playOrders++
    await inTurn(() => activateNow(wanted, surfaces))
  }

  async function resizeMainSources(sourceIds: readonly string[], bounds: Size): Promise<() => Promise<void>> {
    const undo: { readonly entry: RunningDecoder; readonly size: Size }[] = []
    const restore = async () => {
      for (const { entry, size } of undo.splice(0).reverse())
        if (isAvailable(entry))
          await decoders
            .resize(entry, size)
            .catch((error: unknown) => report(error, { sourceId: entry.id, operation: 'resolution-rollback' }))
    }
    await inTurn(async () => {
      try {
        for (const id of new Set(sourceIds.filter((one) => one !== ''))) {
          const entry = find(id)
          if (!isAvailable(entry) || !isMain(entry.request.surface))
            throw codedError(MISSING, 'Источник Основного выхода больше недоступен.')
          const before = await decoders.resize(entry, fitInto(entry.request, bounds))
          if (before) undo.push({ entry, size: before })
        }
      } catch (error) {
        await restore()
        throw error
      }
    })
    return () => inTurn(restore)
  }

  async function dispose(): Promise<void> {
    decoders.close()
    await activations.whenIdle()
    await decoders.dispose()
  }

  return Object.freeze({
    prepare: (request: VideoSourceRequest) => prepare(request),
    /** Makes a decoder ready that nobody shows yet. */
    async prewarm(request: VideoSourceRequest): Promise<{ readonly sourceId: string }> {
      const { sourceId, resourceLease } = await prepare(request, { prewarm: true })
      await resourceLease.release()
      await decoders.trimWarm()
      return { sourceId }
    },
    async clearWarm(materialId?: string): Promise<void> {
      warmEpoch++
      await decoders.clearWarm(materialId)
    },
    /** Keeps a video alive, but does not have it play on. */
    retainForPreview(sourceId: string): ResourceLease {
      const entry = find(sourceId)
      if (isClosed() || !isAvailable(entry)) throw codedError(MISSING, 'Источник исходящего видеокадра уже закрыт.')
      return decoders.lease(entry)
    },
    /** Keeps a video alive for the picture that still shows it. */
    retainForComposition(sourceId: string): ResourceLease {
      const entry = find(sourceId)
      if (isClosed() || !isAvailable(entry)) throw codedError(MISSING, 'Источник исходящего видеокадра уже закрыт.')
      const role = roleOf(entry)
      role.visualReferences++
      const lease = decoders.lease(entry)
      let held = true
      return Object.freeze({
        release() {
          if (!held) return
          held = false
          role.visualReferences--
          void lease.release()
          const isUnseen = entry.references > 0 && role.visualReferences === 0
          const rests = role.isLeaving || (!entry.active && !playsHidden(entry))
          if (isUnseen && rests && isAvailable(entry) && !isClosed())
            control(entry.id, { playing: false }).catch((error: unknown) => report(error, { sourceId: entry.id }))
        },
      })
    },
    control,
    activate,
    resizeMainSources,
    getFrameProviderHandle: (sourceId: string): FrameProviderHandle | null => {
      const entry = find(sourceId)
      return isAvailable(entry) ? (entry.provider ?? null) : null
    },
    has: (sourceId: string): boolean => isAvailable(find(sourceId)),
    relocate: decoders.relocate,
    diagnostics: decoders.diagnostics,
    dispose: () => (disposing ??= dispose()),
  })
}

export type NativeVideoSourceOwner = ReturnType<typeof createNativeVideoSourceOwner>
