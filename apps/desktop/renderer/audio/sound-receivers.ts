import type { PageSound } from '#platform/sound/page-sound.ts'
import { CLOCK, clocksOf } from '#contracts/audio/sound-lanes.ts'
import { isRoadNews } from '#contracts/audio/sound-road.ts'
import type { EarlySound } from './graph/early-roads.ts'
import { loadProcessor } from './graph/graph-modules.ts'
import { createPageRoads } from './graph/page-roads.ts'
import { followOutputClock } from './output-clock.ts'
import type { ReceiverOrder } from './receiving/receiver.ts'

/** Sound from outside the page as a node of its graph. It enters whatever it is connected to, and is silent until then. */
export interface SoundReceiver extends EarlySound {
  readonly node: AudioWorkletNode
  /** Plays what comes over that port, which is the far end of a sender's, from now on. */
  connect(port: MessagePort): void
  dispose(): void
}

export interface DeviceReceiverOptions {
  readonly channels: number
  /** Milliseconds in store before it begins, and those it keeps. */
  readonly initialBufferMs?: number
  readonly targetBufferMs?: number
  /** Called once, with the first sound. */
  readonly onSound?: () => void
}

export interface SoundReceiversOptions {
  /** The graph that mixes. */
  readonly context: AudioContext
  /** When the hall hears the beginning of this graph's time, where a graph of its device lies between them. */
  readonly heardAt?: () => number | undefined
  /** Milliseconds from the moment when a film's picture is due to its light on the display, where they can be measured. */
  readonly pictureDelay?: () => number | undefined
  /** The page's shared memory for sound, where it has one; without it all sound comes in messages. */
  readonly openSound: () => Promise<PageSound>
  readonly onError: (error: unknown) => void
}

/** Program and display take about so long. */
export const USUAL_PICTURE_DELAY = 45

/**
 * Makes the nodes in which the sound of films, of other programs and of devices arrives. The sound of films is heard when
 * their pictures are seen: that needs a graph which keeps running.
 */
export function createSoundReceivers(options: SoundReceiversOptions) {
  const { context, heardAt = () => undefined, pictureDelay = () => undefined, openSound, onError } = options
  let stopClock = () => {}
  let clocks: Float64Array | undefined
  let disposed = false

  const wayOfPictures = () => pictureDelay() ?? USUAL_PICTURE_DELAY

  const sound = openSound().then(
    (opened) => {
      clocks = clocksOf(opened.memory)
      const { memory } = opened
      if (!disposed) stopClock = followOutputClock({ context, memory, heardAt, pictureDelay: wayOfPictures })
      return opened
    },
    (error: unknown) => {
      onError(error)
      return undefined
    },
  )

  async function open(name: string, channels: number, processorOptions?: object): Promise<SoundReceiver> {
    const [shared] = await Promise.all([sound, loadProcessor(context, name)])
    const node = new AudioWorkletNode(context, `lyr-${name}`, {
      numberOfInputs: 0,
      outputChannelCount: [channels],
      processorOptions,
    })
    let lane: ReturnType<PageSound['openLane']>
    const order = (message: ReceiverOrder, ports: MessagePort[] = []) => node.port.postMessage(message, ports)
    const roads = createPageRoads((message) => order({ type: 'say', message }), wayOfPictures)
    node.port.addEventListener('message', ({ data }) => {
      if (isRoadNews(data)) roads.hear(data)
    })
    node.port.start()

    return Object.freeze({
      node,
      connect(port: MessagePort) {
        lane?.close()
        lane = shared?.openLane()
        const way = shared && lane && { memory: shared.memory, place: lane.place, burst: context.baseLatency * 1000 }
        order({ type: 'connect', ...(way && { lane: way }) }, [port])
        roads.openAgain()
      },
      openRoad: roads.openRoad,
      dispose() {
        lane?.close()
        roads.dispose()
        order({ type: 'dispose' })
        node.disconnect()
      },
    })
  }

  return Object.freeze({
    /** Of a film or another program. */
    openProgram: () => open('process-audio', 2),
    /** Of a device with any number of channels. */
    async openDevice({ channels, onSound, ...buffers }: DeviceReceiverOptions): Promise<SoundReceiver> {
      const receiver = await open('hardware-audio', channels, { channels, ...buffers })
      receiver.node.port.onmessage = () => onSound?.()
      return receiver
    },
    /**
     * When the pictures are due that belong to the beginning of the graph's time, in milliseconds of the page's clock. Sound
     * is played ahead of them by as much as its way to the ear takes longer than theirs to the eye.
     */
    whenDue(): number | undefined {
      const heard = clocks?.[CLOCK.Heard]
      return heard ? heard - (clocks?.[CLOCK.Picture] ?? 0) : undefined
    },
    dispose() {
      disposed = true
      stopClock()
    },
  })
}

export type SoundReceivers = ReturnType<typeof createSoundReceivers>
