import { createSwitch, type EarlySound } from './early-roads.ts'
import { createGainStages } from './gain-stages.ts'
import { FILE_STORE } from './mix-line.ts'
import { openMixLine, type MixLine } from './open-mix-line.ts'

/** Milliseconds in which everything in store has been heard. */
const STORE_MS = 300
const stages = createGainStages()

/**
 * Sound of files that the page plays by itself: it comes to each device by a line of its own. `output`: as it is before all gains.
 * `element`: what plays it, if anything but the graph does.
 */
export const earlyLine = (output: AudioNode, element?: HTMLMediaElement, openLine = openMixLine): EarlySound => ({
  openRoad({ entrance }, tell) {
    const { context } = entrance
    const [level, gate] = [new GainNode(context, { gain: 0 }), new GainNode(context, { gain: 0 })]
    level.connect(gate).connect(entrance)
    const switchGate = createSwitch(gate, false)
    const listening = new AbortController()
    const { signal } = listening
    let line: MixLine | undefined

    function begin(opened: MixLine): void {
      line = opened
      if (signal.aborted) return opened.close()
      opened.node.connect(level)
      // Here it is heard somewhat later than by the other way, so a change waits for a pause, and for the next beginning.
      let isOurs = !element || element.paused
      // A device that refuses a second stream would leave it silent.
      const take = () => isOurs && tell(context.state === 'running', true)
      take()
      element?.addEventListener('pause', () => (isOurs = true), { signal })
      element?.addEventListener('playing', take, { signal })
    }
    // Without a line it goes on by the live way.
    openLine(output, context as AudioContext, FILE_STORE).then(begin, () => undefined)

    return {
      set: (to, durationMs) => stages.set(level, to, durationMs),
      place: (to) => stages.place(level, to),
      open: (on) => switchGate(on),
      close() {
        listening.abort()
        line?.close(STORE_MS)
        setTimeout(() => gate.disconnect(), STORE_MS)
      },
    }
  },
})
