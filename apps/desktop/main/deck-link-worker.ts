import { createDeckLinkWorker } from '#application/capture/deck-link-worker.ts'
import { loadDeckLink } from '#native/deck-link/index.ts'
import { parentPort } from '#platform/processes/parent-port.ts'

const worker = createDeckLinkWorker({
  inputs: loadDeckLink(),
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
