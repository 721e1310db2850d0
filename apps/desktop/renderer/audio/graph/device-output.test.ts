import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { PHYSICAL_AUDIO_DESTINATIONS } from '#contracts/audio/audio-destination.ts'
import type { AudioDestination } from '#contracts/audio/audio-graph-state.ts'
import { openDeviceGraph } from './device-context.ts'
import { createDeviceOutput, type DeviceOutputOptions } from './device-output.ts'
import type { EarlyDevice } from './early-roads.ts'
import { NO_OUTPUT_SERVER } from './output-server.ts'
import { createPhysicalOutputs, type PhysicalOutputsOptions } from './physical-outputs.ts'

class Graph extends EventTarget {
  state = 'suspended'
  sinkId: unknown = ''
  audioWorklet = { addModule: async () => undefined }
  destination = { maxChannelCount: 2 }
  createChannelSplitter = () => new Node(this)
  createChannelMerger = () => new Node(this)
  getOutputTimestamp = () => ({})
  resume = async () => void (this.state = 'running')
  close = async () => void (this.state = 'closed')
  async setSinkId(id: string): Promise<void> {
    this.sinkId = id
  }
}
class Node {
  port = { postMessage() {} }
  readonly context
  constructor(context: Graph) {
    this.context = context
  }
  connect = () => this
  disconnect() {}
}
/** What devices get while nothing sounds. */
let rest = 0
class Constant extends Node {
  #offset
  constructor(context: Graph, { offset }: { readonly offset: number }) {
    super(context)
    this.#offset = offset
  }
  start(): void {
    rest = this.#offset
  }
}
beforeAll(() => {
  for (const [name, node] of Object.entries({ AudioWorkletNode: Node, GainNode: Node, ConstantSourceNode: Constant }))
    vi.stubGlobal(name, node)
})
afterAll(() => void vi.unstubAllGlobals())

test('a device that was given by name is never quite silent, for then the browser would let go of it, and nobody hears that', async () => {
  await openDeviceGraph({ AudioContext: Graph } as never, 'desk')
  expect(rest).toBeGreaterThan(0)
  expect(20 * Math.log10(rest)).toBeLessThan(-190)
})

test('songs find the device of an output also when others of its name have come or gone', async () => {
  let name = { title: 'Desk', twin: 1 }
  let device: EarlyDevice | undefined
  const output = createDeviceOutput({
    window: { AudioContext: Graph, document: { createElement: () => ({ pause() {} }) } },
    mix: { live: new Node(new Graph()), output: {} },
    channelsOf: () => undefined,
    server: { nameOutput: async () => name },
    openOn: (_: string, open: () => unknown) => open(),
    inTurn: (step: () => unknown) => step(),
    tellEarly: (next: EarlyDevice | undefined) => (device = next),
  } as unknown as DeviceOutputOptions)
  await output.play({ enabled: true, deviceId: 'second' } as AudioDestination)
  expect(device?.output).toEqual({ title: 'Desk', twin: 1 })
  name = { title: 'Desk', twin: 0 }
  output.nameAgain()
  await vi.waitFor(() => expect(device?.output).toEqual({ title: 'Desk', twin: 0 }))
  output.close()
})

test("the hall keeps to a desk's first two channels once an output of the operator's own plays on others", async () => {
  const window = Object.assign(new EventTarget(), {
    AudioContext: Graph,
    document: Object.assign(new EventTarget(), { createElement: () => ({ pause() {} }) }),
    navigator: {},
  })
  const mix = { live: new Node(new Graph()), output: {} }
  const opened: unknown[] = []
  const outputs = createPhysicalOutputs({
    window,
    mixes: new Proxy({}, { get: () => mix }),
    roads: { set() {} },
    state: () => undefined,
    refresh() {},
    server: {
      ...NO_OUTPUT_SERVER,
      async openChannels(deviceId: string, channels: readonly number[]) {
        opened.push(channels)
        return { deviceId: `${deviceId} ${channels.join()}`, close() {} }
      },
    },
  } as unknown as PhysicalOutputsOptions)
  const silent = { enabled: false, deviceId: '' }
  const routes = Object.fromEntries(PHYSICAL_AUDIO_DESTINATIONS.map((id) => [id, silent]))
  const air = { enabled: true, deviceId: 'desk' }
  outputs.follow({ routes: { ...routes, air } } as never)
  await vi.waitFor(() => expect(outputs.outputState().air?.status).toBe('ready'))
  expect(opened).toEqual([])
  outputs.follow({ routes: { ...routes, air, 'custom-1': { ...air, channels: [5, 6] } } } as never)
  await vi.waitFor(() =>
    expect(opened).toEqual([
      [5, 6],
      [1, 2],
    ]),
  )
  outputs.dispose()
})
