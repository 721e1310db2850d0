import { type EarlySound, STORE_MS } from './early-roads.ts'
import { FILE_STORE } from './mix-line.ts'
import { openMixLine } from './open-mix-line.ts'

/**
 * Sound of files that the page plays by itself: it comes to each device by a line of its own. `output`: as it is before all gains.
 * `element`: what plays it, if anything but the graph does.
 */
export const earlyLine = (output: AudioNode, element?: HTMLMediaElement, openLine = openMixLine): EarlySound => ({
  async playAt(context, _, tell) {
    const line = await openLine(output, context, FILE_STORE)
    const listening = new AbortController()
    // Here it is heard somewhat later than by the other way, so a change waits for a pause, and for the next beginning.
    let isOurs = !element || element.paused
    // A device that refuses a second stream would leave it silent.
    const take = () => isOurs && tell(context.state === 'running', 0)
    take()
    element?.addEventListener('pause', () => (isOurs = true), { signal: listening.signal })
    element?.addEventListener('playing', take, { signal: listening.signal })
    return {
      node: line.node,
      close() {
        listening.abort()
        line.close(STORE_MS)
      },
    }
  },
})
