import type { SoundPlace } from '#contracts/audio/input-pcm.ts'
import type { RoadNews, RoadOrder } from '#contracts/audio/sound-road.ts'
import type { EarlyDevice, EarlyRoad, TellEarly } from './early-roads.ts'

interface Road {
  /** What opens it. */
  readonly opening: RoadOrder
  readonly hear: (plays: boolean) => void
}

/** Milliseconds. */
const FADE = 15
const LOOK = 1000
/** So little nobody sees. */
const LEAST_CHANGE = 1

/** The page's end of the ways on which another process plays a film, or the page's songs, on devices: it says where and how loud. */
export function createPageRoads(say: (order: RoadOrder) => void, pictureDelay?: () => number) {
  const roads = new Map<string, Road>()
  let toldDelay = -Infinity
  let timer: ReturnType<typeof setInterval> | undefined

  function tellDelay(): void {
    const milliseconds = pictureDelay?.()
    if (milliseconds === undefined || Math.abs(milliseconds - toldDelay) < LEAST_CHANGE) return
    toldDelay = milliseconds
    say({ type: 'picture-delay', milliseconds })
  }

  /** `place`: where the page puts the sound, if it plays that itself. */
  function openRoad({ output }: EarlyDevice, place?: SoundPlace): EarlyRoad {
    const road = crypto.randomUUID()
    const opening: RoadOrder = { type: 'road-open', road, output, ...(place && { place }) }
    let tell: TellEarly = () => undefined
    let plays = false
    let level = 0
    let isAudible = false
    /** When that holds from, by the page's clock. */
    let begin = 0

    timer ??= pictureDelay && setInterval(tellDelay, LOOK)
    tellDelay()
    say(opening)
    roads.set(road, {
      opening,
      hear(on) {
        plays = on
        tell(on)
      },
    })

    function tellGain(milliseconds: number): void {
      const after = Math.max(0, begin - performance.now())
      if (roads.has(road)) say({ type: 'road-gain', road, gain: isAudible ? level : 0, milliseconds, after })
    }

    return {
      follow(next) {
        tell = next
        // It gets its level first.
        queueMicrotask(() => plays && tell(true))
      },
      set(next, milliseconds = 0) {
        if (next === level) return
        level = next
        if (isAudible) tellGain(milliseconds)
      },
      setAudible(on, after) {
        isAudible = on
        begin = performance.now() + after
        tellGain(FADE)
      },
      close() {
        plays = false
        if (roads.delete(road)) say({ type: 'road-close', road })
      },
    }
  }

  return {
    openRoad,
    /** Somebody else listens now, who knows of nothing. */
    openAgain(): void {
      toldDelay = -Infinity
      if (roads.size > 0) tellDelay()
      for (const { opening } of roads.values()) say(opening)
    },
    /** Nobody listens any more. */
    lose: (): void => roads.forEach(({ hear }) => hear(false)),
    hear: ({ road, plays }: RoadNews): void => roads.get(road)?.hear(plays),
    dispose: (): void => clearInterval(timer),
  }
}
