import { createMacAudioOwnership } from '#adapters/audio/mac-audio-ownership.ts'
import { createProcessAudioWorker } from '#application/audio/process-audio-worker.ts'
import { loadProcessAudio } from '#native/process-audio/index.ts'
import { parentPort } from '#platform/processes/parent-port.ts'
import { raiseProcess } from '#platform/processes/thread-priority.ts'

const programs = loadProcessAudio()
raiseProcess(process.pid)

const worker = createProcessAudioWorker({
  programs,
  openScreen: () => ({ ...programs, start: programs.startScreen }),
  openOwnership: () => createMacAudioOwnership(),
  send: parentPort.postMessage,
  exit(code) {
    process.exitCode = code
    // What was sent before goes out first.
    process.disconnect()
  },
  now: () => performance.now(),
})
parentPort.on('message', (message, ports) => void worker.receive(message, ports))
// Also when the studio was killed.
process.on('exit', worker.end)
worker.begin()
