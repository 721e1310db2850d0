import type { MediaClockSample } from '#contracts/media/encoded-packets.ts'
import { loadComponent } from '../load-component.ts'

export interface OutputClock {
  sample(): MediaClockSample
}

/** Throws when the component is not there. */
export const loadOutputClock = () => loadComponent<OutputClock>('lyr_output_clock')
