import { readFile } from 'node:fs/promises'
import { setTimeout } from 'node:timers/promises'
import { processesOf, startStudio } from '../../tests/studio.ts'

const STARTS = 5

/** Memory shared with others counts by its share. */
async function memoryOf(id: number): Promise<number> {
  const rollup = await readFile(`/proc/${id}/smaps_rollup`, 'utf8')
  return Number(/^Pss:\s+(\d+) kB/m.exec(rollup)?.[1] ?? Number.NaN) / 1024
}

async function measure() {
  const begin = performance.now()
  const studio = await startStudio()
  const start = performance.now() - begin
  try {
    // What only the start needed is given back by then.
    await setTimeout(3_000)
    const sizes = await Promise.all((await processesOf(studio.folder)).map(({ id }) => memoryOf(id)))
    return { start, memory: sizes.reduce((sum, size) => sum + size, 0) }
  } finally {
    await studio.dispose()
  }
}

const median = (values: readonly number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN

export const rows = async () => {
  const runs: Awaited<ReturnType<typeof measure>>[] = []
  for (let run = 0; run < STARTS; run++) runs.push(await measure())
  return [
    {
      name: 'start of the studio until its page can be used',
      value: median(runs.map(({ start }) => start)),
      unit: 'ms',
      goal: '< 3000',
    },
    { name: 'empty studio, all its processes', value: median(runs.map(({ memory }) => memory)), unit: 'MiB' },
  ]
}
