import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { AudioDestination } from '#contracts/audio/audio-graph-state.ts'
import { openDeviceGraph } from './device-context.ts'
import { createDeviceOutput, type DeviceOutputOptions } from './device-output.ts'
import type { EarlyDevice } from './early-roads.ts'

class Graph extends EventTarget {
  state = 'suspended'
  sinkId: unknown = ''
  audioWorklet = { addModule: async () => undefined }
  getOutputTimestamp = () => ({})
  resume = async () => void (this.state = 'running')
  close = async () => void (this.state = 'closed')
  async setSinkId(id: string): Promise<void> {
    this.sinkId = id
  }
}
class Node {
  port = { postMessage() {} }
  connect = () => this
  disconnect() {}
}
/** What devices get while nothing sounds. */
let rest = 0
class Constant extends Node {
  #offset
  constructor(_: unknown, { offset }: { readonly offset: number }) {
    super()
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
    mix: { live: Object.assign(new Node(), { context: new Graph() }), output: {} },
    hasChannels: false,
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
