/*
 * Builds the starting state of the audio graph from fixed tables. The state is stopped at revision
 * 0, and each destination gets a complete on/off table over the source buses, so a bus that is not
 * in the destination's list is written as false rather than left out.
 */
import {
  AUDIO_BUSES,
  AUDIO_DESTINATION_LABELS,
  AUDIO_DESTINATIONS,
  isCustomAudioDestination,
  SOURCE_AUDIO_BUSES,
  type AudioDestinationId,
  type SourceAudioBus,
} from '#contracts/audio/audio-destination.ts'
import type { AudioDestination, AudioGraphState } from '#contracts/audio/audio-graph-state.ts'
import { defaultStreamAudioMix } from '#contracts/audio/stream-audio-mix.ts'

const PROGRAM_BUSES: readonly SourceAudioBus[] = ['material', 'player', 'sampler', 'capture', 'microphone', 'auxiliary']
const CONFERENCE_BUSES: readonly SourceAudioBus[] = ['material', 'player', 'sampler', 'microphone']

/**
 * Destinations without an entry here start with an empty device id.
 */
const DEVICES: Partial<Record<AudioDestinationId, string>> = {
  air: 'default',
  record: 'internal',
  stream: 'internal',
  monitor: 'default',
}

function initialDestination(id: AudioDestinationId): AudioDestination {
  const isCustom = isCustomAudioDestination(id)
  // A conference starts without the capture and auxiliary buses, and a custom destination starts
  // with no bus at all.
  const heard = id === 'conference' ? CONFERENCE_BUSES : isCustom ? [] : PROGRAM_BUSES
  // Having a device does not mean being on: the monitor has one from the start but is not enabled.
  return {
    enabled: ['air', 'record', 'stream'].includes(id),
    deviceId: DEVICES[id] ?? '',
    ...(isCustom && { name: AUDIO_DESTINATION_LABELS[id], channels: [1, 2] }),
    buses: Object.fromEntries(SOURCE_AUDIO_BUSES.map((bus) => [bus, heard.includes(bus)])) as Record<SourceAudioBus, boolean>,
  }
}

/** The mixer that nobody has set up yet: the hall, the recording and the stream hear everything but the preview. */
export const initialAudioGraph = (): AudioGraphState => ({
  revision: 0,
  status: 'stopped',
  deviceId: 'default',
  buses: Object.fromEntries(
    AUDIO_BUSES.map((bus) => [bus, { level: 1, muted: false, enabled: true }]),
  ) as AudioGraphState['buses'],
  routes: Object.fromEntries(AUDIO_DESTINATIONS.map((id) => [id, initialDestination(id)])) as AudioGraphState['routes'],
  sources: {},
  sourceControls: {},
  streamMix: defaultStreamAudioMix(),
})
