import { codedError } from '#contracts/core/coded-error.ts'
import { COMPOSITION_TAG_WIDTH } from '#contracts/frame/composition-tag.ts'
import type { HeldPicture } from './frame-distribution.ts'
import { safeReport } from './safe-report.ts'
import type { TaggedGpuFramePublisher, TaggedGpuFramePublisherOptions } from './tagged-frames.ts'

interface PaintedPicture extends HeldPicture {
  readonly sequence: number
}

const microseconds = () => Math.round(performance.now() * 1000)

/**
 * Reads one picture at a time. Of those that a page paints meanwhile only the newest waits, so what was painted last always
 * arrives.
 */
export function createTaggedGpuFramePublisher({
  reader,
  lookupComposition,
  onFrame,
  onError = () => {},
  onValidatedTag = () => {},
  tagRows = 2,
}: TaggedGpuFramePublisherOptions): TaggedGpuFramePublisher {
  let received = 0
  let delivered = 0
  let coalesced = 0
  let rejected = 0
  let lastTimestamp = -1
  let waiting: PaintedPicture | undefined
  let reading: Promise<void> | undefined
  let closed = false
  const report = safeReport(onError)

  /** True when somebody took the frame over; nothing when it came too late. */
  async function hand({ textureInfo, sequence: generation, release }: PaintedPicture): Promise<boolean | undefined> {
    const { codedSize, visibleRect: painted = { x: 0, y: 0, ...codedSize }, pixelFormat, handle } = textureInfo
    const { x, y, width } = painted
    const height = painted.height - tagRows
    if (pixelFormat !== 'bgra' || width < COMPOSITION_TAG_WIDTH || height <= 0)
      throw codedError('FINAL_FRAME_FORMAT_INVALID', 'Неверный формат финального кадра.')
    const { token } = await reader.readTag(handle, x, y + height)
    if (closed) return undefined
    onValidatedTag(token)
    const composition = lookupComposition(token)
    if (!composition) return false

    const visibleRect = Object.freeze({ x, y, width, height })
    const frameSize = Object.freeze({ width, height })
    const timestamp = Math.max(lastTimestamp + 1, textureInfo.timestamp ?? microseconds())
    const taken = onFrame(
      { textureInfo: { ...textureInfo, visibleRect, timestamp }, generation, topDown: true, release },
      Object.freeze({ ...composition, kind: 'final-frame', token, generation, timestamp, frameSize, visibleRect }),
    )
    if (taken) lastTimestamp = timestamp
    return taken
  }

  async function read(picture: PaintedPicture): Promise<void> {
    let taken: boolean | undefined = false
    try {
      taken = await hand(picture)
    } catch (error) {
      report(error, { operation: 'validate-final-frame', sequence: picture.sequence })
    }
    if (taken) delivered++
    else picture.release()
    if (taken === false) rejected++
  }

  async function readAll(first: PaintedPicture): Promise<void> {
    for (let next: PaintedPicture | undefined = first; next; next = takeWaiting()) await read(next)
    reading = undefined
  }

  function takeWaiting(): PaintedPicture | undefined {
    const next = waiting
    waiting = undefined
    return next
  }

  return Object.freeze({
    submit({ textureInfo, release }: HeldPicture): boolean {
      const picture = { textureInfo, release, sequence: ++received }
      if (closed) release()
      else if (reading) {
        if (waiting) coalesced++
        waiting?.release()
        waiting = picture
      } else reading = readAll(picture)
      return !closed
    },
    async whenIdle() {
      await reading
    },
    async dispose() {
      closed = true
      takeWaiting()?.release()
      await reading
    },
    diagnostics: () => ({
      closed,
      reading: reading !== undefined,
      pending: waiting !== undefined,
      received,
      delivered,
      coalesced,
      rejected,
    }),
  } satisfies TaggedGpuFramePublisher)
}
