import { expect, test, vi } from 'vitest'
import type { AudioDestination } from '#contracts/audio/audio-graph-state.ts'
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

test('songs find the device of an output also when others of its name have come or gone', async () => {
  vi.stubGlobal('AudioWorkletNode', Node)
  vi.stubGlobal('GainNode', Node)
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
  vi.unstubAllGlobals()
})
