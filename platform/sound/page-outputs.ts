import type { OutputName } from '#contracts/audio/sound-road.ts'
import type { PageLink } from '../page/page-link.ts'
import { createDeviceOpenings } from './device-openings.ts'
import {
  BEGIN_BY_NAME,
  CLOSE_CHANNELS,
  END_BY_NAME,
  OPEN_CHANNELS,
  PICTURE_DELAY_CHANNEL,
  SOUND_OUTPUTS_CHANNEL,
  USUAL_OUTPUT,
  type SoundOutputsNews,
} from './sound-messages.ts'

/** Plays on some channels of a device and leaves the others silent. */
export interface DeviceChannels {
  /** Among the browser's devices. */
  readonly deviceId: string
  close(): void
}

export interface PageOutputs {
  /** The sound server is gone, with all that played on it; or it is back, and what is to be heard must begin anew. */
  onServer(listener: (state: 'lost' | 'returned') => void): () => void
  /** Something that the page records is silent, because its device has gone. Its track says nothing about that. */
  onInputLost(listener: () => void): () => void
  /** What the device is called that the system chooses. Fails when nobody can tell. */
  usualOutput(): Promise<OutputName>
  /** The same device by its own id. Nothing when nobody can tell. */
  usualDevice(): Promise<string | undefined>
  /** How other processes find a device of the browser's list. Nothing when it is missing. */
  nameOutput(deviceId: string): Promise<OutputName | undefined>
  /** What is opened meanwhile was given its device by name, and stays there when the system chooses another one. */
  byName<Opened>(open: () => Promise<Opened>, deviceId?: string): Promise<Opened>
  /**
   * An output of two channels (or one) that leads to these of a device, counted from 1. Nothing when the device has no more than
   * two; fails when it has too few.
   */
  openChannels(deviceId: string, channels: readonly number[]): Promise<DeviceChannels | undefined>
  /**
   * Milliseconds from the moment when a film's picture is due to its light on the audience's display. Nothing as long as none has
   * been seen there.
   */
  pictureDelay(): number | undefined
}

const LOOK_MS = 250
const MOST_LOOKS = 40

const listOutputs = async () => (await navigator.mediaDevices.enumerateDevices()).filter(({ kind }) => kind === 'audiooutput')

/** Outputs are in the browser's list a moment after the sound server has them. */
async function untilListed(title?: string): Promise<MediaDeviceInfo | undefined> {
  for (let look = 0; look < MOST_LOOKS; ++look) {
    const found = (await listOutputs()).find(({ label }) => title === undefined || label === title)
    if (found) return found
    await new Promise((resolve) => setTimeout(resolve, LOOK_MS))
  }
  return undefined
}

const usualOutput = async (link: PageLink) => (await link.invoke(USUAL_OUTPUT)) as OutputName

async function usualDevice(link: PageLink): Promise<string | undefined> {
  const { title, twin } = await usualOutput(link)
  return (await listOutputs()).filter(({ label }) => label === title)[twin]?.deviceId
}

/** A number that nothing ever gets at the sound server. */
const NOTHING = 0xffff_ffff

/** Something else may begin to play by the system's choice while a microphone opens, and the other way round. */
async function byName<Opened>(
  link: PageLink,
  kind: 'output' | 'input',
  open: () => Promise<Opened>,
  deviceId?: string,
): Promise<Opened> {
  // Sound matters more than this.
  const first = (await link.invoke(BEGIN_BY_NAME).catch(() => undefined)) as readonly unknown[] | undefined
  const opened = await open()
  if (first) {
    const [playback, recording] = first
    const own = kind === 'output' ? [playback, NOTHING] : [NOTHING, recording]
    const output = deviceId === undefined ? undefined : await nameOutput(deviceId).catch(() => undefined)
    await link.invoke(END_BY_NAME, ...own, ...(output ? [output.title, output.twin] : [])).catch(() => undefined)
  }
  return opened
}

/** Microphones and the sound of cameras are asked for by their ids, unless the system may choose. */
function keepInputs(link: PageLink): void {
  const { mediaDevices } = navigator
  const open = mediaDevices.getUserMedia.bind(mediaDevices)
  const openOn = createDeviceOpenings({ byName: (begin) => byName(link, 'input', begin) })
  mediaDevices.getUserMedia = (wish) => {
    const { audio } = wish ?? {}
    return audio ? openOn(audio === true ? undefined : audio.deviceId, () => open(wish)) : open(wish)
  }
}

async function nameOutput(deviceId: string): Promise<OutputName | undefined> {
  if (deviceId === 'default' || deviceId === '') return { title: '', twin: 0 }
  const outputs = await listOutputs()
  const device = outputs.find((one) => one.deviceId === deviceId)
  // Without a name the usual one would be meant.
  return device?.label
    ? { title: device.label, twin: outputs.filter(({ label }) => label === device.label).indexOf(device) }
    : undefined
}

async function openChannels(link: PageLink, deviceId: string, channels: readonly number[]): Promise<DeviceChannels | undefined> {
  const name = await nameOutput(deviceId)
  // The browser says by itself that this one is missing.
  if (!name) return undefined
  const output = (await link.invoke(OPEN_CHANNELS, name.title, name.twin, channels)) as { name: string; title: string } | null
  if (!output) return undefined
  const close = () => link.send(CLOSE_CHANNELS, output.name)
  const listed = await untilListed(output.title)
  if (listed) return { deviceId: listed.deviceId, close }
  close()
  throw new Error('Звуковое устройство не открылось.')
}

/** Brings the news of the sound outputs to the page, in the browser's own way where it has one. */
export function followPageOutputs(link: PageLink): PageOutputs {
  const listeners = new Set<(state: 'lost' | 'returned') => void>()
  const inputListeners = new Set<() => void>()

  async function follow(news: SoundOutputsNews): Promise<void> {
    if (news === 'returned') await untilListed()
    if (news === 'silenced') for (const listener of [...inputListeners]) listener()
    else if (news !== 'changed') for (const listener of [...listeners]) listener(news)
    if (news !== 'lost') navigator.mediaDevices.dispatchEvent(new Event('devicechange'))
  }
  keepInputs(link)
  link.on(SOUND_OUTPUTS_CHANNEL, (news) => void follow(news as SoundOutputsNews))
  let pictureDelay: number | undefined
  link.on(PICTURE_DELAY_CHANNEL, (delay) => (pictureDelay = Number(delay)))

  return {
    onServer(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    onInputLost(listener) {
      inputListeners.add(listener)
      return () => void inputListeners.delete(listener)
    },
    usualOutput: () => usualOutput(link),
    usualDevice: () => usualDevice(link),
    nameOutput,
    byName: (open, deviceId) => byName(link, 'output', open, deviceId),
    openChannels: (deviceId, channels) => openChannels(link, deviceId, channels),
    pictureDelay: () => pictureDelay,
  }
}
