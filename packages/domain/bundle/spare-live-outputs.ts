import type { StudioSettings } from '#contracts/bundle/studio-parts.ts'
import { isRecord, ownField, type PlainRecord } from '#contracts/core/shape.ts'
import { MAIN_DIRECTION_ID, outputAudioDestination, type DirectionId } from '#contracts/output/directions.ts'

const recordOf = (value: unknown): PlainRecord => (isRecord(value) ? value : {})

/** The entries of one record, but those of some keys as the other record has them, or not at all. */
function entriesBut(keys: readonly string[], wanted: unknown, current: unknown): PlainRecord {
  const taken = Object.entries(recordOf(wanted)).filter(([key]) => !keys.includes(key))
  const kept = Object.entries(recordOf(current)).filter(([key]) => keys.includes(key))
  return Object.fromEntries([...taken, ...kept])
}

function spareSound(wanted: PlainRecord, current: PlainRecord, live: readonly DirectionId[]): PlainRecord {
  return {
    ...wanted,
    routes: entriesBut(live.map(outputAudioDestination), wanted['routes'], current['routes']),
    // These levels stand over all outputs.
    buses: current['buses'],
    sourceControls: { ...recordOf(wanted['sourceControls']), ...recordOf(current['sourceControls']) },
  }
}

function sparePictures(wanted: PlainRecord, current: PlainRecord, live: readonly DirectionId[]): PlainRecord {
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

/** Makes settings that are about to be taken over leave outputs alone that are on air: the audience sees and hears no change. */
export function spareLiveOutputs(
  wanted: StudioSettings,
  current: { readonly audio: unknown; readonly output: unknown },
  live: readonly DirectionId[],
): StudioSettings {
  if (live.length === 0) return wanted
  const { audio, output, physicalOutputs } = wanted
  return {
    ...wanted,
    ...(isRecord(audio) && { audio: spareSound(audio, recordOf(current.audio), live) }),
    ...(isRecord(output) && { output: sparePictures(output, recordOf(current.output), live) }),
    ...(isRecord(physicalOutputs) && { physicalOutputs: spareDisplays(physicalOutputs, live) }),
  }
}
