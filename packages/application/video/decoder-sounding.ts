import { isLiveMaterialSurface, type MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { ClipStatus, DecoderProperties } from '#contracts/video/decoder-protocol.ts'
import type { DecoderSound, DecoderSounds, VideoSourceRequest } from '#ports/video/decoder-process.ts'
import { continuousTimelineOf } from './continuous-timeline.ts'
import { isWholeFileLoop, loopProperties } from './video-loops.ts'

/** Where a video stands and what it does there. */
export interface Activation {
  readonly surface: MaterialSurface
  readonly active: boolean
  readonly playing: boolean
  readonly settings: Readonly<Record<string, unknown>>
}

/** A film's sound as the page repeats it. */
interface Loop {
  /** Settles whatever becomes of it. */
  readonly task: Promise<void>
  isReady: boolean
  isHeard: boolean
}

/** A decoder, as far as its sound is concerned. */
export interface SoundingDecoder {
  readonly id: string
  readonly worker: { readonly pid: number | undefined }
  request: VideoSourceRequest
  state: ClipStatus | undefined
  /** When the state was true, in milliseconds since 1970. */
  stateTime: number
  activation: Activation | undefined
  active: boolean
  /** Its own sound can be let into the mix, and is. */
  hasSound: boolean
  isTapOpen: boolean
  loop: Loop | undefined
  /** The page could not repeat it once: its own sound is good enough from then on. */
  isLoopLost: boolean
}

export interface DecoderSoundingOptions<Decoder extends SoundingDecoder> {
  readonly audio: DecoderSounds | undefined
  readonly isAvailable: (decoder: Decoder) => boolean
  readonly setProperties: (decoder: Decoder, values: DecoderProperties) => Promise<void>
  /** Runs a step when neither a scene nor the decoder itself is being changed. */
  readonly inTurn: (decoder: Decoder, step: () => Promise<void>) => Promise<void>
  readonly onLoopAudioError: (error: unknown, sourceId: string) => void
}

export interface SoundChange {
  readonly updatePlayback?: boolean
  readonly updateTap?: boolean
  /** The position has jumped. */
  readonly restart?: boolean
  readonly requireAudible?: boolean
  readonly handoverSourceId?: string | undefined
}

/** A take waits no longer than this for a loop that is still being made. */
const LOOP_WAIT_MS = 250
const SILENT_GAIN = -90

const wait = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds))

const soundOf = (
  { id, worker, request }: SoundingDecoder,
  { surface, settings }: Pick<Activation, 'surface' | 'settings'>,
): DecoderSound => ({
  sourceId: id,
  materialId: request.materialId,
  pid: worker.pid,
  surface: surface.startsWith('stream-') ? 'stream-program' : 'program',
  settings,
})

export const isOnProgram = ({ active, surface, playing }: Activation) => active && surface === 'program' && playing

/**
 * Every film is heard as its decoder plays it. One that repeats as a whole on Program is played by the page instead, without a
 * seam, as soon as the page has its samples.
 */
export function createDecoderSounding<Decoder extends SoundingDecoder>({
  audio,
  isAvailable,
  setProperties,
  inTurn,
  onLoopAudioError,
}: DecoderSoundingOptions<Decoder>) {
  const fileLoop = audio?.fileLoop

  /**
   * Seconds of one round, where the page may repeat the sound. Only a decoder that repeats without a seam takes exactly as long
   * for each round: the sound of any other would run away from its picture.
   */
  function roundOf(request: VideoSourceRequest): number | undefined {
    const { surface, settings, hasAudio, prepareLoopAudio, trimPreview } = request
    const isMain = surface === 'preview' || surface === 'program'
    const isWanted = hasAudio || prepareLoopAudio === true
    if (!fileLoop || !isMain || !isWanted || trimPreview || settings['pingPong']) return undefined
    if (settings['compositionGainDb'] === SILENT_GAIN || !isWholeFileLoop(request)) return undefined
    return continuousTimelineOf({ ...request, loopProperties: loopProperties(request) })?.cycle
  }
  const isLoopable = (request: VideoSourceRequest) => roundOf(request) !== undefined

  async function openPort(decoder: Decoder, { surface, settings, hasAudio }: VideoSourceRequest): Promise<void> {
    if (decoder.hasSound || !hasAudio || !audio) return
    await audio.prepare(soundOf(decoder, { surface, settings }))
    try {
      await setProperties(decoder, { mute: false })
      decoder.hasSound = true
    } catch (error) {
      await audio.release(decoder.id).catch((problem: unknown) => {
        throw new AggregateError([error, problem], 'Не удалось подготовить звуковой порт видео.', { cause: error })
      })
      throw error
    }
  }

  async function setTap(
    decoder: Decoder,
    activation: Activation,
    enabled = activation.active && isLiveMaterialSurface(activation.surface),
  ): Promise<void> {
    if (!decoder.hasSound) return
    await audio?.set({ ...soundOf(decoder, activation), enabled })
    decoder.isTapOpen = enabled
  }

  function prime(decoder: Decoder, request: VideoSourceRequest): void {
    const duration = roundOf(request)
    if (!fileLoop || decoder.loop || decoder.isLoopLost || duration === undefined) return
    const { materialId, location, position } = request
    const isCurrent = () => decoder.loop === loop && isAvailable(decoder)
    const task = fileLoop.prepare({ sourceId: decoder.id, materialId, location, duration, position }).then(
      () => {
        if (!isCurrent()) return
        loop.isReady = true
        promote(decoder)
      },
      (error: unknown) => {
        if (!isCurrent()) return
        decoder.isLoopLost = true
        onLoopAudioError(error, decoder.id)
      },
    )
    const loop: Loop = { task, isReady: false, isHeard: false }
    decoder.loop = loop
  }

  /** What plays already changes over to its loop once that is there. */
  function promote(decoder: Decoder): void {
    const isDue = () =>
      decoder.loop?.isReady === true &&
      !decoder.loop.isHeard &&
      !decoder.isLoopLost &&
      decoder.state?.continuousTimeline === true &&
      decoder.activation !== undefined &&
      isOnProgram(decoder.activation) &&
      isLoopable(decoder.request)
    if (!isDue()) return
    inTurn(decoder, async () => {
      if (isDue() && decoder.activation) await apply(decoder, decoder.activation)
    }).catch((error: unknown) => {
      if (isAvailable(decoder)) onLoopAudioError(error, decoder.id)
    })
  }

  async function close(decoder: Decoder): Promise<void> {
    if (!decoder.loop) return
    decoder.loop = undefined
    await fileLoop?.release(decoder.id)
  }

  async function fallBack(decoder: Decoder, activation: Activation, error: unknown): Promise<void> {
    decoder.isLoopLost = true
    onLoopAudioError(error, decoder.id)
    await close(decoder).catch((problem: unknown) => onLoopAudioError(problem, decoder.id))
    await setTap(decoder, activation)
  }

  async function playLoop(decoder: Decoder, loop: Loop, activation: Activation, change: SoundChange): Promise<void> {
    const { playing, settings } = activation
    const { updatePlayback = false, restart = false, requireAudible = false, handoverSourceId } = change
    if (updatePlayback) await setProperties(decoder, { pause: !playing })
    const { id: sourceId, request, state, stateTime } = decoder
    const position = state?.['time-pos'] ?? request.position
    // A film that stands still is where it was, whenever that was told.
    const positionTime = state && !state.paused ? stateTime : performance.timeOrigin + performance.now()
    // A film that is heard already must not fall silent in between.
    const place = { position, positionTime, restart, requireAudible: requireAudible || decoder.isTapOpen, handoverSourceId }
    try {
      await fileLoop?.set({ sourceId, active: true, playing, settings, ...place })
      loop.isHeard = true
    } catch (error) {
      return fallBack(decoder, activation, error)
    }
    if (decoder.isTapOpen) await setTap(decoder, activation, false)
  }

  /** What begins is heard before it moves; what ends stands still first. */
  async function apply(decoder: Decoder, activation: Activation, change: SoundChange = {}): Promise<void> {
    const { active, surface, playing, settings } = activation
    const request = { ...decoder.request, settings }
    const isWanted = active && surface === 'program' && isLoopable(request)
    if (isWanted) prime(decoder, request)
    const { loop } = decoder
    if (isWanted && loop && change.requireAudible) await Promise.race([loop.task, wait(LOOP_WAIT_MS)])
    const isSeamless = decoder.state?.continuousTimeline === true
    if (isWanted && isSeamless && loop?.isReady && !decoder.isLoopLost) return playLoop(decoder, loop, activation, change)

    const leavesLoop = loop?.isHeard === true
    const updatesTap = leavesLoop || change.updateTap !== false
    if (updatesTap && playing) await setTap(decoder, activation)
    if (leavesLoop) {
      loop.isHeard = false
      await fileLoop
        ?.set({ sourceId: decoder.id, active: false, playing: false, settings })
        .catch((error: unknown) => fallBack(decoder, activation, error))
    }
    if (change.updatePlayback) await setProperties(decoder, { pause: !playing })
    if (updatesTap && !playing) await setTap(decoder, activation)
  }

  return Object.freeze({
    openPort,
    isLoopable,
    prime,
    promote,
    apply,
    /** Its decoder has failed: nothing of it may be heard any more. */
    async silence(decoder: Decoder): Promise<void> {
      await close(decoder).catch((error: unknown) => onLoopAudioError(error, decoder.id))
      if (decoder.hasSound) await audio?.set({ ...soundOf(decoder, decoder.request), enabled: false })
    },
    /** The page lost the loop: the film sounds as its decoder plays it. */
    recover: (decoder: Decoder, error: unknown): Promise<void> =>
      inTurn(decoder, async () => {
        if (decoder.loop?.isHeard && decoder.activation) await fallBack(decoder, decoder.activation, error)
      }),
    close,
    async release(decoder: Decoder): Promise<void> {
      if (decoder.hasSound) await audio?.release(decoder.id)
    },
  })
}

export type DecoderSounding<Decoder extends SoundingDecoder> = ReturnType<typeof createDecoderSounding<Decoder>>
