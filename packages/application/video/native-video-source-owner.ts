import { codedError } from '#contracts/core/coded-error.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import { deepEqual } from '#contracts/core/deep-equal.ts'
import type { ResourceLease } from '#contracts/core/envelopes.ts'
import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'
import { isFileSilence } from '#contracts/material/file-silence.ts'
import { isLiveMaterialSurface, isMaterialSurface, type MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { ClipStatus } from '#contracts/video/decoder-protocol.ts'
import type { VideoSourceRequest } from '#ports/video/decoder-process.ts'
import { createDecoderMemory, type DecoderMemoryOptions } from './decoder-memory.ts'
import type { NativeVideoWorkerPool } from './decoder-pool.ts'
import { isAvailable, type Size } from './film-loader.ts'
import { createFilmRoles } from './film-roles.ts'
import { createRunningDecoders, type RunningDecoder, type RunningDecodersOptions } from './running-decoders.ts'
import { createVideoSceneSwitch } from './video-scene-switch.ts'

export type { VideoClock, VideoFailureContext } from './running-decoders.ts'

export interface VideoControl {
  readonly position?: number
  readonly playing?: boolean
  /** Those that change. */
  readonly settings?: Readonly<Record<string, unknown>>
}

export interface NativeVideoSourceOwnerOptions extends RunningDecodersOptions, DecoderMemoryOptions {
  readonly workerPool: NativeVideoWorkerPool
  readonly renderBoundsForSurface?: (surface: MaterialSurface) => Size
}

const FULL_HD: Size = { width: 1920, height: 1080 }
const SAME_POSITION = 0.0001

const DISPOSED = 'NATIVE_VIDEO_DISPOSED'
const MISSING = 'NATIVE_VIDEO_SOURCE_MISSING'
const isStream = (surface: string) => surface.startsWith('stream-')
const isMain = (surface: string) => surface === 'preview' || surface === 'program'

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
  const memory = createDecoderMemory(decoders, options)
  const { find, on, inTurn, sounding, report, assertOpen, isClosed } = decoders
  const roles = createFilmRoles()
  const activate = createVideoSceneSwitch(decoders, roles)
  let warmEpoch = 0
  let disposing: Promise<void> | undefined

  /** The decoder of another surface that goes on playing on the new one. */
  async function handOver(request: VideoSourceRequest, size: Size): Promise<RunningDecoder | undefined> {
    const { reuseSourceId = '', reuseAtPosition = false } = request
    const decoder = find(reuseSourceId)
    if (!isAvailable(decoder)) return undefined
    // The film's range, its footage or its file may just have been changed: that takes another decoder.
    const isSame =
      (['materialId', 'location', 'version', 'trimPreview', 'revision', 'trimStart', 'trimEnd'] as const).every(
        (field) => decoder.request[field] === request[field],
      ) &&
      isStream(decoder.request.surface) === isStream(request.surface) &&
      (deepEqual(decoder.size, size) || (isMain(decoder.request.surface) && isMain(request.surface)))
    const lacksSound = request.hasAudio && audio && isLiveMaterialSurface(request.surface) && !decoder.hasSound
    if (!isSame || lacksSound) return undefined
    if (reuseAtPosition) {
      const { state } = decoder
      const stands =
        state?.ready && state.paused && !state.seekPending && Math.abs(state['time-pos'] - request.position) <= SAME_POSITION
      if (isLiveMaterialSurface(decoder.request.surface) || roles.of(decoder).activation?.playing || !stands) return undefined
    }
    if (!deepEqual(decoder.size, size)) await inTurn(() => memory.resize(decoder, size))
    return decoder
  }

  async function prepare(request: VideoSourceRequest, { prewarm = false } = {}) {
    assertOpen()
    const epoch = warmEpoch
    const { surface, materialId, location } = request
    if (!isMaterialSurface(surface) || !materialId || !location)
      throw codedError('NATIVE_VIDEO_SOURCE_INVALID', 'Не определён материал или экран видео.')
    const size = fitInto(request, request.renderBounds ?? renderBoundsForSurface(surface))
    // A film goes on while its window in a composition on air is made larger or smaller.
    const layer = request.compositionKey === undefined ? undefined : memory.findShown(request)
    if (layer && !deepEqual(layer.size, size)) await inTurn(() => memory.resize(layer, size))
    const handed = await handOver(request, size)
    const { decoder, isReused, resourceLease } = await memory.obtain(request, size, handed)
    if (request.keepWarm || (prewarm && epoch === warmEpoch)) decoder.warm = true
    decoder.lastUsed = performance.now()
    try {
      await decoder.started
      if (isClosed() || !isAvailable(decoder)) throw codedError(DISPOSED, 'Подготовка видео отменена.')
      if (request.hasAudio && !decoder.hasSound) await on(decoder, () => sounding.openPort(decoder, request))
      const { activation } = roles.of(decoder)
      const goesOn =
        activation?.playing === true &&
        roles.playsHidden(decoder) &&
        request.settings['restartOnShow'] !== true &&
        !request.resetPosition &&
        !request.trimPreview
      const stands = Math.abs((decoder.state?.['time-pos'] ?? 0) - request.position) <= SAME_POSITION
      // A composition that is taken again while it is on air has the decoders that it had.
      const startsAgain = request.resetPosition && activation?.playing === true && decoder.state?.eofReached === true
      if (isReused && !handed && !prewarm && !goesOn && (request.trimPreview || request.forceNew || startsAgain) && !stands)
        await control(decoder.id, { position: request.position, playing: false })
      const position = isReused && goesOn ? decoder.state?.['time-pos'] : undefined
      return { sourceId: decoder.id, resourceLease, ...decoder.size, ...(position !== undefined && { position }) }
    } catch (error) {
      decoder.warm = false
      void resourceLease.release()
      throw error
    }
  }

  /** A decoder has its file open: it goes on with one that was renamed or deleted, not with one whose share has fallen silent. */
  const assertHeard = ({ request }: RunningDecoder): Promise<void> =>
    assertReadable(request.location).catch((error: unknown) => {
      if (isFileSilence(error)) throw error
    })

  async function control(sourceId: string, { position, playing, settings }: VideoControl): Promise<ClipStatus | undefined> {
    const decoder = find(sourceId)
    if (!decoder) throw codedError(MISSING, 'Источник видео отсутствует.')
    const role = roles.of(decoder)
    const { surface } = decoder.request
    if (playing !== undefined) {
      role.playOrders++
      role.isLeaving = false
    }
    const order = role.playOrders
    // Where its file does not answer, nobody waits for that but who asked: no scene does.
    if (position !== undefined) {
      role.seeks++
      await on(decoder, async () => {
        await assertHeard(decoder)
        await decoders.ask(decoder, { type: 'seek', position })
      }).finally(() => role.seeks--)
    }
    if (playing === undefined && !settings) return decoder.state
    await decoder.work.whenIdle()
    return inTurn(() =>
      on(decoder, async () => {
        const before = roles.activationOf(decoder)
        const own = { ...before.settings, ...deepCopy(settings) }
        if (settings) await decoders.configureLoop(decoder, own)
        // What was said of Preview does not count for a film that a take has put on air meanwhile.
        const wanted = order === role.playOrders && before.surface === surface ? playing : undefined
        const next = { ...before, playing: wanted ?? before.playing, settings: own }
        await sounding.apply(decoder, next, {
          updatePlayback: wanted !== undefined,
          updateTap: settings !== undefined,
        })
        roles.assign(decoder, next)
        return decoder.state
      }),
    )
  }

  async function resizeMainSources(sourceIds: readonly string[], bounds: Size): Promise<() => Promise<void>> {
    const undo: { readonly decoder: RunningDecoder; readonly size: Size }[] = []
    const restore = async () => {
      for (const { decoder, size } of undo.splice(0).reverse())
        if (isAvailable(decoder))
          await memory
            .resize(decoder, size)
            .catch((error: unknown) => report(error, { sourceId: decoder.id, operation: 'resolution-rollback' }))
    }
    await inTurn(async () => {
      try {
        for (const id of new Set(sourceIds.filter((one) => one !== ''))) {
          const decoder = find(id)
          if (!isAvailable(decoder) || !isMain(decoder.request.surface))
            throw codedError(MISSING, 'Источник Основного выхода больше недоступен.')
          const before = await memory.resize(decoder, fitInto(decoder.request, bounds))
          if (before) undo.push({ decoder, size: before })
        }
      } catch (error) {
        await restore()
        throw error
      }
    })
    return () => inTurn(restore)
  }

  async function dispose(): Promise<void> {
    await decoders.close()
    await memory.whenStarted()
    await decoders.dispose()
  }

  return Object.freeze({
    prepare: (request: VideoSourceRequest) => prepare(request),
    /** Makes a decoder ready that nobody shows yet. */
    async prewarm(request: VideoSourceRequest): Promise<{ readonly sourceId: string }> {
      const { sourceId, resourceLease } = await prepare(request, { prewarm: true })
      await resourceLease.release()
      await memory.trimWarm()
      return { sourceId }
    },
    async clearWarm(materialId?: string): Promise<void> {
      warmEpoch++
      await memory.clearWarm(materialId)
    },
    /** Keeps a video alive, but does not have it play on. */
    retainForPreview(sourceId: string): ResourceLease {
      const decoder = find(sourceId)
      if (isClosed() || !isAvailable(decoder)) throw codedError(MISSING, 'Источник исходящего видеокадра уже закрыт.')
      return memory.lease(decoder)
    },
    /** Keeps a video alive for the picture that still shows it. */
    retainForComposition(sourceId: string): ResourceLease {
      const decoder = find(sourceId)
      if (isClosed() || !isAvailable(decoder)) throw codedError(MISSING, 'Источник исходящего видеокадра уже закрыт.')
      const role = roles.of(decoder)
      role.visualReferences++
      const lease = memory.lease(decoder)
      let held = true
      return Object.freeze({
        release() {
          if (!held) return
          held = false
          role.visualReferences--
          void lease.release()
          const isUnseen = decoder.references > 0 && role.visualReferences === 0
          const rests = role.isLeaving || (!decoder.active && !roles.playsHidden(decoder))
          if (isUnseen && rests && isAvailable(decoder) && !isClosed())
            control(decoder.id, { playing: false }).catch((error: unknown) => report(error, { sourceId: decoder.id }))
        },
      })
    },
    control,
    activate,
    resizeMainSources,
    getFrameProviderHandle: (sourceId: string): FrameProviderHandle | null => {
      const decoder = find(sourceId)
      return isAvailable(decoder) ? (decoder.provider ?? null) : null
    },
    has: (sourceId: string): boolean => isAvailable(find(sourceId)),
    /** Whether a scene has it play, also when it has come to its end. */
    plays(sourceId: string): boolean {
      const decoder = find(sourceId)
      return decoder !== undefined && roles.activationOf(decoder).playing
    },
    relocate: decoders.relocate,
    diagnostics: memory.diagnostics,
    dispose: () => (disposing ??= dispose()),
  })
}

export type NativeVideoSourceOwner = ReturnType<typeof createNativeVideoSourceOwner>
