/** The id of a device, empty for the system's choice, or none at all: then the graph runs by the clock of the machine. */
export type AudioSink = string | { readonly type: 'none' }

declare global {
  interface AudioContext {
    readonly sinkId: string | { readonly type: 'none' }
    setSinkId(sink: AudioSink): Promise<void>
  }
  interface AudioContextOptions {
    sinkId?: AudioSink
  }
}

export const SAMPLE_RATE = 48_000

export const canChooseGraphDevice = ({ AudioContext }: Window & typeof globalThis): boolean =>
  'setSinkId' in AudioContext.prototype

export const canChooseDevice = (element: HTMLMediaElement): boolean => 'setSinkId' in element

/** Whether a graph plays where it was asked to. An empty id is the system's choice. */
export const isOnDevice = ({ sinkId }: AudioContext, wanted: string): boolean =>
  sinkId === wanted || (wanted === '' && sinkId === 'default')

const RESUME_MS = 10_000

/**
 * A graph whose way to the device breaks, or whose sound server is gone, never answers. Whoever waits for it looks whether it runs,
 * and can go on.
 */
export async function runOn(context: AudioContext): Promise<void> {
  if (context.state !== 'suspended') return
  const broken = new Promise((resolve) => context.addEventListener('error', resolve, { once: true }))
  await Promise.race([context.resume(), broken, new Promise((resolve) => setTimeout(resolve, RESUME_MS))])
}

/** A graph that ended already needs no closing. */
export const closeGraph = (context: AudioContext | undefined): void =>
  void (context && context.state !== 'closed' && context.close().catch(() => undefined))

/** The window hears of it when a graph stands still because its way to the device broke. Once resumed it goes on. */
export const GRAPH_BROKEN = 'lyr-audio-graph-broken'

/** The least that is not silence: no device can play it. */
const UNHEARD = 1e-10

/**
 * After half a minute of silence the browser lets go of a device. It would open it anew for the next sound, and nobody would know
 * that this was given its device by name.
 */
function holdDevice(context: AudioContext): void {
  const sound = new ConstantSourceNode(context, { offset: UNHEARD })
  sound.connect(context.destination)
  sound.start()
}

/**
 * A graph that really plays on a device: made on one that is missing, it would run and be heard by nobody. The system's
 * choice is always there, if need be as silence.
 */
export async function openDeviceGraph(
  window: Window & typeof globalThis,
  device: string,
  latencyHint: number | 'interactive' = 'interactive',
): Promise<AudioContext> {
  const options = { sampleRate: SAMPLE_RATE, latencyHint }
  const context = new window.AudioContext({ ...options, ...(device !== '' && { sinkId: { type: 'none' } }) })
  context.addEventListener('error', () => window.dispatchEvent(new Event(GRAPH_BROKEN)))
  try {
    if (device !== '') {
      await context.setSinkId(device)
      holdDevice(context)
    }
    return context
  } catch (error) {
    closeGraph(context)
    throw error
  }
}
