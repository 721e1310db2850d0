import { readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import type { AudioGraphCoordinator } from '#application/audio/audio-graph-coordinator.ts'
import type { AudioGraphRuntime } from '../../apps/desktop/renderer/audio/graph/audio-graph-runtime.ts'
import { processFamily } from '#platform/processes/process-table.ts'
import { openOperatorPage } from '../../tests/operator-page.ts'

const SOURCES = 32
const SECONDS = 10
const FADERS = 20
const TICKS_A_SECOND = 100

const SCRIPT = `
import { createAudioGraphCoordinator } from '#application/audio/audio-graph-coordinator.ts'
import { createAudioGraphRuntime } from './apps/desktop/renderer/audio/graph/audio-graph-runtime.ts'

// The page's files are played to it, and the audio thread doesn't see that.
const { addModule } = AudioWorklet.prototype
AudioWorklet.prototype.addModule = async function (address) {
  return addModule.call(this, URL.createObjectURL(await (await fetch(address)).blob()))
}
const runtime = createAudioGraphRuntime({ window })
globalThis.bench = { runtime, graph: createAudioGraphCoordinator({ runtime }) }
`

declare const bench: { readonly runtime: AudioGraphRuntime; readonly graph: AudioGraphCoordinator }

/** Seconds of processor time that this process and all it started have used. */
function processorTime(): number {
  const ticks = processFamily().map((id) => {
    try {
      const fields = readFileSync(`/proc/${id}/stat`, 'utf8').split(') ').at(-1)?.split(' ') ?? []
      return Number(fields[11]) + Number(fields[12])
    } catch {
      return 0
    }
  })
  return ticks.reduce((sum, one) => sum + one, 0) / TICKS_A_SECOND
}

async function processorUse(): Promise<number> {
  const before = processorTime()
  await sleep(SECONDS * 1000)
  return (processorTime() - before) / SECONDS
}

export async function rows() {
  const { page, dispose } = await openOperatorPage(SCRIPT)
  try {
    await page.waitForFunction(() => 'bench' in globalThis)
    const idle = await processorUse()
    await page.evaluate(async (count) => {
      const { runtime, graph } = bench
      const mixer = runtime.getProcessingContext()
      await runtime.activateProcessing()
      for (let index = 0; index < count; ++index) {
        const sourceId = `tone-${index}`
        const stamp = { commandId: sourceId, createdAt: 'now' }
        await graph.handle({ type: 'audio.source.attach.v1', ...stamp, sourceId, sourceKind: 'player', bus: 'player' })
        const tone = new OscillatorNode(mixer, { frequency: 200 + index * 20 })
        tone.start()
        runtime.bindAudioNode(sourceId, tone)
      }
    }, SOURCES)
    const mixing = await processorUse()

    // From the command to the first quieter sample in the mix of the recording.
    const delays = await page.evaluate(async (times) => {
      const { runtime, graph } = bench
      const send = (type: string, fields: object) =>
        graph.handle({ type, commandId: crypto.randomUUID(), createdAt: 'now', ...fields })
      const mixer = runtime.getProcessingContext()
      await send('audio.mute.set.v1', { sourceId: 'player', muted: true })
      await send('audio.source.attach.v1', { sourceId: 'steady', sourceKind: 'player', bus: 'material' })
      const steady = new ConstantSourceNode(mixer, { offset: 0.5 })
      steady.start()
      runtime.bindAudioNode('steady', steady)
      const meter = runtime.observeDestinationLevel('record')
      const measured: number[] = []
      for (let time = 0; time < times; ++time) {
        const level = time % 2 === 0 ? 0.2 : 1
        await new Promise((settled) => setTimeout(settled, 300))
        const before = meter?.read() ?? 0
        const start = performance.now()
        await send('audio.level.set.v1', { sourceId: 'steady', level })
        while (Math.abs((meter?.read() ?? 0) - before) < 0.02) await new Promise((again) => setTimeout(again, 1))
        measured.push(performance.now() - start)
      }
      return measured.toSorted((a, b) => a - b)
    }, FADERS)
    return [
      { name: `${SOURCES} sources into thirteen mixes`, value: mixing - idle, unit: 'cores', goal: '< 0.5' },
      {
        name: 'A fader until the mix of the recording changes: middle',
        value: delays[FADERS >> 1] ?? NaN,
        unit: 'ms',
        goal: '< 60',
      },
      { name: 'the same, slowest', value: delays.at(-1) ?? NaN, unit: 'ms' },
    ]
  } finally {
    await dispose()
  }
}
