import { codedError, errorCode, errorMessage, type CodedError } from '#contracts/core/coded-error.ts'
import type { FinalFrameMetadata } from '#contracts/frame/final-frame-metadata.ts'
import type { EncoderProfile } from '#contracts/media/encoded-packets.ts'
import type { VideoEncoder, VideoEncoderComponent } from '#native/video-encoder/index.ts'
import { createSignal } from '../compositor/signal.ts'
import type { Detach, NativeFrame } from '../frame/frame-distribution.ts'
import type { EncodedComposition, VideoEncoderHost, VideoEncoderHostOptions } from './video-encoder-host.ts'

const DRAIN_EVERY_MS = 5
const MOST_PACKETS = 12

export interface NativeVideoEncoderHostOptions extends VideoEncoderHostOptions {
  readonly compositor: Required<EncodedComposition>
  readonly createVideoEncoder: VideoEncoderComponent['createVideoEncoder']
}

/** Brings frames to the native encoder and its packets to the output. A slow output holds packets back in the encoder. */
export function createNativeVideoEncoderHost({
  createVideoEncoder,
  compositor,
  onPacket,
  onError,
  destination = 'stream',
  consumerId = 'video-encoder',
  beforeFrames = async () => {},
  trace = false,
}: NativeVideoEncoderHostOptions): VideoEncoderHost {
  let encoder: VideoEncoder | undefined
  let detach: Detach = () => {}
  let timer: NodeJS.Timeout | undefined
  const submissions = new Set<Promise<unknown>>()
  let draining: Promise<void> | undefined
  let starting: Promise<{ readonly ready: true }> | undefined
  let stopping: ReturnType<VideoEncoderHost['stop']> | undefined
  let failure: CodedError | undefined
  let aborted = false
  const abortion = createSignal()
  let packets = 0
  let lastTimestampUs = -1

  const isEnding = () => aborted || stopping !== undefined

  function detachFrames(): void {
    detach()
    clearInterval(timer)
  }

  /** Only the first failure counts: the others follow from it. */
  function report(error: unknown): Error {
    const described = describeFailure(error)
    if (failure || aborted) return described
    failure = described
    detachFrames()
    onError(described)
    return described
  }

  async function begin(profile: EncoderProfile): Promise<{ readonly ready: true }> {
    try {
      if (isEnding()) throw new Error('VIDEO_ENCODER_CANCELLED')
      const made = (encoder = createVideoEncoder(profile))
      await made.prepare()
      await beforeFrames()
      if (isEnding()) throw new Error('VIDEO_ENCODER_CANCELLED')
      detach = compositor.attachNative(consumerId, (frame) => submit(made, frame), { fps: profile.fps })
      timer = setInterval(() => void drain(), DRAIN_EVERY_MS)
      return { ready: true }
    } catch (error) {
      throw report(error)
    }
  }

  /** The composition keeps the frame until the answer settles. */
  async function submit(to: VideoEncoder, { textureInfo, metadata }: NativeFrame<FinalFrameMetadata>): Promise<void> {
    if (isEnding() || failure) return
    const submission = to.submit(textureInfo, metadata.frameSequence, metadata.topDown !== false).catch(report)
    submissions.add(submission)
    await submission
    submissions.delete(submission)
  }

  /** One at a time: who comes meanwhile joins. */
  function drain(): Promise<void> {
    draining ??= deliverAll()
      .catch((error: unknown) => void report(error))
      .finally(() => (draining = undefined))
    return draining
  }

  async function deliverAll(): Promise<void> {
    for (let taken = MOST_PACKETS; taken === MOST_PACKETS;) {
      if (!encoder || aborted || failure) return
      const next = encoder.poll(MOST_PACKETS)
      taken = next.length
      for (const packet of next) {
        if (aborted) return
        if (packet.timestampUs <= lastTimestampUs) throw new Error('VIDEO_ENCODER_TIMESTAMP_INVALID')
        if ((await onPacket(packet)) === false) throw new Error('VIDEO_ENCODER_SINK_REJECTED')
        lastTimestampUs = packet.timestampUs
        packets++
      }
    }
  }

  async function end() {
    detachFrames()
    await starting?.catch(() => {})
    await Promise.all(submissions)
    await encoder?.stop()
    // An output that takes nothing any more must not hold up whoever gave it up.
    await Promise.race([abortion.given, Promise.resolve(draining).then(drain)])
    if (trace) console.info('[LYR2 ENCODER SUMMARY]', JSON.stringify({ destination, ...summary(), error: failure?.code ?? null }))
    if (failure && !aborted) throw failure
    return summary()
  }

  const summary = () => ({ frames: packets, lastTimestampUs, ...encoder?.diagnostics() })

  function stop() {
    return (stopping ??= end())
  }

  return Object.freeze({
    start: (profile: EncoderProfile) => (starting ??= begin(profile)),
    stop,
    async abort() {
      aborted = true
      abortion.give()
      await stop().catch(() => {})
      return summary()
    },
    dispose: stop,
    requestKeyframe() {
      if (!isEnding()) encoder?.requestKeyframe()
    },
    setVideoBitrateKbps: (kbps: number) => !isEnding() && !failure && encoder?.setVideoBitrateKbps(kbps) === true,
    diagnostics: () => ({
      packets,
      acknowledged: packets,
      native: encoder?.diagnostics(),
      failed: failure !== undefined,
      error: failure?.code,
    }),
  })
}

function describeFailure(error: unknown): CodedError {
  const code = errorCode(error) ?? errorMessage(error)
  return codedError(code, failureText(code) ?? errorMessage(error), { cause: error })
}

function failureText(code: string): string | undefined {
  switch (code) {
    case 'VIDEO_ENCODER_PROFILE_UNAVAILABLE':
      return 'Компьютер не смог запустить кодировщик с выбранным профилем.'
    case 'VIDEO_ENCODER_PROFILE_OVERLOAD':
    case 'VIDEO_ENCODER_HARDWARE_FRAME_DROPPED':
      return 'Кодировщик не выдержал выбранную частоту кадров.'
    case 'VIDEO_ENCODER_PACKET_QUEUE_FULL':
      return 'Видео закодировано, но получатель не успевает принимать пакеты.'
    default:
      return undefined
  }
}
