import type { StudioSettings } from '#contracts/bundle/studio-parts.ts'
import { isRecord, ownField, type PlainRecord } from '#contracts/core/shape.ts'
import { isEncodedDestination, type EncodedDestination } from '#contracts/media/encoded-destination.ts'
import { MAIN_DIRECTION_ID, outputAudioDestination, type DirectionId } from '#contracts/output/directions.ts'
import { applicationRouteSelection } from '../audio/audio-applications.ts'
import { restoreHardwareInputs } from '../audio/hardware-audio-inputs.ts'

/** Outputs whose displays are on air, and the stream and the recording while they run. */
export type LiveOutput = DirectionId | EncodedDestination

const recordOf = (value: unknown): PlainRecord => (isRecord(value) ? value : {})

/** The entries of one record, but those of some keys as the other record has them, or not at all. */
function entriesBut(keys: readonly string[], wanted: unknown, current: unknown): PlainRecord {
  const taken = Object.entries(recordOf(wanted)).filter(([key]) => !keys.includes(key))
  const kept = Object.entries(recordOf(current)).filter(([key]) => keys.includes(key))
  return Object.fromEntries([...taken, ...kept])
}

const soundOf = (output: LiveOutput) => (isEncodedDestination(output) ? output : outputAudioDestination(output))

/** What a profile does not name stays as it is, and so do the levels that stand over all outputs. */
function spareSound(wanted: PlainRecord, current: PlainRecord, live: readonly LiveOutput[]): PlainRecord {
  const { buses: _buses, streamMix, ...others } = wanted
  return {
    ...others,
    ...(!live.some(isEncodedDestination) && { streamMix }),
    keptRoutes: live.map(soundOf),
    sourceControls: { ...recordOf(wanted['sourceControls']), ...recordOf(current['sourceControls']) },
  }
}

function sparePictures(wanted: PlainRecord, current: PlainRecord, live: readonly LiveOutput[]): PlainRecord {
  const main = live.includes(MAIN_DIRECTION_ID) ? current : wanted
  return { ...main, directions: entriesBut(live, wanted['directions'], current['directions']) }
}

function spareDisplays(wanted: PlainRecord, live: readonly string[]): PlainRecord {
  const { outputs } = wanted
  return {
    ...wanted,
    outputs: Array.isArray(outputs) ? outputs.filter((one) => !live.includes(String(ownField(one, 'id')))) : [],
  }
}

/** Whether a microphone, an input of a desk or the sound of a program is on. */
function isAnybodyHeard({ audioInputs, externalAudio }: Pick<StudioSettings, 'audioInputs' | 'externalAudio'>): boolean {
  const programs = Object.values(recordOf(ownField(externalAudio, 'apps'))).filter(isRecord)
  return (
    ownField(ownField(externalAudio, 'microphone'), 'enabled') === true ||
    restoreHardwareInputs(audioInputs).some(({ enabled }) => enabled) ||
    programs.some((policy) => applicationRouteSelection(policy).enabled)
  )
}

/**
 * Makes settings that are about to be taken over leave outputs alone that are on air: the audience sees and hears no change.
 * Whoever speaks there goes on being heard.
 */
export function spareLiveOutputs(wanted: StudioSettings, current: StudioSettings, live: readonly LiveOutput[]): StudioSettings {
  if (live.length === 0) return wanted
  const { audioInputs: _inputs, externalAudio: _external, ...others } = wanted
  const { audio, output, physicalOutputs } = wanted
  return {
    ...(isAnybodyHeard(current) ? others : wanted),
    ...(isRecord(audio) && { audio: spareSound(audio, recordOf(current.audio), live) }),
    ...(isRecord(output) && { output: sparePictures(output, recordOf(current.output), live) }),
    ...(isRecord(physicalOutputs) && { physicalOutputs: spareDisplays(physicalOutputs, live) }),
  }
}
