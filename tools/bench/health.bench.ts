import { cpus, freemem, networkInterfaces, totalmem } from 'node:os'
import { createSystemHealthSampler } from '#application/health/system-health-sampler.ts'
import { readChipTemperature } from '#platform/chip-temperature.ts'
import { readOwnMemory } from '#platform/processes/own-memory.ts'

const SAMPLES = 100
/** How often the header asks. */
const EVERY_MS = 2000

/** What the signs in the header cost the main process; the page only writes a few words. */
export const rows = async () => {
  const sampler = createSystemHealthSampler({
    system: { cpus, totalmem, freemem, networkInterfaces },
    readStudioMemory: readOwnMemory,
    readTemperature: () => readChipTemperature(),
  })
  const before = process.cpuUsage()
  for (let count = 0; count < SAMPLES; count++) await sampler.sample()
  const { user, system } = process.cpuUsage(before)
  await sampler.dispose()
  const value = (user + system) / 10 / SAMPLES / EVERY_MS
  return [{ name: 'signs of the machine in the header', value, unit: '% of a core', goal: '< 1' }]
}
