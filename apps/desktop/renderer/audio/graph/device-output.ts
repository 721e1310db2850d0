import { canChooseDevice, canChooseGraphDevice, closeGraph, isOnDevice, openDeviceGraph, runOn } from './device-context.ts'
import type { Mix } from './mixes.ts'
import { openMixLine, type MixLine } from './open-mix-line.ts'

const play = (element: HTMLMediaElement) => element.play().catch(() => undefined)

/** Plays a mix on one device. The old one goes on until the new one plays. */
export function createDeviceOutput(window: Window & typeof globalThis, mix: Mix) {
  /** Plays the mix where a graph can't choose its device. */
  const element = window.document.createElement('audio')
  element.srcObject = mix.output.stream
  let current: { readonly context: AudioContext; readonly line: MixLine; readonly deviceId: string } | undefined

  function close(): void {
    current?.line.close()
    closeGraph(current?.context)
    current = undefined
  }

  async function open(deviceId: string, sinkId: string) {
    const context = await openDeviceGraph(window, sinkId)
    let line: MixLine | undefined
    try {
      line = await openMixLine(mix.gain, context)
      line.node.connect(context.destination)
      await runOn(context)
      if (context.state !== 'running' || !isOnDevice(context, sinkId)) throw new Error('AUDIO_OUTPUT_SELECTION_UNAVAILABLE')
      return { context, line, deviceId }
    } catch (error) {
      line?.close()
      closeGraph(context)
      throw error
    }
  }

  async function configure(deviceId: string | null, enabled: boolean): Promise<void> {
    if (!enabled || !deviceId) {
      element.pause()
      close()
      return
    }
    if (canChooseGraphDevice(window) && deviceId !== 'internal') {
      const sinkId = deviceId === 'default' ? '' : deviceId
      if (current?.deviceId === deviceId && isOnDevice(current.context, sinkId)) {
        await runOn(current.context)
        if (current.context.state === 'running' && isOnDevice(current.context, sinkId)) return
      }
      const next = await open(deviceId, sinkId)
      element.pause()
      close()
      current = next
      return
    }
    close()
    if (canChooseDevice(element) && deviceId !== 'internal' && element.sinkId !== deviceId) await element.setSinkId(deviceId)
    await play(element)
  }

  return {
    /** With no device, or switched off, nothing is heard. */
    configure,
    close(): void {
      element.pause()
      close()
    },
    /** Where the sound can be measured on its way to the device. */
    carrier: () => current && { context: current.context, node: current.line.node },
    /** When the beginning of the mixer's time is heard, in milliseconds of the page's clock. Nothing while nothing is. */
    heardAt: (): number | undefined => current?.line.heardAt(),
  }
}

export type DeviceOutput = ReturnType<typeof createDeviceOutput>
