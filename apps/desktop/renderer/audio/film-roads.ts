import type { OutputName, RoadNews, RoadOrder } from '#contracts/audio/sound-road.ts'
import type { EarlyEnd, EarlyRoad, TellEarly } from './graph/early-roads.ts'

interface Road {
  readonly output: OutputName
  readonly tell: TellEarly
}

/** Milliseconds. */
const FADE = 15
const LOOK = 1000
/** So little nobody sees. */
const LEAST_CHANGE = 1

/**
 * The ways of one film to the devices, on which it is played by the process that has its sound: that keeps much in store there, and
 * writes anew what lies in store when the film or its level changes.
 */
export function createFilmRoads(say: (order: RoadOrder) => void, pictureDelay: () => number) {
  const roads = new Map<string, Road>()
  let toldDelay = -Infinity
  let timer: ReturnType<typeof setInterval> | undefined

  function tellDelay(): void {
    const milliseconds = pictureDelay()
    if (Math.abs(milliseconds - toldDelay) < LEAST_CHANGE) return
    toldDelay = milliseconds
    say({ type: 'picture-delay', milliseconds })
  }

  function openRoad({ output }: EarlyEnd, tell: TellEarly): EarlyRoad {
    const road = crypto.randomUUID()
    let level = 0
    let isOpen = false
    /** When it may be heard, by the page's clock. */
    let begin = 0

    if (output) {
      timer ??= setInterval(tellDelay, LOOK)
      tellDelay()
      roads.set(road, { output, tell })
      say({ type: 'road-open', road, output })
    }
    function tellGain(milliseconds: number): void {
      const after = Math.max(0, begin - performance.now())
      if (roads.has(road)) say({ type: 'road-gain', road, gain: isOpen ? level : 0, milliseconds, after })
    }
    function set(next: number, milliseconds = 0): void {
      if (next === level) return
      level = next
      if (isOpen) tellGain(milliseconds)
    }
    return {
      set,
      place: set,
      open(on, after) {
        isOpen = on
        begin = performance.now() + after
        tellGain(FADE)
      },
      close() {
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
      for (const [road, { output }] of roads) say({ type: 'road-open', road, output })
    },
    hear: ({ road, plays }: RoadNews): void => roads.get(road)?.tell(plays),
    dispose: (): void => clearInterval(timer),
  }
}
