import type { SystemHealthSample } from '#contracts/health/system-health-sample.ts'
import { createSystemHealthController } from '../health/system-health-controller.ts'
import type { PageRoot, PageSection } from '../page-root.ts'

function buildHealth(root: PageRoot): void {
  const { document, window, bridge } = root
  const controller = createSystemHealthController({
    document,
    window: window as Window & typeof globalThis,
    health: { read: () => bridge.systemHealth.read<SystemHealthSample>() },
    audioGraph: root.need('audioGraph'),
    isHallSilent: () => ['unavailable', 'error'].includes(root.need('audioRuntime').outputState().air?.status ?? ''),
    output: bridge.output,
  })
  root.atShutdown('interface', 2, controller.dispose)
}

export const healthSection: PageSection = { name: 'health', steps: { 34: buildHealth } }
