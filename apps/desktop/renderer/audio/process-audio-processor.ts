import { registerReceiver } from './receiving/register-receiver.ts'

/** The sound of films and of other programs. */
registerReceiver('lyr-process-audio', (_, port) => ({
  channels: 2,
  initialBufferMs: 25,
  targetBufferMs: 35,
  tell: (news) => port.postMessage(news),
}))
