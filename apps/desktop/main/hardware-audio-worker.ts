import { createHardwareAudioWorker } from '#application/audio/hardware-audio-worker.ts'
import { loadAudioInput } from '#native/audio-input/index.ts'
import { parentPort } from '#platform/processes/parent-port.ts'

const worker = createHardwareAudioWorker({
  inputs: loadAudioInput(),
  send: parentPort.postMessage,
  exit(code) {
    process.exitCode = code
    // What was sent before goes out first.
    process.disconnect()
  },
  now: () => performance.now(),
})
parentPort.on('message', (message, ports) => worker.receive(message, ports))
worker.begin()
