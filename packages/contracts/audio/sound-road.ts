import { isBoolean, isFilledText, isNumberFrom, isRecord, isText, isWholeNumberFrom } from '../core/shape.ts'
import { isSoundPlace, type SoundPlace } from './input-pcm.ts'

/*
 * A film or a song can be played straight on a device by the process that has the sound of films, well ahead of time, so that no
 * standstill of the machine is heard. Such a way is called a road. The page whose mixer the sound passes through says where it leads,
 * and how loud: for a film on the port on which its sound is announced, for all songs on one of their own. The page's end of it is
 * graph/page-roads.ts, the other one native/process-audio/sound-road.h.
 */

/** An output as lists of outputs name it, empty for the one that the system chooses. `twin` counts those of the same name, from 0. */
export interface OutputName {
  readonly title: string
  readonly twin: number
}

export type RoadOrder =
  /** `place`: where the page puts the sound, if it plays that itself. */
  | { readonly type: 'road-open'; readonly road: string; readonly output: OutputName; readonly place?: SoundPlace }
  /** Reaches that gain in a straight line of so many milliseconds, which begins `after` milliseconds from now. */
  | {
      readonly type: 'road-gain'
      readonly road: string
      readonly gain: number
      readonly milliseconds: number
      readonly after: number
    }
  | { readonly type: 'road-close'; readonly road: string }
  /** From the moment when a picture is due to its light on the display. */
  | { readonly type: 'picture-delay'; readonly milliseconds: number }

/** Milliseconds from the mixer of a page to the ear, for sound that the page plays itself. */
export const SONG_DELAY = 200
/** By so much it comes later than live sound, and than a picture that begins in the same moment. */
export const SONG_LATER = SONG_DELAY - 45

/** The road can be heard from now on, or no more. */
export interface RoadNews {
  readonly type: 'road'
  readonly road: string
  readonly plays: boolean
}

const isMilliseconds = isNumberFrom(0, 3_600_000)
const isGain = isNumberFrom(0, 100)
const isTwin = isWholeNumberFrom(0)

export function isRoadOrder(value: unknown): value is RoadOrder {
  if (!isRecord(value)) return false
  const { type, road, output, place, gain, milliseconds, after } = value
  if (type === 'picture-delay') return isMilliseconds(milliseconds)
  if (!isFilledText(road)) return false
  if (type === 'road-open')
    return isRecord(output) && isText(output['title']) && isTwin(output['twin']) && (place === undefined || isSoundPlace(place))
  return type === 'road-close' || (type === 'road-gain' && isGain(gain) && isMilliseconds(milliseconds) && isMilliseconds(after))
}

export const isRoadNews = (value: unknown): value is RoadNews =>
  isRecord(value) && value['type'] === 'road' && isFilledText(value['road']) && isBoolean(value['plays'])
