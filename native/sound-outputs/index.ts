import type { OutputName } from '#contracts/audio/sound-road.ts'
import { loadComponent } from '../load-component.ts'

/**
 * A process of the studio plays for the first time; devices have come or gone; something that the studio records fell silent,
 * because its device is gone; the sound server is gone, or back.
 */
export type OutputNews = 'plays' | 'changed' | 'silenced' | 'lost' | 'returned'

/** A device that a module of the sound server makes. */
export interface MadeDevice {
  readonly module: string
  readonly arguments: string
}

/** An output of its own that plays on some channels of a device. Lists of outputs have it under its title. */
export interface ChannelOutput {
  readonly name: string
  readonly title: string
}

export interface SoundOutputs {
  /** Once for each process. From then on the sound of its children stays on the devices they were given. */
  follow(listener: (news: OutputNews, process: number) => void): void
  /** Makes these devices unless they are there, now and whenever the sound server comes back. They outlast the studio. */
  keep(devices: readonly MadeDevice[]): void
  /**
   * What the studio's pages open until `endByName` was given its device by name: it stays there when the system chooses another
   * one, which takes along whatever plays or records on the old one. Answers what `endByName` needs, beside the output that was
   * opened: it may have been taken along at once.
   */
  beginByName(): Promise<readonly [playback: number, recording: number]>
  endByName(playback: number, recording: number, output?: string, twin?: number): Promise<void>
  /** The names of all outputs; none while there is no sound server. */
  list(): readonly string[]
  /** The one that the system chooses; its title is empty when nobody can tell. */
  usual(): Promise<OutputName>
  /**
   * Makes an output that nobody hears, and answers its name. It comes with the sound server, however late that begins, and ends
   * with the studio.
   */
  openSilent(title: string): Promise<string>
  /** Nothing may play there any more: it would go on where it can be heard. */
  closeSilent(name: string): void
  /**
   * All other channels of the device stay silent. The device is named as in lists of outputs, empty for the usual one; `twin`
   * counts those of the same name, from 0, and channels count from 1. Null for a device that has no more than two; fails when it
   * has too few. The output ends with its device.
   */
  openChannels(device: string, twin: number, channels: readonly number[]): Promise<ChannelOutput | null>
  closeChannels(name: string): void
}

/** Throws when the component is not there. */
export const loadSoundOutputs = () => loadComponent<SoundOutputs>('lyr_sound_outputs')
