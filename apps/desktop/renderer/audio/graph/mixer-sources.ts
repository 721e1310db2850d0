import type { AudioCommand } from '#contracts/audio/audio-command.ts'
import { AUDIO_DESTINATIONS, type AudioDestinationId } from '#contracts/audio/audio-destination.ts'
import type { AudioGraphState } from '#contracts/audio/audio-graph-state.ts'
import { ownEntry } from '#contracts/core/shape.ts'
import { isEncodedDestination } from '#contracts/media/encoded-destination.ts'
import { resolveAudioRouteLevel } from '#domain/audio/audio-route-level.ts'
import { resolveAudioSendGain } from '#domain/audio/audio-sends.ts'
import type { EarlyRoads, EarlySound, SourceRoads } from './early-roads.ts'
import type { EarlySongs } from './early-songs.ts'
import { createFilePlaybackEnvelope, type FilePlaybackEnvelope } from './file-playback-envelope.ts'
import type { GainStages } from './gain-stages.ts'
import type { Mixes } from './mixes.ts'
import { stopListening } from './stop-listening.ts'

export interface MixerSourcesOptions {
  readonly mixer: AudioContext
  readonly mixes: Mixes
  readonly stages: GainStages
  readonly roads: EarlyRoads
  readonly songs: Pick<EarlySongs, 'open'> | undefined
  readonly state: () => AudioGraphState | undefined
  /** An output that can't play gets nothing. */
  readonly isUnavailable: (destinationId: AudioDestinationId) => boolean
}

interface Entry {
  /** What the file's envelope opens and closes; the node itself where there is none. */
  readonly node: AudioNode
  readonly element?: HTMLMediaElement
  readonly envelope?: FilePlaybackEnvelope | undefined
  readonly sourceGain: GainNode
  readonly busGain: GainNode
  readonly routeGains: Readonly<Record<AudioDestinationId, GainNode>>
  /** How its sound can be had well before it is heard. */
  early?: EarlySound | undefined
  /** Its ways to the devices then. */
  roads?: SourceRoads
  connected: boolean
  token: number
}

export interface SourceIdentity {
  readonly element?: HTMLMediaElement
  readonly node?: AudioNode
}

/** Everything that sounds in the mixer, each with gains of its own on its way into every mix. */
export function createMixerSources({ mixer, mixes, stages, roads, songs, state, isUnavailable }: MixerSourcesOptions) {
  const installed = new Map<string, Entry>()
  const elements = new WeakMap<HTMLMediaElement, Entry>()
  // An element can become a source only once in its life.
  const outlets = new WeakMap<HTMLMediaElement, MediaElementAudioSourceNode>()
  const suppressed = new Set<string>()
  const applications = new Map<string, { readonly node: AudioNode; readonly end: () => void }>()
  const followers = new Set<() => void>()
  let lastToken = 0

  const silentStage = () => {
    const stage = mixer.createGain()
    stage.gain.value = 0
    return stage
  }

  function assertOwn(node: AudioNode): void {
    if (node.context !== mixer) throw new Error('AUDIO_NODE_CONTEXT_MISMATCH')
  }

  const createEntry = (source: Pick<Entry, 'node' | 'element' | 'envelope' | 'early'>): Entry => ({
    ...source,
    sourceGain: silentStage(),
    busGain: silentStage(),
    routeGains: Object.fromEntries(AUDIO_DESTINATIONS.map((id) => [id, silentStage()])) as Entry['routeGains'],
    connected: false,
    token: 0,
  })

  /** The browser keeps a player that was closed as long as the mixer runs: its gains must not stay with it. */
  function forgetClosed(element: HTMLMediaElement): void {
    if (!element.hasAttribute('src') && !element.srcObject && !elements.get(element)?.connected) elements.delete(element)
  }
  const followEmptied = ({ target }: Event) => forgetClosed(target as HTMLMediaElement)

  function entryOf(element: HTMLMediaElement): Entry {
    const known = elements.get(element)
    if (known) return known
    const envelope = createFilePlaybackEnvelope(mixer, element)
    const node = outlets.get(element) ?? mixer.createMediaElementSource(element)
    outlets.set(element, node)
    const entry = createEntry({ node, element, envelope })
    elements.set(element, entry)
    // Most are closed only after they have left the mixer.
    element.addEventListener('emptied', followEmptied)
    return entry
  }

  /* ------------------------------------------------------------ gains */

  function mixLevel({ buses: { master }, streamMix }: AudioGraphState, id: AudioDestinationId): number {
    if (master.muted || !master.enabled || isUnavailable(id)) return 0
    return master.level * (id === 'record' || id === 'stream' ? (streamMix.master ?? 1) : 1)
  }

  function applyMixes(current: AudioGraphState, durationOf: (id: string) => number | undefined): void {
    for (const id of AUDIO_DESTINATIONS)
      for (const stage of [mixes[id].gain, mixes[id].live]) stages.set(stage, mixLevel(current, id), durationOf('master'))
  }

  function applySource(current: AudioGraphState, id: string, entry: Entry, durationOf: (id: string) => number | undefined): void {
    const source = ownEntry(current.sources, id)
    const busId = source?.bus ?? 'material'
    const bus = current.buses[busId]
    const isSilent = !source || source.muted || source.userMuted || suppressed.has(source.materialId ?? '')
    const level = isSilent ? 0 : source.level * (source.userLevel ?? 1)
    const durationMs = durationOf(id)
    // A file that is about to fade in must not begin while its level is still on its way down.
    const isAtOnce = !durationMs && entry.envelope?.isClosed()
    if (isAtOnce) stages.place(entry.sourceGain, level)
    else stages.set(entry.sourceGain, level, durationMs)
    const busLevel = bus.muted || !bus.enabled ? 0 : bus.level
    stages.set(entry.busGain, busLevel, durationOf(busId))
    for (const destinationId of AUDIO_DESTINATIONS) {
      const send = source ? resolveAudioSendGain(current, id, destinationId) : 0
      const sent = send && send * resolveAudioRouteLevel(current, id, destinationId)
      stages.set(entry.routeGains[destinationId], sent)
      const share = busLevel * sent * mixLevel(current, destinationId)
      const heardIn = isAtOnce ? 0 : (durationMs ?? durationOf(busId) ?? durationOf('master'))
      entry.roads?.set(destinationId, level, heardIn, share)
    }
  }

  function apply(command?: AudioCommand): void {
    const current = state()
    if (!current) return
    // Only what the command names moves in its time; everything else moves at once.
    const durationOf = (id: string) =>
      command && 'durationMs' in command && command.sourceId === id ? command.durationMs : undefined
    applyMixes(current, durationOf)
    for (const [id, entry] of installed) applySource(current, id, entry, durationOf)
  }

  /* ------------------------------------------------------------ chains */

  function connect(entry: Entry): void {
    const { node, envelope, sourceGain, busGain, routeGains, early } = entry
    envelope?.connect(node)
    ;(envelope?.output ?? node).connect(sourceGain)
    sourceGain.connect(busGain)
    for (const id of AUDIO_DESTINATIONS) {
      const way = busGain.connect(routeGains[id])
      const waits = early?.later && isEncodedDestination(id)
      ;(waits ? way.connect(new DelayNode(mixer, { delayTime: early.later })) : way).connect(mixes[id].gain)
      if (!early) routeGains[id].connect(mixes[id].live)
    }
    if (early) entry.roads = roads.open(early, routeGains)
    entry.connected = true
  }

  function disconnect(entry: Entry): void {
    const { node, envelope, element, sourceGain, busGain, routeGains } = entry
    if (!entry.connected) return
    entry.connected = false
    entry.roads?.close()
    delete entry.roads
    stopListening(envelope?.output ?? node, sourceGain)
    for (const stage of [busGain, ...Object.values(routeGains)]) stage.disconnect()
    envelope?.disconnect(node)
    if (!element) return
    element.muted = true
    element.dataset['audioGraphBound'] = 'false'
    forgetClosed(element)
  }

  function install(sourceId: string, entry: Entry): void {
    const before = installed.get(sourceId)
    try {
      if (!entry.connected) connect(entry)
      entry.token = ++lastToken
      installed.set(sourceId, entry)
      apply()
    } catch (failure) {
      disconnect(entry)
      putBack(sourceId, before === entry ? undefined : before, failure)
      throw failure
    }
    for (const [id, other] of installed) if (other === entry && id !== sourceId) installed.delete(id)
    if (before && before !== entry) disconnect(before)
    for (const follow of followers) follow()
  }

  function putBack(sourceId: string, before: Entry | undefined, failure: unknown): void {
    if (!before) {
      installed.delete(sourceId)
      return
    }
    installed.set(sourceId, before)
    try {
      apply()
    } catch (second) {
      throw new AggregateError([failure, second], 'Не удалось восстановить звуковой источник.')
    }
  }

  function unbindMediaElement(sourceId: string, { element, node }: SourceIdentity = {}): void {
    const entry = installed.get(sourceId)
    if (!entry || (element && entry.element !== element) || (node && entry.node !== node)) return
    disconnect(entry)
    installed.delete(sourceId)
  }

  return {
    apply,
    /** The mixer stops sounding, whatever it was told before. */
    silence(): void {
      for (const entry of installed.values()) {
        stages.silence(entry.sourceGain)
        for (const id of AUDIO_DESTINATIONS) entry.roads?.set(id, 0)
      }
    },
    entry: (sourceId: string): Readonly<Entry> | undefined => installed.get(sourceId),
    assertOwn,

    bindMediaElement(sourceId: string, element: HTMLMediaElement): void {
      const entry = entryOf(element)
      const source = ownEntry(state()?.sources, sourceId)
      // A pad is heard when it is pressed, and a film with its picture.
      const isLive = !entry.envelope || source?.bus === 'sampler' || source?.sourceKind === 'video'
      if (!entry.connected) entry.early = isLive ? undefined : songs?.open(entry.envelope.output, element)
      install(sourceId, entry)
      element.volume = 1
      element.dataset['audioGraphBound'] = 'true'
      element.muted = false
    },
    /** `early`: the same sound, for devices that can have it before it is heard. */
    bindAudioNode(sourceId: string, node: AudioNode, early?: EarlySound): void {
      assertOwn(node)
      if (installed.get(sourceId)?.node !== node) install(sourceId, createEntry({ node, early }))
    },
    unbindMediaElement,
    forkSource(sourceId: string, forkId: string): void {
      const source = installed.get(sourceId)
      if (!source?.connected) throw new Error('Выбранный аудиовход сейчас недоступен.')
      install(forkId, createEntry({ node: source.envelope?.output ?? source.node, early: source.early }))
    },
    getSourceToken: (sourceId: string): number => installed.get(sourceId)?.token ?? 0,
    /** Tells whenever a source gets its sound, or another one. The state of the mixer says nothing of that. */
    followSounds(follow: () => void): () => void {
      followers.add(follow)
      return () => void followers.delete(follow)
    },
    setMaterialSuppressed(materialId: string, on: boolean): void {
      if (on) suppressed.add(materialId)
      else suppressed.delete(materialId)
      apply()
    },

    /** Silent at once, unless what a device has in store is to be heard to its end. */
    async pauseMediaElement(
      element: HTMLMediaElement,
      { stillWanted = () => true, isHeardOut = false }: { stillWanted?: () => boolean; isHeardOut?: boolean } = {},
    ): Promise<void> {
      const { envelope, roads: own } = elements.get(element) ?? {}
      if (!element.paused && !isHeardOut) own?.hush(true)
      if (envelope) await envelope.pause(stillWanted)
      else element.pause()
      if (!element.paused) own?.hush(false)
    },
    async seekMediaElement(element: HTMLMediaElement, seek: () => unknown): Promise<void> {
      const envelope = elements.get(element)?.envelope
      await (envelope ? envelope.seek(seek) : seek())
    },
    /** Lets a node be heard in place of an element that only keeps the time; without a node, the element itself again. */
    replaceMediaSound: (element: HTMLMediaElement, node?: AudioNode, at?: number): void =>
      entryOf(element).envelope?.replace(node, at),
    setMediaPlaybackEnd: (element: HTMLMediaElement, end?: number | null): void => elements.get(element)?.envelope?.setEnd(end),

    registerProcessAudioNode(id: string, node: AudioNode): () => void {
      assertOwn(node)
      applications.get(id)?.end()
      // Without a way to the output a node would stand still until somebody routes it.
      const tap = silentStage()
      node.connect(tap).connect(mixer.destination)
      const registration = {
        node,
        end() {
          if (applications.get(id) !== registration) return
          applications.delete(id)
          node.disconnect(tap)
          tap.disconnect()
        },
      }
      applications.set(id, registration)
      return registration.end
    },
    readProcessAudioNode: (id: string): AudioNode | undefined => applications.get(id)?.node,

    dispose(): void {
      for (const { end } of [...applications.values()]) end()
      for (const id of [...installed.keys()]) unbindMediaElement(id)
    },
  }
}

export type MixerSources = ReturnType<typeof createMixerSources>
