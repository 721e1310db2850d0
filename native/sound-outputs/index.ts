import { loadComponent } from '../load-component.ts'

/** A process of the studio plays for the first time; outputs have come or gone; the sound server is gone, or back. */
export type OutputNews = 'plays' | 'changed' | 'lost' | 'returned'

/** A device that a module of the sound server makes. */
export interface MadeDevice {
  readonly module: string
  readonly arguments: string
}

export interface SoundOutputs {
  /** Once for each process. From then on the sound of its children stays on the outputs it was sent to. */
  follow(listener: (news: OutputNews, process: number) => void): void
  /** Makes these devices unless they are there, now and whenever the sound server comes back. They outlast the studio. */
  keep(devices: readonly MadeDevice[]): void
  /** The names of all outputs; none while there is no sound server. */
  list(): readonly string[]
  /**
   * Makes an output that nobody hears, and answers its name. It comes with the sound server, however late that begins, and ends
   * with the studio.
   */
  openSilent(title: string): Promise<string>
  /** Nothing may play there any more: it would go on where it can be heard. */
  closeSilent(name: string): void
}

/** Throws when the component is not there. */
export const loadSoundOutputs = () => loadComponent<SoundOutputs>('lyr_sound_outputs')
