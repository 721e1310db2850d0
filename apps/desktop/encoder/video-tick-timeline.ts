/** Puts frames on an even grid that begins with the first: late ones take the place of their time, early ones get none. */
export function createVideoTickTimeline(fps: number) {
  if (!(fps >= 1 && fps <= 120)) throw new Error('VIDEO_TICK_FPS_INVALID')
  let origin: number | undefined
  let last = -1

  return Object.freeze({
    /** The place of a moment, both in microseconds of the media clock. */
    next(nowUs: number): number | undefined {
      if (!Number.isSafeInteger(nowUs) || nowUs < 0) throw new Error('VIDEO_TICK_TIMESTAMP_INVALID')
      origin ??= nowUs
      const index = Math.round(((nowUs - origin) * fps) / 1_000_000)
      if (index <= last) return undefined
      last = index
      return origin + Math.round((index * 1_000_000) / fps)
    },
  })
}

export type VideoTickTimeline = ReturnType<typeof createVideoTickTimeline>
