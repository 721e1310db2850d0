import type { MediaClockSample } from '#contracts/media/encoded-packets.ts'

/** The clock by which a native encoder stamps its packets. */
export interface OutputClockComponent {
  sample(): MediaClockSample
}

export interface OutputMediaClockOptions {
  /** Loads the native clock where pictures are encoded natively. Without it the monotonic clock of the process counts. */
  readonly loadOutputClock?: () => OutputClockComponent
}

/** Reads the one clock that stamps picture and sound, together with the wall clock that pages share. */
export function createOutputMediaClock({ loadOutputClock }: OutputMediaClockOptions = {}) {
  let component: OutputClockComponent | undefined

  return function sampleOutputMediaClock(): MediaClockSample {
    if (!loadOutputClock)
      return {
        tickUs: Number(process.hrtime.bigint() / 1000n),
        wallUs: Math.round((performance.timeOrigin + performance.now()) * 1000),
      }
    component ??= loadOutputClock()
    const { tickUs, wallUs } = component.sample() ?? {}
    if (!Number.isSafeInteger(tickUs) || !Number.isSafeInteger(wallUs)) throw new Error('OUTPUT_CLOCK_SAMPLE_INVALID')
    return { tickUs, wallUs }
  }
}
