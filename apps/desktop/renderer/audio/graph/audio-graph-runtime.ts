import { AUDIO_COMMAND_TYPES, type AudioCommand } from '#contracts/audio/audio-command.ts'
import type { AudioDestinationId } from '#contracts/audio/audio-destination.ts'
import type { AudioGraphState } from '#contracts/audio/audio-graph-state.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import type { AudioGraphRuntimePort, AudioGraphTransaction } from '#ports/audio/audio-graph-runtime.ts'
import { closeGraph, runOn, SAMPLE_RATE } from './device-context.ts'
import { createEarlyRoads } from './early-roads.ts'
import { createEarlySongs, type EarlySongsOptions } from './early-songs.ts'
import { createGainStages } from './gain-stages.ts'
import { createLevelMeters } from './level-meters.ts'
import { listOutputDevices, type OutputLabel } from './listed-outputs.ts'
import { createMaterialMonitors } from './material-monitors.ts'
import type { MixerClock } from './mixer-clock.ts'
import { createMixerSources } from './mixer-sources.ts'
import { createMixes } from './mixes.ts'
import { createOutputPcm, type OutputPcmOptions } from './output-pcm.ts'
import { traceOutputs } from './output-trace.ts'
import { NO_OUTPUT_SERVER, type OutputServer } from './output-server.ts'
import { createPhysicalOutputs } from './physical-outputs.ts'

export interface AudioGraphRuntimeOptions {
  readonly window: Window & typeof globalThis
  /** Names of the outputs that belong to displays. */
  readonly listDisplayAudioLabels?: () => Promise<readonly OutputLabel[]>
  readonly onOutputTrace?: ((record: object) => void) | undefined
  readonly mixerClock?: MixerClock | undefined
  readonly server?: OutputServer
  /** What plays songs on devices. Without it the page does so itself. */
  readonly songs?: Omit<EarlySongsOptions, 'mixer'> | undefined
  /** By the page's clock, when the pictures are due that belong to the beginning of the graph's time. */
  readonly whenDue?: OutputPcmOptions['whenDue']
}

/** Devices that have just begun, or run dry, tell nonsense. */
const MOST_DELAY = 300

interface Prepared {
  readonly candidate: AudioGraphState
  readonly previous: AudioGraphState | undefined
  readonly command?: AudioCommand
}

/** The studio's one mixer: everything that sounds, and every place where it is heard. */
export function createAudioGraphRuntime({
  window,
  listDisplayAudioLabels = async () => [],
  onOutputTrace,
  mixerClock,
  server = NO_OUTPUT_SERVER,
  songs: songsElsewhere,
  whenDue = () => undefined,
}: AudioGraphRuntimeOptions) {
  if (!('AudioContext' in window)) throw new Error('WEB_AUDIO_UNAVAILABLE')
  const mixer =
    mixerClock?.context ??
    new window.AudioContext({ sampleRate: SAMPLE_RATE, latencyHint: 'interactive', sinkId: { type: 'none' } })
  const mixes = createMixes(mixer)
  const stages = createGainStages()
  const songs = songsElsewhere && createEarlySongs({ mixer, ...songsElsewhere })
  const roads = createEarlyRoads(mixes, (devices) => songs?.setDevices(devices))
  const state = () => applied
  let applied: AudioGraphState | undefined
  let disposed = false

  const sources = createMixerSources({
    mixer,
    mixes,
    stages,
    roads,
    songs,
    state,
    isUnavailable: (id) => outputs.isUnavailable(id),
  })
  const outputs = createPhysicalOutputs({ window, mixes, roads, state, refresh: () => sources.apply(), server })
  const meters = createLevelMeters(mixer, mixes, sources)
  const monitors = createMaterialMonitors({ document: window.document, mixer, stages, assertOwn: sources.assertOwn, server })
  const pcm = createOutputPcm({ window, mixer, mixes, whenDue })
  const stopTrace =
    onOutputTrace && traceOutputs({ window, mixer, mixes, outputs, state, clockMode: mixerClock?.mode, receive: onOutputTrace })

  const activateProcessing = () => runOn(mixer)
  function activatePlayback(): Promise<void> {
    outputs.activate()
    return activateProcessing()
  }
  const listening = new AbortController()
  for (const name of ['pointerdown', 'keydown'])
    window.document.addEventListener(name, () => void activatePlayback().catch(() => undefined), {
      capture: true,
      signal: listening.signal,
    })

  function assertOpen(): void {
    if (disposed) throw new Error('AUDIO_OUTPUT_DISPOSED')
  }

  function take({ candidate, command }: Prepared): void {
    applied = candidate
    // What is in store of it is heard as loud as it was.
    if (command?.type === AUDIO_COMMAND_TYPES.detach) sources.unbindMediaElement(command.sourceId)
    sources.apply(command)
  }

  const transactions: AudioGraphRuntimePort<Prepared> = {
    async openOutput(candidate: AudioGraphState, command: AudioCommand): Promise<void> {
      assertOpen()
      await outputs.choose(candidate, command)
    },
    async prepare({ candidate, command }: AudioGraphTransaction): Promise<Prepared> {
      assertOpen()
      return { candidate, previous: applied && deepCopy(applied), ...(command && { command }) }
    },
    async commit(prepared: Prepared): Promise<void> {
      assertOpen()
      take(prepared)
      outputs.follow(prepared.candidate)
    },
    async rollback(prepared: Prepared | undefined): Promise<void> {
      if (!prepared) return
      applied = prepared.previous
      if (applied) outputs.follow(applied)
      if (applied) sources.apply()
      else sources.silence()
    },
    async dispose(): Promise<void> {
      if (disposed) return
      disposed = true
      outputs.dispose()
      stopTrace?.()
      pcm.dispose()
      listening.abort()
      monitors.dispose()
      meters.dispose()
      sources.dispose()
      mixerClock?.stop()
      closeGraph(mixer)
    },
  }

  return Object.freeze({
    ...transactions,
    bindMediaElement: sources.bindMediaElement,
    bindAudioNode: sources.bindAudioNode,
    unbindMediaElement: sources.unbindMediaElement,
    /** How a song that the graph itself plays can be had before it is heard. */
    earlySong: (output: AudioNode) => songs?.open(output),
    forkSource: sources.forkSource,
    getSourceToken: sources.getSourceToken,
    followSounds: sources.followSounds,
    setMaterialSuppressed: sources.setMaterialSuppressed,
    pauseMediaElement: sources.pauseMediaElement,
    seekMediaElement: sources.seekMediaElement,
    setMediaPlaybackEnd: sources.setMediaPlaybackEnd,
    replaceMediaSound: sources.replaceMediaSound,
    registerProcessAudioNode: sources.registerProcessAudioNode,
    readProcessAudioNode: sources.readProcessAudioNode,
    getProcessingContext: () => mixer,
    airHeardAt: outputs.airHeardAt,
    /** Milliseconds until the hall hears what the mixer plays now; 0 while it hears nothing. */
    airDelay(): number {
      const begin = outputs.airHeardAt()
      const delay = begin === undefined ? 0 : begin + mixer.currentTime * 1000 - performance.timeOrigin - performance.now()
      return Math.min(MOST_DELAY, Math.max(0, delay))
    },
    activateProcessing,
    activatePlayback,
    getDestinationStream: (id: AudioDestinationId): MediaStream | undefined =>
      Object.hasOwn(mixes, id) ? mixes[id].output.stream : undefined,
    outputState: outputs.outputState,
    /** From now on nothing is heard on any device. The mixes go on for whoever records them. */
    closeOutputs: outputs.dispose,
    listOutputDevices: ({ labelDisplays = true } = {}) =>
      listOutputDevices(window, labelDisplays ? listDisplayAudioLabels : async () => []),
    observeSourceLevel: meters.observeSourceLevel,
    observeProcessSourceLevel: meters.observeProcessSourceLevel,
    observeMaterialStream: meters.observeMaterialStream,
    observeDestinationLevel: meters.observeDestinationLevel,
    createCompositionMeter: meters.createCompositionMeter,
    createMaterialMonitor: monitors.createMaterialMonitor,
    prepareOutputPcm: pcm.prepareOutputPcm,
    startDestinationClock: pcm.startDestinationClock,
  })
}

export type AudioGraphRuntime = ReturnType<typeof createAudioGraphRuntime>
