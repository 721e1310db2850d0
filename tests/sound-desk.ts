/*
 * Sets up a page that plays sound and, next to it, a forked process with the studio's own sound
 * worker, and joins them with message ports. A test starts a source with the worker, the page
 * receives the other end of the port, and the page's counters can be asked for afterwards.
 * Requests to the worker carry an id by which answers find their caller, so several may be under
 * way at once.
 */
import { join } from 'node:path'
import type { ProcessAudioRequest } from '#contracts/audio/process-audio-protocol.ts'
import { openFrameDesk } from './frame-desk.ts'

/** Plays whatever sound is brought to it to the default output, and tells how it goes. */
const LISTENING_PAGE = {
  html: '',
  workers: [
    'platform/sound/sound-worker.ts',
    'apps/desktop/renderer/audio/process-audio-processor.ts',
    'apps/desktop/renderer/audio/hardware-audio-processor.ts',
  ],
  script: `import { createSoundReceivers } from './apps/desktop/renderer/audio/sound-receivers.ts'
import { openPageSound } from './platform/sound/page-sound.ts'
import { REPORT, reportOf } from './packages/contracts/audio/sound-lanes.ts'
// On a busy machine the browser's own way to the output needs more in store than it takes by itself.
const context = new AudioContext({ sampleRate: 48000, latencyHint: 0.1 })
const sound = openPageSound(link)
const receivers = createSoundReceivers({ context, openSound: () => sound, onError: console.error })
link.on('listen', async (_, [port]) => {
  const receiver = await receivers.openProgram()
  receiver.node.connect(context.destination)
  receiver.connect(port)
  await context.resume()
})
link.on('report', async () => {
  const { memory } = await sound
  const lanes = Array.from({ length: 32 }, (_, lane) => reportOf(memory, lane)).filter((report) => report[REPORT.Claim] !== 0)
  link.send('report', lanes.map((report) => ({ beats: report[REPORT.Beats], gaps: report[REPORT.Gaps], missing: report[REPORT.Missing] })))
})`,
}

/**
 * Counters of one lane. Lanes that nobody has claimed are left out of a report, so the position in
 * the list is not the number of the lane.
 */
export interface LaneReport {
  readonly beats: number
  readonly gaps: number
  /** Frames. */
  readonly missing: number
}

/** A page that plays, and the studio's own sound process in front of it. A sound server must be there. */
export async function openSoundDesk() {
  const desk = await openFrameDesk({ operator: LISTENING_PAGE })
  const { shell } = desk
  const { page } = await desk.open({ page: 'operator', width: 800, height: 600 })
  const script = join(process.cwd(), 'build/main/process-audio-worker.js')
  const worker = shell.processes.fork(script, { displayName: 'Test sound' })
  // Who waits for which answer, by the id of the request.
  const waiting = new Map<string, (answer: { readonly value: unknown; readonly error: Error | null }) => void>()
  worker.on('message', (message) => {
    const { id, ...answer } = message as { id: string; value: unknown; error: Error | null }
    waiting.get(id)?.(answer)
  })

  // Sends a request to the worker and waits for the answer with the same id. Ports given along are
  // transferred and belong to the worker afterwards.
  async function ask(request: ProcessAudioRequest, ports: Parameters<typeof worker.postMessage>[1] = []): Promise<unknown> {
    const id = crypto.randomUUID()
    // Must be registered before the message goes out, as an answer that nobody waits for is
    // dropped.
    const answer = new Promise<{ value: unknown; error: Error | null }>((resolve) => waiting.set(id, resolve))
    worker.postMessage({ ...request, id }, ports)
    const { value, error } = await answer
    // The error arrives as a plain message; it becomes a real Error again and keeps its further
    // fields, such as a code.
    if (error) throw Object.assign(new Error(error.message), error)
    return value
  }

  /** Brings the sound of a process to the page, as the studio does. */
  async function listenTo(sourceId: string, pid: number): Promise<void> {
    const row = { pid } as never
    // The source must be running before a connection to it is asked for.
    await ask({ type: 'start', sourceId, processes: [row], ownerRootPid: pid })
    // One end goes to the page and the other to the worker, so the sound passes between them
    // without going through this process.
    const { port1, port2 } = shell.createMessageChannel()
    page.send('listen', undefined, [port2])
    await ask({ type: 'connect', sourceId, connectionId: crypto.randomUUID() }, [port1])
  }

  // Asks the page for its counters. The listener is there before the question and removes itself
  // at the first answer, so a later report is not taken for this one.
  function report(): Promise<readonly LaneReport[]> {
    const told = new Promise<readonly LaneReport[]>((resolve) => {
      const end = shell.channels.on('report', (_, lanes) => {
        end()
        resolve(lanes as readonly LaneReport[])
      })
    })
    page.send('report')
    return told
  }

  return { ...desk, worker, ask, listenTo, report }
}
