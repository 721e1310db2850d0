/** Reaches two thirds of the way in this time, in seconds. */
const APPROACH = 0.012

interface Ramp {
  readonly target: number
  readonly initial: number
  readonly start: number
  /** In seconds; 0 for an approach. */
  readonly duration: number
}

function valueAt({ target, initial, start, duration }: Ramp, time: number): number {
  const rest = duration > 0 ? Math.max(0, 1 - (time - start) / duration) : Math.exp(-(time - start) / APPROACH)
  return target + (initial - target) * rest
}

/** Moves gain stages of any graph without a click. Where a stage stands is computed: the audio thread is not asked. */
export function createGainStages() {
  const ramps = new WeakMap<AudioParam, Ramp>()

  return {
    set({ gain, context }: GainNode, target: number, durationMs = 0): void {
      const known = ramps.get(gain)
      if (known?.target === target) return
      const now = context.currentTime
      const initial = known ? valueAt(known, now) : gain.value
      const duration = durationMs / 1000
      ramps.set(gain, { target, initial, start: now, duration })
      gain.cancelScheduledValues(now)
      gain.setValueAtTime(initial, now)
      if (duration > 0) gain.linearRampToValueAtTime(target, now + duration)
      else gain.setTargetAtTime(target, now, APPROACH)
    },
    /** Stands there at once: only for a stage behind which nothing sounds, or a click is heard. */
    place({ gain, context }: GainNode, target: number): void {
      const known = ramps.get(gain)
      if (known?.target === target && known.initial === target) return
      const now = context.currentTime
      ramps.set(gain, { target, initial: target, start: now, duration: 0 })
      gain.cancelScheduledValues(now)
      gain.setValueAtTime(target, now)
    },
    /** Goes to silence, and keeps no memory of how it stood. */
    silence({ gain, context }: GainNode): void {
      ramps.delete(gain)
      gain.cancelScheduledValues(context.currentTime)
      gain.setTargetAtTime(0, context.currentTime, APPROACH)
    },
  }
}

export type GainStages = ReturnType<typeof createGainStages>
