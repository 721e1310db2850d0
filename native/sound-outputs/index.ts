import { loadComponent } from '../load-component.ts'

/** A process of the studio plays for the first time; outputs have come or gone; the sound server is gone, or back. */
export type OutputNews = 'plays' | 'changed' | 'lost' | 'returned'

export interface SoundOutputs {
  /** Once for each process. From then on the sound of its children stays on the outputs it was sent to. */
  follow(listener: (news: OutputNews, process: number) => void): void
}

/** Throws when the component is not there. */
export const loadSoundOutputs = () => loadComponent<SoundOutputs>('lyr_sound_outputs')
