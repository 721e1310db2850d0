import type { SoundPlace } from '#contracts/audio/input-pcm.ts'
import { LANE_SAMPLES, placeOfSamples, REPORT, reportOf } from '#contracts/audio/sound-lanes.ts'

export interface SongLane {
  readonly memory: SharedArrayBuffer
  readonly place: Pick<SoundPlace, 'lane' | 'claim'>
}

/** Puts sound into a lane on which it leaves the page. Answers false when that has been closed. */
export function createLaneWriter({ memory, place: { lane, claim } }: SongLane) {
  const report = reportOf(memory, lane)
  const ring = new Float32Array(memory, placeOfSamples(lane), LANE_SAMPLES)
  let frames = 0

  /** Nothing in a channel is silence; one channel goes to both sides. */
  return ([left, right = left]: readonly (Float32Array | undefined)[], length: number): boolean => {
    if (report[REPORT.Claim] !== claim) return false
    for (let frame = 0; frame < length; ++frame) {
      const at = ((frames + frame) * 2) & (LANE_SAMPLES - 1)
      ring[at] = left?.[frame] ?? 0
      ring[at + 1] = right?.[frame] ?? 0
    }
    frames += length
    Atomics.store(report, REPORT.Beats, frames | 0)
    return true
  }
}
