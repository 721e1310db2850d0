import { PHYSICAL_AUDIO_DESTINATIONS, type AudioDestinationId } from '#contracts/audio/audio-destination.ts'
import type { OutputName } from '#contracts/audio/sound-road.ts'
import type { Mixes } from './mixes.ts'

/** A device on which another process can play what is there early. */
export interface EarlyDevice {
  readonly output: OutputName
  /** When the beginning of the mixer's time is heard, where its sound comes the live way. */
  readonly liveHeardAt: () => number | undefined
}

/**
 * Hears whenever sound begins or ceases to come the early way. Both ways bring each moment at the same time, unless the change is to
 * be `atOnce`.
 */
export type TellEarly = (plays: boolean, atOnce?: boolean) => void

/** Sound that can be fetched well before it is heard, as that of films and songs can. */
export interface EarlySound {
  /**
   * Seconds by which the hall hears it later than live sound. So long recordings and streams wait for it: whoever sings to it would be
   * late there.
   */
  readonly later?: number
  /** Opens its way to a device, on which nothing is heard at first. */
  openRoad(device: EarlyDevice): EarlyRoad
}

/** The way of a source to one device, with all gains that it has there. They act also on what is in store. */
export interface EarlyRoad {
  /** Also tells if sound comes this way already. */
  follow(tell: TellEarly): void
  /**
   * Moves there without a click, or in so many milliseconds. `share`: what the stages behind it leave of that, which changes at
   * once also while the level still moves.
   */
  set(level: number, durationMs?: number, share?: number): void
  /** Lets it be heard, or no more, so many milliseconds from now. */
  setAudible(on: boolean, after: number): void
  close(): void
}

/** Milliseconds until one way takes over from the other: both have it in store by then. */
const TAKE_OVER = 300
const FADE = 0.015

/** Open at first. `time`: of the stage's graph, in seconds. */
function createSwitch({ gain, context }: GainNode) {
  let level = 1
  return (on: boolean, time = 0): void => {
    const target = on ? 1 : 0
    if (target === level) return
    const start = Math.max(context.currentTime, time)
    gain.cancelScheduledValues(start)
    gain.setValueAtTime(level, start)
    gain.linearRampToValueAtTime(target, start + FADE)
    level = target
  }
}

function openRoad(sound: EarlySound, device: EarlyDevice, live: GainNode) {
  const road = sound.openRoad(device)
  const switchLive = createSwitch(live)
  let plays = false

  road.follow((on, atOnce = false) => {
    plays = on
    const after = atOnce ? 0 : TAKE_OVER
    const begin = device.liveHeardAt()
    const time = performance.timeOrigin + performance.now() + after
    road.setAudible(plays, after)
    switchLive(!plays, atOnce || begin === undefined ? 0 : (time - begin) / 1000)
  })

  return {
    ...road,
    hush: (on: boolean) => road.setAudible(plays && !on, 0),
    close(): void {
      road.close()
      live.gain.cancelScheduledValues(0)
      live.gain.value = 1
    },
  }
}

/**
 * Ways around the mixer for sound that need not hurry. A device can have much of it in store, so that no hold-up of the machine is
 * heard, while live sound comes by the mixer with as little in store as possible. The gains stand behind the store of the sound and
 * act at once.
 */
export function createEarlyRoads(mixes: Mixes, onDevices: (devices: readonly EarlyDevice[]) => void) {
  const devices = new Map<AudioDestinationId, EarlyDevice>()
  const followers = new Set<(id: AudioDestinationId) => void>()

  return {
    /** A device has opened or closed. */
    set(id: AudioDestinationId, device: EarlyDevice | undefined): void {
      if (device) devices.set(id, device)
      else devices.delete(id)
      onDevices([...devices.values()])
      for (const follow of followers) follow(id)
    },
    /** Brings a source to all devices, now and later. `routeGains`: where it leaves the mixer for those that can't have it so. */
    open(sound: EarlySound, routeGains: Readonly<Record<AudioDestinationId, GainNode>>) {
      const roads = new Map<AudioDestinationId, ReturnType<typeof openRoad>>()
      const lives = new Map<AudioDestinationId, GainNode>()

      function follow(id: AudioDestinationId): void {
        roads.get(id)?.close()
        roads.delete(id)
        const [device, live] = [devices.get(id), lives.get(id)]
        if (device && live) roads.set(id, openRoad(sound, device, live))
      }
      for (const id of PHYSICAL_AUDIO_DESTINATIONS) {
        const live = new GainNode(mixes[id].live.context)
        routeGains[id].connect(live).connect(mixes[id].live)
        lives.set(id, live)
        follow(id)
      }
      followers.add(follow)

      return {
        /** On the way to one device; see `EarlyRoad`. */
        set: (id: AudioDestinationId, ...level: Parameters<EarlyRoad['set']>): void => roads.get(id)?.set(...level),
        /** Not even what is in store is heard, until the sound begins anew. */
        hush: (on: boolean): void => roads.forEach((road) => road.hush(on)),
        close(): void {
          followers.delete(follow)
          for (const road of roads.values()) road.close()
          for (const live of lives.values()) live.disconnect()
        },
      }
    },
  }
}

export type EarlyRoads = ReturnType<typeof createEarlyRoads>
export type SourceRoads = ReturnType<EarlyRoads['open']>
