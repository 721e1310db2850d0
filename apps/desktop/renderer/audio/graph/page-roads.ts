import type { SoundPlace } from '#contracts/audio/input-pcm.ts'
import type { RoadNews, RoadOrder } from '#contracts/audio/sound-road.ts'
import type { EarlyDevice, EarlyRoad, TellEarly } from './early-roads.ts'

interface Road {
  readonly open: () => void
  readonly hear: (plays: boolean) => void
}

/** Milliseconds. */
const FADE = 15
const LOOK = 1000
/** So little nobody sees. */
const LEAST_CHANGE = 1
/** What is to follow a change begins so much later: by then most devices play that. */
const STEP = 150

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
  function openRoad(device: EarlyDevice, place?: SoundPlace): EarlyRoad {
    const road = crypto.randomUUID()
    const open = () => say({ type: 'road-open', road, output: device.output, ...(place && { place }) })
    let tell: TellEarly = () => undefined
    let plays = false
    let level = 0
    let share = 1
    /** How the level moves, by the page's clock. */
    let move = { from: 0, start: 0, end: 0 }
    let isAudible = false
    /** When that holds from, by the page's clock. */
    let begin = 0

    timer ??= pictureDelay && setInterval(tellDelay, LOOK)
    tellDelay()
    open()
    roads.set(road, {
      open,
      hear(on) {
        plays = on
        tell(on)
      },
    })

    function levelNow(): number {
      const { from, start, end } = move
      const left = end - performance.now()
      return left > 0 ? level + ((from - level) * left) / (end - start) : level
    }
    /** In a straight line of so many milliseconds. Then the level goes on to where it is going. */
    function tellGain(milliseconds: number): void {
      const now = performance.now()
      const start = Math.max(now, begin)
      const order = (wanted: number, duration: number, after: number) =>
        say({ type: 'road-gain', road, gain: isAudible ? wanted * share : 0, milliseconds: duration, after })
      if (!roads.has(road)) return
      const rest = move.end - now - STEP
      const isMoving = rest > 0 && milliseconds <= FADE
      order(isMoving ? levelNow() : level, milliseconds, start - now)
      if (isMoving) order(level, rest, start - now + STEP)
    }

    return {
      follow(next) {
        tell = next
        // It gets its level first.
        queueMicrotask(() => plays && tell(true))
      },
      set(next, milliseconds = 0, nextShare = 1) {
        if (next === level && nextShare === share) return
        if (next !== level) {
          const start = performance.now()
          move = { from: levelNow(), start, end: start + milliseconds }
        }
        level = next
        share = nextShare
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
      for (const { open } of roads.values()) open()
    },
    /** Nobody listens any more. */
    lose: (): void => roads.forEach(({ hear }) => hear(false)),
    hear: ({ road, plays }: RoadNews): void => roads.get(road)?.hear(plays),
    dispose: (): void => clearInterval(timer),
  }
}

export type PageRoads = ReturnType<typeof createPageRoads>
