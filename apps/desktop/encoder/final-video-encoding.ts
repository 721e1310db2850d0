import { errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import type { EncodedVideoAnswer, EncodedVideoMessage, EncoderPageStart } from '#contracts/media/encoder-page-protocol.ts'
import { pageClockSample } from '../renderer/encoder/page-clock-sample.ts'
import { createPacketCredit } from './packet-credit.ts'
import { makeRealtimeAvcConfig } from './realtime-avc-config.ts'
import { createStartupTrace } from './startup-trace.ts'
import { createVideoTickTimeline } from './video-tick-timeline.ts'

const MOST_WAITING_FRAMES = 4
const USUAL_GOP_SECONDS = 2
const CREDIT_PATIENCE_MS = 5_000

type Canvas = OffscreenCanvasRenderingContext2D

export interface FinalVideoEncodingOptions extends EncoderPageStart {
  /** Takes the packets. */
  readonly port: MessagePort
  readonly onReady: () => void
  readonly onError: (failure: { readonly code?: string; readonly message: string }) => void
  readonly onStopped: () => void
}

/**
 * Encodes what a canvas shows, at the profile's rate and by a timer of its own. Frames are drawn there as they come; while none
 * comes, the last one is encoded again.
 */
export function createFinalVideoEncoding({
  profile,
  clock,
  destination,
  warmup,
  trace,
  port,
  onReady,
  onError,
  onStopped,
}: FinalVideoEncodingOptions) {
  const { fps, width, height, gopSeconds = USUAL_GOP_SECONDS } = profile
  const frameUs = Math.round(1_000_000 / fps)
  const keyEvery = Math.max(1, Math.round(gopSeconds * fps))
  const credit = createPacketCredit(destination, fps)
  const startup = createStartupTrace(trace)
  let encoder: VideoEncoder | undefined
  /** Where frames are drawn while encoding runs. */
  let canvas: Canvas | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  let drawn = false
  let keyWanted = true
  let frames = 0
  let lastTimestampUs = -1
  let skippedForEncoder = 0
  let skippedForPacketCredit = 0
  let warmDescription: Uint8Array | undefined
  let stopping: Promise<void> | undefined

  const post = (message: EncodedVideoMessage) => port.postMessage(message)

  function report(error: unknown): void {
    const code = errorCode(error)
    const failure = { message: errorMessage(error), ...(code !== undefined && { code }) }
    post({ type: 'video-error', ...failure })
    onError(failure)
  }

  function giveUp(error: unknown): void {
    report(error)
    void stop()
  }

  async function start(): Promise<void> {
    try {
      await open()
    } catch (error) {
      giveUp(error)
    }
  }

  async function open(): Promise<void> {
    const timeline = createVideoTickTimeline(fps)
    if (!Number.isSafeInteger(clock?.tickUs) || !Number.isSafeInteger(clock?.wallUs))
      throw new Error('VIDEO_ENCODER_CLOCK_REQUIRED')
    const { tickUs, wallUs } = pageClockSample(clock)
    const nowUs = () => tickUs + Math.round((performance.timeOrigin + performance.now()) * 1000) - wallUs
    const wanted = makeRealtimeAvcConfig(profile)
    const empty = new OffscreenCanvas(width, height).getContext('2d', { alpha: false })
    const config = await supported(wanted)
    if (stopping || !empty) return
    const own = (encoder = new VideoEncoder({ output, error: giveUp }))
    own.configure(config)
    port.onmessage = ({ data }: MessageEvent<EncodedVideoAnswer>) => {
      if (data.type === 'keyframe') keyWanted = true
      else {
        credit.acknowledge(data.bytes)
        startup.note('ack', credit.counts())
      }
    }
    if (warmup) await warmUp(own, empty, nowUs())
    if (!stopping) run(own, empty, () => timeline.next(nowUs()))
  }

  /** The first picture takes an encoder much longer than the others. */
  async function warmUp(cold: VideoEncoder, empty: Canvas, timestamp: number): Promise<void> {
    startup.note('warm-start')
    empty.fillRect(0, 0, width, height)
    encode(cold, empty, timestamp, true)
    await cold.flush()
    startup.note('warm-ready')
  }

  function encode(into: VideoEncoder, from: Canvas, timestamp: number, keyFrame: boolean): void {
    const frame = new VideoFrame(from.canvas, { timestamp, duration: frameUs })
    into.encode(frame, { keyFrame })
    frame.close()
  }

  /** Encodes what is drawn at the profile's rate, until the end. */
  function run(own: VideoEncoder, empty: Canvas, nextTimestamp: () => number | undefined): void {
    let dueMs = performance.now()
    canvas = empty
    onReady()
    tick()

    function tick(): void {
      if (stopping) return
      try {
        encodeNext()
      } catch (error) {
        giveUp(error)
        return
      }
      dueMs = Math.max(dueMs + 1000 / fps, performance.now())
      timer = setTimeout(tick, dueMs - performance.now())
    }

    function encodeNext(): void {
      const queue = own.encodeQueueSize
      startup.note('tick', { queue, ...credit.counts(), frameIndex: frames, hasPixels: drawn })
      if (!drawn || !hasRoom(queue)) return
      const timestamp = nextTimestamp()
      if (timestamp === undefined) return
      encode(own, empty, timestamp, keyWanted || frames % keyEvery === 0)
      keyWanted = false
      frames++
      lastTimestampUs = timestamp
    }
  }

  function hasRoom(queue: number): boolean {
    if (queue >= MOST_WAITING_FRAMES) skippedForEncoder++
    else if (credit.allows(queue)) return true
    else skippedForPacketCredit++
    return false
  }

  function output(chunk: EncodedVideoChunk, metadata?: EncodedVideoChunkMetadata): void {
    const given = metadata?.decoderConfig?.description
    const description = given && copyOf(given)
    // Nothing is sent of the warm-up.
    if (frames === 0) {
      startup.note('warm-output', { timestampUs: chunk.timestamp })
      warmDescription = description ?? warmDescription
      return
    }
    const packet = new Uint8Array(chunk.byteLength)
    chunk.copyTo(packet)
    credit.send(packet.length)
    startup.note('output', { timestampUs: chunk.timestamp, queue: encoder?.encodeQueueSize, ...credit.counts() })
    const decoderDescription = description ?? warmDescription
    post({
      type: 'video',
      packet,
      timestampUs: chunk.timestamp,
      durationUs: chunk.duration ?? frameUs,
      keyFrame: chunk.type === 'key',
      ...(decoderDescription && { decoderDescription }),
    })
  }

  /** Shows the whole frame in the middle, on black. */
  function draw(frame: VideoFrame): void {
    if (!canvas || stopping) return
    if (!drawn) startup.note('first-pixels')
    const scale = Math.min(width / frame.displayWidth, height / frame.displayHeight)
    const [shownWidth, shownHeight] = [frame.displayWidth * scale, frame.displayHeight * scale]
    canvas.fillRect(0, 0, width, height)
    canvas.drawImage(frame, (width - shownWidth) / 2, (height - shownHeight) / 2, shownWidth, shownHeight)
    drawn = true
  }

  async function end(): Promise<void> {
    clearTimeout(timer)
    try {
      if (encoder?.state === 'configured') await encoder.flush()
      const counts = { ...credit.counts(), frames, skippedForEncoder, skippedForPacketCredit }
      post({ type: 'video-stopping', ...counts, startup: startup.entries })
      if (!(await credit.settle(CREDIT_PATIENCE_MS))) {
        const { inFlight, acknowledged } = credit.counts()
        throw new Error(`VIDEO_ENCODER_EOS_CREDIT_TIMEOUT:${inFlight}:${acknowledged}:${frames}`)
      }
    } catch (error) {
      report(error)
    }
    if (encoder && encoder.state !== 'closed') encoder.close()
    post({ type: 'video-stopped', frames, lastTimestampUs })
    port.close()
    onStopped()
  }

  function stop(): Promise<void> {
    return (stopping ??= end())
  }

  return Object.freeze({ start, draw, stop, report })
}

export type FinalVideoEncoding = ReturnType<typeof createFinalVideoEncoding>

/** The configuration as the page engine confirms it, in software where the hardware has no encoder. */
async function supported(wanted: VideoEncoderConfig): Promise<VideoEncoderConfig> {
  for (const hardwareAcceleration of ['prefer-hardware', 'no-preference'] as const) {
    const { supported: isSupported, config } = await VideoEncoder.isConfigSupported({ ...wanted, hardwareAcceleration })
    if (isSupported && config) return config
  }
  throw new Error('VIDEO_ENCODER_CONFIG_UNAVAILABLE')
}

const copyOf = (bytes: AllowSharedBufferSource): Uint8Array =>
  ArrayBuffer.isView(bytes)
    ? new Uint8Array(bytes.buffer, bytes.byteOffset, bytes.byteLength).slice()
    : new Uint8Array(bytes).slice()
