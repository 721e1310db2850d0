import { ownField } from '#contracts/core/shape.ts'
import { registerReceiver } from './receiving/register-receiver.ts'

const numberOf = (options: unknown, name: string, otherwise: number) => Number(ownField(options, name) ?? otherwise)

/** The sound of devices, in as many channels as they have. */
registerReceiver('lyr-hardware-audio', (options, port) => ({
  channels: numberOf(options, 'channels', 2),
  initialBufferMs: numberOf(options, 'initialBufferMs', 25),
  targetBufferMs: numberOf(options, 'targetBufferMs', 35),
  heard: () => port.postMessage({ type: 'audio-ready' }),
}))
