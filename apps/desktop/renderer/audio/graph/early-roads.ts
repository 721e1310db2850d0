import { PHYSICAL_AUDIO_DESTINATIONS, type AudioDestinationId } from '#contracts/audio/audio-destination.ts'
import type { EarlyEnd } from './early-end.ts'
import type { Mixes } from './mixes.ts'

/** Sound that can be fetched well before it is heard, as that of films can. */
export interface EarlySound {
  /**
   * Plays it in the graph of a device. `heard`: when the beginning of that graph's time is heard. `tell` hears whenever it begins
   * or ceases to come this way, and for how many milliseconds the other way is still needed.
   */
  playAt(context: AudioContext, heard: SharedArrayBuffer, tell: (plays: boolean, after?: number) => void): Promise<EarlyPlayer>
}

export interface EarlyPlayer {
  readonly node: AudioNode
  close(): void
}

/** The gains of a source on its way to one device, as they stand in the mixer. */
export interface EarlyRoad {
  readonly source: GainNode
  readonly bus: GainNode
  readonly route: GainNode
}

/** Milliseconds until one way takes over from the other: both have it in store by then. */
const TAKE_OVER = 300
const FADE = 0.015
/** Milliseconds in which everything in store has been heard. */
export const STORE_MS = 300

/** `time`: of the stage's graph, in seconds. */
function createSwitch(stage: GainNode, isOpen: boolean) {
  const { gain, context } = stage
  let level = isOpen ? 1 : 0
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

function openRoad(sound: EarlySound, end: EarlyEnd, live: GainNode) {
  const { context, entrance, heard, liveHeardAt } = end
  const [source, bus, route, gate] = [0, 0, 0, 0].map((gain) => new GainNode(context, { gain })) as [
    GainNode,
    GainNode,
    GainNode,
    GainNode,
  ]
  source.connect(bus).connect(route).connect(gate).connect(entrance)
  const [switchGate, switchLive] = [createSwitch(gate, false), createSwitch(live, true)]
  let player: EarlyPlayer | undefined
  let plays = false
  let isClosed = false

  /** Both ways bring each moment of a film at the same time, so nobody hears the change. */
  function take(on: boolean, after = TAKE_OVER): void {
    if (isClosed) return
    plays = on
    const time = performance.timeOrigin + performance.now() + after
    const [begin, liveBegin] = [new Float64Array(heard)[0], liveHeardAt()]
    const isInStep = after > 0 && begin && liveBegin !== undefined
    switchGate(plays, isInStep ? (time - begin) / 1000 : 0)
    switchLive(!plays, isInStep ? (time - liveBegin) / 1000 : 0)
  }

  sound.playAt(context, heard, take).then(
    (opened) => {
      player = opened
      if (isClosed) opened.close()
      else opened.node.connect(source)
    },
    // It goes on by the live way.
    () => undefined,
  )

  return {
    source,
    bus,
    route,
    hush: (on: boolean) => switchGate(plays && !on),
    close(): void {
      isClosed = true
      player?.close()
      setTimeout(() => gate.disconnect(), STORE_MS)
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
export function createEarlyRoads(mixes: Mixes) {
  const ends = new Map<AudioDestinationId, EarlyEnd>()
  const followers = new Set<(id: AudioDestinationId) => void>()

  return {
    ends: ends as ReadonlyMap<AudioDestinationId, EarlyEnd>,
    /** A device has opened or closed. */
    set(id: AudioDestinationId, end: EarlyEnd | undefined): void {
      if (end) ends.set(id, end)
      else ends.delete(id)
      for (const follow of followers) follow(id)
    },
    /** Brings a source to all devices, now and later. `routeGains`: where it leaves the mixer for those that can't have it so. */
    open(sound: EarlySound, routeGains: Readonly<Record<AudioDestinationId, GainNode>>) {
      const roads = new Map<AudioDestinationId, ReturnType<typeof openRoad>>()
      const lives = new Map<AudioDestinationId, GainNode>()

      function follow(id: AudioDestinationId): void {
        roads.get(id)?.close()
        roads.delete(id)
        const [end, live] = [ends.get(id), lives.get(id)]
        if (end && live) roads.set(id, openRoad(sound, end, live))
      }
      for (const id of PHYSICAL_AUDIO_DESTINATIONS) {
        const live = new GainNode(mixes[id].live.context)
        routeGains[id].connect(live).connect(mixes[id].live)
        lives.set(id, live)
        follow(id)
      }
      followers.add(follow)

      return {
        roads: roads as ReadonlyMap<AudioDestinationId, EarlyRoad>,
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
export type EarlySource = ReturnType<EarlyRoads['open']>
