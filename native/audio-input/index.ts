import type { HardwareAudioInputs } from '#contracts/audio/hardware-audio-protocol.ts'
import { loadComponent } from '../load-component.ts'

/** Throws when the component is not there. */
export const loadAudioInput = () => loadComponent<HardwareAudioInputs>('lyr_audio_input')
