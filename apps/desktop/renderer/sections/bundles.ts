import { conferenceDevices } from '#application/audio/conference-devices.ts'
import type { PresentDevices } from '#domain/bundle/find-devices.ts'
import type { DisplayRecord } from '#ports/output/display-output.ts'
import { mediaDevices } from '../audio/graph/listed-outputs.ts'
import type { LiveProfile } from '../bundle/apply-studio-parts.ts'
import { createStudioBundleController } from '../bundle/studio-bundle-controller.ts'
import type { PageRoot, PageSection } from '../page-root.ts'
import { askOutputs, listLiveOutputs } from './outputs.ts'
import { bringProjectEdits } from './project.ts'

declare module '../page-root.ts' {
  interface PageRegistries {
    /** Whoever works with settings that a bundle can bring; without one they are only stored. */
    liveProfiles: LiveProfile
  }
}

const SOUND_PATIENCE_MS = 4_000

async function listDevices(root: PageRoot): Promise<PresentDevices> {
  const displays = await askOutputs<DisplayRecord>(root, 'displays')
  const outputs = await conferenceDevices(root.need('audioRuntime'), SOUND_PATIENCE_MS)
  const inputs = outputs.length > 0 ? await mediaDevices(root.window) : []
  return { displays, sounds: [...outputs, ...inputs].flatMap(({ label }) => label ?? []) }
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
        listLiveOutputs: () => listLiveOutputs(root),
        listDevices: () => listDevices(root),
        isMusicPlaying: () =>
          root
            .need('player')
            .snapshot()
            .tracks.some(({ status }) => status === 'playing'),
        isFileThere: bridge.playerFiles.exists<boolean>,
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
