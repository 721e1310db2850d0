import {
  CAPTURE_PREPARATION,
  CAPTURE_PREPARED,
  isFrameSourceId,
  type CapturePreparation,
  type CapturePreparationRequest,
  type CaptureSurface,
} from '#contracts/capture/capture-preparation.ts'
import { captureSourceOf } from '#contracts/capture/capture-source.ts'
import type { CompositionLayerRequest } from '#contracts/composition/composition-presentation.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import type { ResourceLease } from '#contracts/core/envelopes.ts'
import { isFilledText, isOneOf, isWholeNumberFrom, ownField } from '#contracts/core/shape.ts'
import { isPreviewMaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { Material } from '#contracts/project/project-document.ts'
import type { LiveSourceRequest } from '#application/capture/capture-source-service.ts'
import type { Channels, StudioWindow } from '#platform/shell.ts'
import { isPageMainFrame } from '../lifecycle/is-page-main-frame.ts'

/** The sound of another program that belongs to a capture. */
export interface CaptureApplicationSound {
  readonly processAudioToken?: string
  readonly audioObservationId?: string
  readonly resourceLease?: ResourceLease
}

export interface CaptureSoundRequest {
  readonly surface: CaptureSurface
  readonly compositionLayer: CompositionLayerRequest | undefined
  /** What the page captures indeed. */
  readonly captureId: string
  readonly isPreparationCurrent: () => boolean
}

export interface CapturePreparationBridgeOptions {
  readonly channels: Pick<Channels, 'on'>
  readonly getWindow: () => StudioWindow | undefined
  readonly timeoutMs?: number
  readonly prepareAudio?: (material: Material, request: CaptureSoundRequest) => Promise<CaptureApplicationSound | undefined>
  /** Ends when a source that delivers pictures shows what the material wants, and no longer what was there before. */
  readonly whenThere?: (material: Material, isLayer: boolean) => Promise<unknown> | undefined
  /** A source is there that was given up for its lateness. */
  readonly onLate?: (materialId: string) => void
  /** A preparation has ended, whatever came of it. */
  readonly onPreparationFinished?: (material: Material) => void
}

interface Pending {
  readonly material: Material
  readonly surface: CaptureSurface
  readonly compositionLayer: CompositionLayerRequest | undefined
  readonly settle: (outcome: { readonly value: CapturePreparation } | { readonly error: unknown }) => void
  timedOut: boolean
  ended: boolean
  acknowledging: boolean
}

interface Accepted {
  /** The material and what it captures. */
  readonly key: string
  readonly frameSourceId: string | null
  ended: boolean
}

const PAGE_CODES = isOneOf([
  'CAPTURE_SOURCE_ENDED',
  'CAPTURE_SOURCE_UNAVAILABLE',
  'CAPTURE_FIRST_FRAME_FAILED',
  'CAPTURE_FIRST_FRAME_TIMEOUT',
  'CAPTURE_MODE_UNAVAILABLE',
  'CAPTURE_MODE_UNSUPPORTED',
  'CAPTURE_MODE_RESTORE_FAILED',
])
const isLength = isWholeNumberFrom(1, 16_384)
const SILENCE_DB = -90

const keyOf = (material: Material) => JSON.stringify([material.id, captureSourceOf(material).captureId])
const cancelled = () => codedError('CAPTURE_PREPARATION_CANCELLED', 'Подготовка захвата отменена.')
const tooLate = () => codedError('CAPTURE_FIRST_FRAME_TIMEOUT', 'Источник не подготовил видеокадр вовремя.')

/** Whether a camera goes where it is heard, with a microphone that the operator has chosen for it. */
function needsMicrophone({ material, surface, compositionLayer }: Pending): boolean {
  const { audioDeviceId, audioGroupId } = material.settings
  return (
    captureSourceOf(material).captureKind === 'device' &&
    Boolean(audioDeviceId || audioGroupId) &&
    (surface === 'program' || surface === 'stream-program') &&
    compositionLayer?.gainDb !== SILENCE_DB
  )
}

function readAnswer(answer: unknown, token: string, pending: Pending) {
  if (ownField(answer, 'ok') !== true || ownField(answer, 'ready') !== true) {
    const [code, message] = [ownField(answer, 'code'), ownField(answer, 'message')]
    throw codedError(
      PAGE_CODES(code) ? code : 'CAPTURE_PREPARATION_FAILED',
      isFilledText(message) ? message : 'Источник не подготовил видеокадр.',
    )
  }
  const [width, height, captureId] = ['width', 'height', 'captureId'].map((name) => ownField(answer, name))
  if (!isLength(width) || !isLength(height) || !isFilledText(captureId))
    throw codedError('CAPTURE_FRAME_INVALID', 'Источник вернул неверный размер кадра.')
  const hasSound = ownField(answer, 'audioReady') === true && ownField(answer, 'audioSourceToken') === token
  if (needsMicrophone(pending) && !hasSound)
    throw codedError('CAPTURE_AUDIO_NOT_READY', 'Выбранный аудиовход не подготовил звуковой канал.')
  const frameSourceId = ownField(answer, 'frameSourceId')
  return {
    width,
    height,
    captureId,
    audioSourceToken: hasSound ? token : null,
    frameSourceId: isFrameSourceId(frameSourceId) ? frameSourceId : null,
  }
}

/** Has the operator's page open live sources, and says of each when it delivers pictures and when it is gone. */
export function createCapturePreparationBridge({
  channels,
  getWindow,
  timeoutMs = 15_000,
  prepareAudio = async () => undefined,
  whenThere = () => undefined,
  onLate = () => {},
  onPreparationFinished = () => {},
}: CapturePreparationBridgeOptions) {
  const pending = new Map<string, Pending>()
  /** From the request to the release. */
  const live = new Set<string>()
  /** In the order in which they were accepted: of one material the last one counts. */
  const accepted = new Map<string, Accepted>()
  const sounds = new Map<string, ResourceLease>()
  const tasks = new Set<Promise<unknown>>()
  const failures: unknown[] = []
  let disposing: Promise<void> | undefined
  let end = () => {}
  const ending = new Promise<void>((resolve) => (end = resolve))

  function follow(task: Promise<unknown>): void {
    const tracked = task.catch((error: unknown) => failures.push(error)).finally(() => tasks.delete(tracked))
    tasks.add(tracked)
  }

  function send(request: CapturePreparationRequest): boolean {
    const window = getWindow()
    if (!window || window.isDestroyed()) return false
    window.page.send(CAPTURE_PREPARATION, request)
    return true
  }

  function releaseSound(sound: ResourceLease | undefined): void {
    if (sound) follow((async () => sound.release())())
  }

  function release(token: string): void {
    if (!live.delete(token)) return
    accepted.delete(token)
    const waiting = pending.get(token)
    if (waiting) {
      pending.delete(token)
      waiting.settle({ error: waiting.timedOut ? tooLate() : cancelled() })
      onPreparationFinished(waiting.material)
    }
    send({ type: 'release', token })
    releaseSound(sounds.get(token))
    sounds.delete(token)
  }

  const latestOf = (key: string) => [...accepted.values()].findLast((one) => one.key === key)

  /** What is told of one preparation holds for all that show the same source. */
  function mark(token: string, ended: boolean): void {
    const own = accepted.get(token)
    if (!own) return
    for (const other of accepted.values())
      if (other.key === own.key && other.frameSourceId === own.frameSourceId) other.ended = ended
  }

  async function acknowledge(token: string, waiting: Pending, answer: unknown): Promise<void> {
    const isCurrent = () => disposing === undefined && live.has(token) && pending.get(token) === waiting
    let sound: CaptureApplicationSound | undefined
    try {
      const ready = readAnswer(answer, token, waiting)
      const { material, surface, compositionLayer } = waiting
      // The operator may watch it come, the audience may not. Some servers never answer.
      if (compositionLayer?.playing ?? !isPreviewMaterialSurface(surface))
        await Promise.race([whenThere(material, compositionLayer !== undefined), ending])
      const source = { ...material.source, captureId: ready.captureId }
      sound = await prepareAudio(
        { ...material, source },
        {
          surface,
          compositionLayer,
          captureId: ready.captureId,
          isPreparationCurrent: () => disposing === undefined && live.has(token),
        },
      )
      if (!isCurrent()) return releaseSound(sound?.resourceLease)
      if (waiting.ended) throw codedError('CAPTURE_SOURCE_ENDED', 'Источник завершился во время подготовки.')
      pending.delete(token)
      accepted.set(token, { key: keyOf(material), frameSourceId: ready.frameSourceId, ended: false })
      const { resourceLease, processAudioToken, audioObservationId } = sound ?? {}
      if (resourceLease) sounds.set(token, resourceLease)
      waiting.settle({
        value: {
          ...ready,
          ...(processAudioToken !== undefined && { processAudioToken }),
          ...(audioObservationId !== undefined && { audioObservationId }),
          resourceLease: { release: () => release(token) },
        },
      })
    } catch (error) {
      releaseSound(sound?.resourceLease)
      if (!isCurrent()) return
      pending.delete(token)
      release(token)
      waiting.settle({ error })
    } finally {
      // Also where its sound is refused by now, because it was given up.
      if (waiting.timedOut && !disposing) onLate(waiting.material.id)
      onPreparationFinished(waiting.material)
    }
  }

  const unlisten = channels.on(CAPTURE_PREPARED, (sender, answer) => {
    if (!isPageMainFrame(sender, getWindow())) return
    const token = String(ownField(answer, 'token'))
    const type = ownField(answer, 'type')
    const waiting = pending.get(token)
    if (type === 'source-recovered' || type === 'source-ended') {
      const ended = type === 'source-ended'
      if (waiting && ended) waiting.ended = true
      mark(token, ended)
    } else if (waiting && !waiting.acknowledging) {
      waiting.acknowledging = true
      follow(acknowledge(token, waiting, answer))
    }
  })

  async function prepare(
    material: Material,
    { surface = 'preview', sourceSurface = surface, compositionLayer, signal }: LiveSourceRequest = {},
  ): Promise<CapturePreparation> {
    if (surface === 'preview' && sourceSurface === 'program' && latestOf(keyOf(material))?.ended)
      throw codedError('CAPTURE_SOURCE_ENDED', 'Уходящий источник захвата завершился.')
    if (disposing) throw new Error('Подготовка захватов завершена.')
    if (signal?.aborted) throw cancelled()
    const token = crypto.randomUUID()
    const copy = structuredClone(material)
    return new Promise((resolve, reject) => {
      const cancel = () => release(token)
      const waiting: Pending = {
        material: copy,
        surface,
        compositionLayer,
        settle(outcome) {
          clearTimeout(timer)
          signal?.removeEventListener('abort', cancel)
          if ('value' in outcome) resolve(outcome.value)
          else reject(outcome.error)
        },
        timedOut: false,
        ended: false,
        acknowledging: false,
      }
      const timer = setTimeout(() => {
        waiting.timedOut = true
        release(token)
      }, timeoutMs)
      signal?.addEventListener('abort', cancel)
      live.add(token)
      pending.set(token, waiting)
      const request = { type: 'prepare', token, material: copy, surface, ...(compositionLayer && { compositionLayer }) } as const
      if (!send(request)) release(token)
    })
  }

  async function dispose(): Promise<void> {
    unlisten()
    end()
    for (const token of [...live]) release(token)
    while (tasks.size > 0) await Promise.all(tasks)
    if (failures.length > 0) throw new AggregateError(failures, 'Не все подготовленные захваты освободились штатно.')
  }

  return Object.freeze({
    prepare,
    isPreparing: (captureId: string): boolean =>
      [...pending.values()].some(({ material }) => captureSourceOf(material).captureId === captureId),
    /** The page has come back and has none of its sources any more. */
    forgetPage(): void {
      for (const token of pending.keys()) release(token)
      for (const one of accepted.values()) one.ended = true
    },
    diagnostics: () => ({ pending: pending.size, leases: live.size, audioLeases: sounds.size, closed: disposing !== undefined }),
    dispose(): Promise<void> {
      // Marked before anything else runs.
      disposing ??= Promise.resolve().then(dispose)
      return disposing
    },
  })
}

export type CapturePreparationBridge = ReturnType<typeof createCapturePreparationBridge>
