// @vitest-environment happy-dom
import fc from 'fast-check'
import { test, vi } from 'vitest'
import { errorMessage } from '#contracts/core/coded-error.ts'
import { recordingsSection } from '../main/sections/recordings.ts'
import { streamsSection } from '../main/sections/streams.ts'
import { createMaterialsUnderWay } from '../renderer/material/materials-under-way.ts'
import type { OutputName } from '../renderer/stream/stream-output-controls.ts'
import { createStreamWorkspaceController } from '../renderer/stream/stream-workspace-controller.ts'
import { createPlayedDesk, type PlayedDesk } from './played-desk.ts'
import { outside, playedOutputsSection } from './played-outputs.ts'
import { expectNoFault, PATIENCE_MS, sequenceOf, settled } from './sequences.ts'

vi.mock('#adapters/record/record-settings-store.ts', () => ({ createRecordSettingsStore: () => outside.now.recordSettings }))
vi.mock('#adapters/record/timestamped-recording-file.ts', () => ({
  createTimestampedRecordingFile: (options: never) => outside.now.recordingFile(options),
}))
vi.mock('#adapters/stream/timestamped-stream-sink.ts', () => ({
  createTimestampedStreamSink: (options: never) => outside.now.streamSink(options),
}))
vi.mock('#adapters/stream/stream-settings-file.ts', async (original) => ({
  ...(await original<object>()),
  readStreamSettings: () => outside.now.readStreamSettings(),
  writeStreamSettings: (path: string, settings: never) => outside.now.writeStreamSettings(path, settings),
}))

const OUTPUTS: readonly OutputName[] = ['stream', 'record']
const BUTTONS = { stream: '#streamWorkspaceStatus', record: '#streamWorkspaceRecordBtn' }
/** States of an output that nobody has started, or that refused to. */
const AT_REST: ReadonlySet<string> = new Set(['idle', 'configured', 'completed', 'stopped'])
const SERVERS = ['first', 'second'] as const

/** The stream's desk with its two buttons, as a page of its own that may end at any time. */
function openPage({ bridge }: PlayedDesk) {
  document.body.innerHTML = '<button id="streamWorkspaceBtn"></button>'
  const nobody = () => () => {}
  const mix = { air: 1, custom: 1, master: 1 }
  const workspace = createStreamWorkspaceController({
    document,
    bridge,
    audioGraph: { snapshot: () => ({ streamMix: mix }), subscribe: nobody, setStreamMix: async () => {} } as never,
    importSelection: async () => undefined,
    reportImportFailure() {},
    underWay: createMaterialsUnderWay(),
    getSession: () => '1',
    idFactory: () => crypto.randomUUID(),
    now: () => 'now',
    translate: (text) => text,
    onError() {},
  })
  const button = (output: OutputName) => document.querySelector<HTMLButtonElement>(BUTTONS[output])
  const read = (places: string) => [...document.querySelectorAll(places)].map(({ textContent }) => textContent ?? '')
  return {
    /** A new page hides its buttons until it has heard how the outputs are. */
    shows: (output: OutputName) => button(output)?.hidden === false,
    press: (output: OutputName) => button(output)?.click(),
    says: (output: OutputName) => (button(output)?.disabled ? '' : (button(output)?.textContent?.trim() ?? '')),
    /** What went wrong, and what was saved. */
    troubles: () => read('#streamModeLine .is-error, .notice[role=alert]:not([hidden]) p'),
    saved: () => read('.notice:not([hidden]) p').flatMap((text) => /сохранена: (.*)/.exec(text)?.[1] ?? []),
    dispose: workspace.dispose,
  }
}

/** A studio that shows a picture, with two servers and a stick. */
async function openStudio() {
  const world = outside.renew()
  const desk = await createPlayedDesk({ sections: [playedOutputsSection, streamsSection, recordingsSection] })
  const { root, bridge } = desk
  let page: ReturnType<typeof openPage> | undefined = openPage(desk)
  await bridge.lifecycle.rendererReady()
  const { material } = await root.need('images').importImage({ location: '/logo.png', catalogScope: 'studio' })
  await root.need('mainScene').assignPreview(material.id)
  await root.need('mainScene').take()

  const servers = { first: { enabled: true, secret: 'key' }, second: { enabled: true, secret: 'key' } }
  async function saveServers(change: object = {}): Promise<void> {
    Object.assign(servers.second, change)
    const destinations = SERVERS.map((id) => ({ id, name: id, endpoint: `rtmp://${id}/app`, ...servers[id] }))
    await bridge.streamSettings.save({ destinations, replaceDestinations: true })
  }
  await saveServers()

  /** What he pressed last, and whether it can go on once all is well again. */
  const wants = { stream: false, record: false }
  const canRun = { stream: false, record: false }
  /** Where the stream has to go: what is changed later counts from the next start on. */
  let audience: readonly (keyof typeof servers)[] = []
  const saved = new Set<string>()
  const read = () => page?.saved().forEach((path) => saved.add(path))
  const reading = setInterval(read, 2000)

  function press(output: OutputName): void {
    const word = page?.says(output) ?? ''
    if (!page?.shows(output) || word === '') return
    read()
    wants[output] = word.startsWith('Начать')
    if (output === 'stream' && wants.stream) audience = SERVERS.filter((id) => servers[id].enabled)
    canRun[output] = output === 'stream' ? audience.every((id) => servers[id].secret !== '') : !world.is.diskFull
    page.press(output)
  }

  async function losePage(ms = 1500): Promise<void> {
    if (!page) return
    read()
    // The next one names no recording that was just being finished.
    if (page.says('record') === '') for (const { path } of world.files) saved.add(path)
    const lost = page
    page = undefined
    world.is.pageAway = true
    world.breakOff('AUDIO_SOURCE_ENDED')
    await lost.dispose()
    await new Promise((resolve) => setTimeout(resolve, ms))
    world.is.pageAway = false
    // The next one doesn't know what this one was refused.
    for (const output of OUTPUTS) wants[output] &&= !AT_REST.has(root.need(`${output}Output`).snapshot().state)
    page = openPage(desk)
    await bridge.lifecycle.rendererReady()
  }

  function fillDisk(): void {
    world.is.diskFull = true
    canRun.record = false
  }
  function loseEncoders(): void {
    world.breakOff('VIDEO_ENCODER_FAILED')
    canRun.record = false
  }

  /** What he wants, doesn't have, and reads nothing about. */
  const unexplained = () =>
    OUTPUTS.filter((output) => page?.says(output).startsWith('Начать') && wants[output] && page.troubles().length === 0)

  /** What is wrong once all is well again. */
  function faults(): readonly string[] {
    if (!page) return ['the page is away']
    const found: string[] = []
    for (const output of OUTPUTS) {
      const word = page.says(output)
      const runs = word.startsWith('Остановить')
      if (!runs && !word.startsWith('Начать')) found.push(`the button of the ${output} still says "${word}"`)
      if (runs && !wants[output]) found.push(`the ${output} runs though it was stopped`)
      if (!runs && wants[output] && canRun[output]) found.push(`the ${output} does not go on`)
    }
    const isLive = page.says('stream').startsWith('Остановить')
    const [due, reached] = [isLive ? audience.join() : '', world.reached().join()]
    if (reached !== due) found.push(`the stream reaches ${reached || 'nobody'} in place of ${due || 'nobody'}`)
    return found
  }

  /** What is wrong with the recordings once they have ended. */
  function faultsInFiles(): readonly string[] {
    const found = world.files.flatMap(({ path, state, frames }) => {
      if (state === 'open' || (state === 'left' && frames.length > 0)) return [`${path} is never finished`]
      return state === 'whole' && !saved.has(path) ? [`nobody says that there is ${path}`] : []
    })
    const kept = world.files.flatMap(({ frames }) => frames)
    const lost = [...world.taken].filter((frame) => !kept.includes(frame))
    if (lost.length > 0) found.push(`recorded and lost: ${lost.join()}`)
    if (new Set(kept).size < kept.length) found.push('something is recorded twice')
    return found
  }

  const stopAll = () => OUTPUTS.forEach((output) => page?.says(output).startsWith('Остановить') && press(output))
  async function close(): Promise<void> {
    clearInterval(reading)
    await page?.dispose()
    await desk.close()
  }
  return { world, saveServers, press, losePage, fillDisk, loseEncoders, unexplained, faults, faultsInFiles, stopAll, close }
}

type PlayedStudio = Awaited<ReturnType<typeof openStudio>>

/** How often he does it, and how. What happens by itself stands in brackets. */
const ACTS: Readonly<Record<string, readonly [often: number, act: (studio: PlayedStudio) => unknown]>> = {
  'presses the button of the stream': [5, ({ press }) => press('stream')],
  'presses the button of the recording': [5, ({ press }) => press('record')],
  'leaves out the second server': [2, ({ saveServers }) => saveServers({ enabled: false })],
  'deletes the key of the second server': [3, ({ saveServers }) => saveServers({ secret: '' })],
  'takes in the second server, with its key': [2, ({ saveServers }) => saveServers({ enabled: true, secret: 'key' })],
  '(the first server is away)': [1, ({ world }) => world.loseServers('first')],
  '(both servers are away)': [1, ({ world }) => world.loseServers('first', 'second')],
  '(the disk gets slow, and takes only short files)': [
    1,
    ({ world }) => Object.assign(world.is, { diskSlow: true, filesShort: true }),
  ],
  '(the disk is full)': [1, ({ fillDisk }) => fillDisk()],
  '(the encoders fail)': [2, ({ loseEncoders }) => loseEncoders()],
  '(all is well again)': [2, ({ world }) => world.allIsWell()],
  '(the page ends, and comes back)': [2, ({ losePage }) => losePage()],
  '(the page ends, comes back, and ends again for long)': [1, ({ losePage }) => losePage().then(() => losePage(16_000))],
}
/** What is pressed within the same moment may come in any order. */
const step = fc.record({
  act: fc.oneof(...Object.entries(ACTS).map(([act, [weight]]) => ({ weight, arbitrary: fc.constant(act) }))),
  wait: fc.constantFrom(100, 400, 2000, 12_000),
})

async function faultsAfter(steps: readonly { readonly act: string; readonly wait: number }[]): Promise<readonly string[]> {
  vi.useFakeTimers({ now: 0 })
  const logs = (['error', 'warn'] as const).map((name) => vi.spyOn(console, name).mockImplementation(() => {}))
  const studio = await settled(openStudio())
  const report: string[] = []
  const faults = new Set<string>()
  const unanswered = new Set<string>()
  for (const { act, wait } of steps) {
    report.push(`${(Date.now() / 1000).toFixed(1)} s: ${act}`)
    unanswered.add(act)
    const answer = (async () => ACTS[act]?.[1](studio))()
    answer.catch((error: unknown) => report.push(`    ${act}: ${errorMessage(error)}`)).finally(() => unanswered.delete(act))
    await vi.advanceTimersByTimeAsync(wait)
    if (wait >= 2000) for (const output of studio.unexplained()) faults.add(`nobody says why the ${output} does not run`)
  }
  studio.world.allIsWell()
  await vi.advanceTimersByTimeAsync(40_000)
  for (const act of unanswered) faults.add(`nobody answers "${act}"`)
  for (const fault of studio.faults()) faults.add(fault)
  studio.stopAll()
  await vi.advanceTimersByTimeAsync(10_000)
  for (const fault of studio.faultsInFiles()) faults.add(fault)
  await settled(studio.close()).catch((error: unknown) => faults.add(`the studio can't be closed: ${errorMessage(error)}`))
  for (const log of logs) log.mockRestore()
  vi.useRealTimers()
  return faults.size > 0 ? [...report, ...[...faults].map((fault) => `-> ${fault}`)] : []
}

test(
  'what was recorded is there, a stream goes where it should, and the operator reads why anything does not run',
  () => expectNoFault(sequenceOf(step, 20), faultsAfter),
  PATIENCE_MS,
)
