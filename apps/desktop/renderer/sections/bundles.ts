import type { LiveProfile } from '../bundle/apply-studio-parts.ts'
import { createStudioBundleController } from '../bundle/studio-bundle-controller.ts'
import type { PageSection } from '../page-root.ts'
import { bringProjectEdits } from './project.ts'

declare module '../page-root.ts' {
  interface PageRegistries {
    /** Whoever works with settings that a bundle can bring; without one they are only stored. */
    liveProfiles: LiveProfile
  }
}

export const bundlesSection: PageSection = {
  name: 'bundles',
  steps: {
    80(root) {
      const { document, bridge, idFactory, now } = root
      const { confirmReplacement, announceOpening } = root.need('projectShell')
      const controller = createStudioBundleController({
        document,
        preferences: root.need('preferences'),
        profiles: root.contributions('liveProfiles'),
        overlayCommands: bridge.overlayCommands,
        output: bridge.output,
        bundles: {
          ...bridge.bundles,
          applyMaterials: (project) => announceOpening(bridge.bundles.applyMaterials(project)),
        },
        confirmReplacement,
        flush: () => bringProjectEdits(root),
        idFactory,
        now,
      })
      root.atShutdown('interface', 5, controller.dispose)
    },
  },
}
