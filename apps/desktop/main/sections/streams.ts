import { join } from 'node:path'
import { createSafeStreamSettingsStore, type StreamSettingsStore } from '#adapters/stream/stream-settings-store.ts'
import { PROJECT_SHELL_CHANNELS as CHANNEL } from '#contracts/channels/project-shell-channels.ts'
import type { MainSection } from '../root.ts'

declare module '../root.ts' {
  interface Services {
    streamSettings: StreamSettingsStore
  }
}

export const streamsSection: MainSection = {
  name: 'streams',
  steps: {
    45(root) {
      const filePath = join(root.shell.application.folder('userData'), 'stream-settings.v1.json')
      const store = createSafeStreamSettingsStore({ secrets: root.shell.secrets, filePath })
      root.provide('streamSettings', store)
      root.contribute('shellRequests', 13, { channel: CHANNEL.streamSettingsRead, run: store.publicState })
      root.contribute('shellRequests', 13, { channel: CHANNEL.streamSettingsSave, run: store.save })
      root.contribute('bundledStores', 1, { broadcast: store })
    },
  },
}
