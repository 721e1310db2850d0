import { codedError, toError } from '#contracts/core/coded-error.ts'
import type { EncodedVideoPacket, EncoderProfile, MediaClockSample } from '#contracts/media/encoded-packets.ts'
import type {
  EncodedVideoAnswer,
  EncodedVideoMessage,
  EncoderPageStart,
  EncoderPageSummary,
} from '#contracts/media/encoder-page-protocol.ts'
import { createOperationBoundary } from '#application/core/operation-boundary.ts'
import type { Channels, MessageChannel, Shell, StudioWindow } from '#platform/shell.ts'
import { createSignal } from '../compositor/signal.ts'
import type { Detach } from '../frame/frame-distribution.ts'
import { isPageMainFrame } from '../lifecycle/is-page-main-frame.ts'
import { pageError } from '../lifecycle/page-error.ts'
import type { VideoEncoderHost, VideoEncoderHostOptions, VideoEncoderSummary } from './video-encoder-host.ts'

export interface PageVideoEncoderHostOptions extends VideoEncoderHostOptions {
  readonly createWindow: Shell['createWindow']
  readonly channels: Pick<Channels, 'on'>
  readonly createMessageChannel: () => MessageChannel
  readonly clock: () => MediaClockSample
  /** Has a black picture encoded before the encoder counts as ready. */
  readonly warmup?: boolean
  readonly timeoutMs?: number
}

/** Encodes in a hidden page, with the page engine's encoder: for compositions without native pictures. */
export function createPageVideoEncoderHost({
  compositor,
  onPacket,
  onError,
  destination = 'stream',
  consumerId = 'video-encoder',
  beforeFrames = async () => {},
  trace = false,
  createWindow,
  channels,
  createMessageChannel,
  clock,
  warmup = false,
  timeoutMs = 15_000,
}: PageVideoEncoderHostOptions): VideoEncoderHost {
  const prefix = `lyr2:video-encoder:${crypto.randomUUID()}`
  const opening = createOperationBoundary({ timeoutMs })
  const closing = createOperationBoundary({ timeoutMs })
  /** What the page says of itself, by the name of its channel. */
  const signals = {
    ready: createSignal(),
    'worker-ready': createSignal(),
    'worker-stopped': createSignal(),
    'video-stopped': createSignal(),
  }
  const deliveries = new Set<Promise<void>>()
  let window: StudioWindow | undefined
  let port: MessageChannel | undefined
  let detach: Detach = () => {}
  let starting: Promise<{ readonly ready: true }> | undefined
  let stopping: Promise<VideoEncoderSummary> | undefined
  let failure: Error | undefined
  let aborted = false
  let packets = 0
  let acknowledged = 0
  let lastWorkerState: EncoderPageSummary | undefined
  let videoEnd: VideoEncoderSummary | undefined

  const listen = (name: string, hear: (payload: unknown) => void) =>
    channels.on(`${prefix}:${name}`, (sender, payload) => {
      if (isPageMainFrame(sender, window)) hear(payload)
    })
  const registrations = [
    ...(['ready', 'worker-ready', 'worker-stopped'] as const).map((name) => listen(name, signals[name].give)),
    listen('failed', (error) => fail(pageError(error, 'VIDEO_ENCODER_FAILED', 'Сбой кодировщика видео.'))),
  ]

  const waitFor = (name: keyof typeof signals, within = opening) =>
    within.run(() => signals[name].given, { code: 'VIDEO_ENCODER_TIMEOUT', message: `Кодировщик не подтвердил ${name}.` })

  /** Only the first failure counts: the others follow from it. */
  function fail(error: Error): void {
    if (failure) return
    failure = error
    opening.cancelPending(error)
    onError(error)
  }

  function assertGoing(): void {
    if (aborted) throw new Error('VIDEO_ENCODER_CANCELLED')
    if (stopping) throw new Error('VIDEO_ENCODER_STOPPED')
    if (failure) throw failure
  }

  async function begin(profile: EncoderProfile): Promise<{ readonly ready: true }> {
    try {
      assertGoing()
      window = openWindow()
      const { page } = window
      await Promise.all([page.load(), waitFor('ready')])
      assertGoing()
      const { port1, port2 } = (port = createMessageChannel())
      port1.on('message', (message) => receive(message as EncodedVideoMessage))
      port1.start()
      const order: EncoderPageStart = { profile, clock: clock(), destination, warmup, trace }
      page.send(`${prefix}:start`, order, [port2])
      await waitFor('worker-ready')
      await beforeFrames()
      assertGoing()
      detach = compositor.attach(consumerId, page)
      return { ready: true }
    } catch (error) {
      fail(toError(error))
      throw error
    }
  }

  function openWindow(): StudioWindow {
    const opened = createWindow({
      page: 'encoder',
      show: false,
      title: 'ЛИР Vozora — Кодирование',
      partition: `video-encoder-${crypto.randomUUID()}`,
      pageArguments: [`--lyr2-video-encoder=${prefix}`],
    })
    opened.page.on('render-process-gone', ({ reason }) => {
      const error = codedError('VIDEO_ENCODER_RENDERER_GONE', `Процесс кодировщика завершился: ${reason}`)
      fail(error)
      closing.cancelPending(error)
    })
    return opened
  }

  function receive(message: EncodedVideoMessage): void {
    if (message.type === 'video') {
      const delivery = deliver(message).finally(() => deliveries.delete(delivery))
      deliveries.add(delivery)
    } else if (message.type === 'video-error') fail(pageError(message, 'VIDEO_ENCODER_FAILED', 'Сбой кодировщика видео.'))
    else if (message.type === 'video-stopping') {
      lastWorkerState = message
      if (trace) logState(message)
    } else {
      videoEnd = { frames: message.frames, lastTimestampUs: message.lastTimestampUs }
      signals['video-stopped'].give()
    }
  }

  function logState({ startup, ...state }: EncoderPageSummary): void {
    console.info('[LYR2 ENCODER SUMMARY]', JSON.stringify({ destination, ...state }))
    console.info('[LYR2 ENCODER STARTUP TRACE]', JSON.stringify(startup))
  }

  /** The page sends as much as has been acknowledged, so what is refused makes it stop. */
  async function deliver(packet: EncodedVideoPacket): Promise<void> {
    if (failure) return
    try {
      if ((await onPacket(packet)) === false) throw codedError('VIDEO_ENCODER_SINK_REJECTED', 'Получатель не принял видеопакет.')
      packets++
      if (hasFailed()) return
      answer({ type: 'video-ack', bytes: packet.packet.byteLength })
      acknowledged++
    } catch (error) {
      fail(toError(error))
    }
  }

  const answer = (message: EncodedVideoAnswer) => port?.port1.postMessage(message)
  // It may have failed during a wait, which the compiler cannot see.
  const hasFailed = () => failure !== undefined

  async function end(): Promise<VideoEncoderSummary> {
    try {
      await starting?.catch(() => {})
      detach()
      const isAlive = window && !window.isDestroyed() && !window.page.isCrashed()
      if (isAlive && signals['worker-ready'].isGiven() && !signals['worker-stopped'].isGiven()) {
        window?.page.send(`${prefix}:stop`)
        await Promise.all([waitFor('worker-stopped', closing), waitFor('video-stopped', closing)])
      }
      await Promise.all(deliveries)
      if (failure) throw failure
      return videoEnd ?? { frames: 0 }
    } finally {
      close(new Error('VIDEO_ENCODER_STOPPED'))
    }
  }

  function close(reason: unknown): void {
    detach()
    opening.dispose(reason)
    closing.dispose(reason)
    port?.port1.close()
    port?.port2.close()
    window?.destroy()
    for (const unregister of registrations) unregister()
  }

  const stop = () => (stopping ??= end())

  return Object.freeze({
    start: (profile: EncoderProfile) => (starting ??= begin(profile)),
    stop,
    async abort(reason: unknown = new Error('VIDEO_ENCODER_CANCELLED')) {
      aborted = true
      failure ??= toError(reason)
      stopping ??= Promise.resolve({ frames: packets, cancelled: true })
      close(reason)
      return { cancelled: true }
    },
    dispose: stop,
    requestKeyframe: () => answer({ type: 'keyframe' }),
    diagnostics: () => ({
      packets,
      acknowledged,
      lastWorkerState,
      workerReady: signals['worker-ready'].isGiven(),
      workerStopped: signals['worker-stopped'].isGiven(),
      videoStopped: signals['video-stopped'].isGiven(),
      failed: failure !== undefined,
      inFlight: deliveries.size,
    }),
  })
}
