import { cpus, freemem, networkInterfaces, totalmem } from 'node:os'
import { createSystemHealthSampler } from '#application/health/system-health-sampler.ts'
import { SYSTEM_HEALTH_CHANNEL } from '#contracts/health/system-health-sample.ts'
import type { MainSection, Root } from '../root.ts'

function buildHealth(root: Root): void {
  const { application } = root.shell
  const sampler = createSystemHealthSampler({
    system: { cpus, totalmem, freemem, networkInterfaces },
    readStudioMemory: application.processMemory,
    readTemperature: application.chipTemperature,
  })
  const end = root.need('operatorChannels').handle(SYSTEM_HEALTH_CHANNEL, 'SYSTEM_HEALTH_SENDER_DENIED', sampler.sample)
  root.atShutdown('health', 1, async () => {
    end()
    await sampler.dispose()
  })
}

export const healthSection: MainSection = { name: 'health', steps: { 69: buildHealth } }
