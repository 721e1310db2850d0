import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { createBundleFiles } from '#adapters/bundle/bundle-files.ts'
import { importPersonalProfile } from '#adapters/bundle/import-personal-profile.ts'
import { registerStudioBundleBridge, type BundledStores } from '../../adapters/bundle/studio-bundle-bridge.ts'
import type { MainSection, Root } from '../root.ts'

declare module '../root.ts' {
  interface Registries {
    /** What bundles carry besides the project and the settings documents, each from the service that keeps it. */
    bundledStores: Partial<BundledStores>
  }
}

/** A build can bring ready-made settings for those who have none yet. */
async function takeOverPersonalProfile({ shell }: Root): Promise<void> {
  const { application } = shell
  const result = await importPersonalProfile({
    resourcesPath: application.folder('resources'),
    userData: application.folder('userData'),
    packaged: application.packaged,
  })
  if (result.imported.length > 0) console.log('[LYR2 PERSONAL PROFILE]', JSON.stringify(result))
}

function installBundles(root: Root): void {
  const userData = root.shell.application.folder('userData')
  const files = createBundleFiles({
    script: fileURLToPath(new URL('./bundle-worker.js', import.meta.url)),
    assetDirectory: join(userData, 'imported-bundles'),
  })
  const bridge = registerStudioBundleBridge({
    channels: root.need('operatorChannels'),
    dialogs: () => root.need('fileDialogs'),
    files,
    preferences: root.need('preferences'),
    projectCoordinator: root.need('projectCoordinator'),
    projectService: root.need('projectService'),
    stores: () => Object.assign({}, ...root.contributions('bundledStores')),
    displays: () => root.find('listDisplays')?.() ?? [],
    userData,
    idFactory: root.idFactory,
  })
  // A pack takes minutes, and the operator has closed its dialog meanwhile.
  root.contribute('runningOutputs', 4, (isClosing) => (isClosing && files.isWriting() ? ['Набор сохраняется…'] : []))
  root.atShutdown('preferences', 0, async () => {
    bridge.dispose()
    await files.dispose()
  })
}

export const bundlesSection: MainSection = {
  name: 'bundles',
  steps: { 2: takeOverPersonalProfile, 68: installBundles },
}
