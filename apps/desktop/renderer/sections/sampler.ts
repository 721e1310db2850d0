import type { PageSection } from '../page-root.ts'
import { createSamplerController, type SamplerController } from '../sampler/sampler-controller.ts'

declare module '../page-root.ts' {
  interface PageServices {
    sampler: SamplerController
  }
}

export const samplerSection: PageSection = {
  name: 'sampler',
  steps: {
    55(root) {
      const { document, bridge, idFactory, now } = root
      const sampler = createSamplerController({
        document,
        bridge,
        audioGraph: root.need('audioGraph'),
        audioRuntime: root.need('audioRuntime'),
        materialSolo: root.find('materialSolo'),
        preferences: root.need('preferences'),
        idFactory,
        now,
      })
      root.provide('sampler', sampler)
      root.find('appSettings')?.attachSampler(sampler)
      const { getSettingsSnapshot: snapshot, restoreProfile } = sampler
      root.contribute('liveProfiles', 2, { name: 'sampler', snapshot, restoreProfile })
      root.atShutdown('sampler', 1, sampler.dispose)
    },
    59: (root) => void root.need('journal').attach('sampler', root.need('sampler')),
  },
}
