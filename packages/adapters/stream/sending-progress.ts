const LONGEST_UNREAD = 65_536

export interface SendingProgressOptions {
  readonly now: () => number
  readonly onFirstFrame: () => void
  /** When this frame is due, in microseconds from the first one on. */
  readonly timeOfFrame: (number: number) => number
}

/** Reads how far ffmpeg has got from its progress reports, which come in blocks of lines. */
export function createSendingProgress({ now, onFirstFrame, timeOfFrame }: SendingProgressOptions) {
  let unread = ''
  let blockFrames: number | undefined
  let frameCount = 0
  let finalFrameCount: number | undefined
  let outputTimeUs: number | undefined
  /** The reports count their time from the first of them on, which comes late when the server or the machine is slow. */
  let countedFromUs: number | undefined
  let lastProgressAt = 0

  function readLine(line: string): void {
    const frames = /^frame=\s*(\d+)/.exec(line)?.[1]
    if (frames !== undefined) {
      blockFrames = Number(frames)
      if (blockFrames <= frameCount) return
      const isFirst = frameCount === 0
      frameCount = blockFrames
      lastProgressAt = now()
      if (isFirst) onFirstFrame()
    }
    const time = /^out_time_us=\s*(\d+)/.exec(line)?.[1]
    if (time !== undefined) {
      if (outputTimeUs === undefined && blockFrames) countedFromUs = Math.max(0, timeOfFrame(blockFrames) - Number(time))
      outputTimeUs = Number(time)
    }
    if (line === 'progress=end') finalFrameCount = blockFrames
    if (line === 'progress=end' || line === 'progress=continue') blockFrames = undefined
  }

  function read(text: string): void {
    unread += text
    if (unread.length > LONGEST_UNREAD) throw new Error('STREAM_PROGRESS_LIMIT')
    const lines = unread.split('\n')
    unread = lines.pop() ?? ''
    for (const line of lines) readLine(line.trim())
  }

  return Object.freeze({
    read,
    /** `finalFrameCount` stands only once the process has said that it is through. */
    state: () => ({ frameCount, finalFrameCount, outputTimeUs, countedFromUs, lastProgressAt }),
  })
}
