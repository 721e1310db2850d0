import type { PageSection } from '../page-root.ts'
import { createPlayerController, type PlayerController } from '../player/player-controller.ts'

declare module '../page-root.ts' {
  interface PageServices {
    player: PlayerController
  }
}

export const playerSection: PageSection = {
  name: 'player',
  steps: {
    54(root) {
      const { document, bridge, idFactory, now } = root
      const player = createPlayerController({
        document,
        bridge,
        audioGraph: root.need('audioGraph'),
        audioRuntime: root.need('audioRuntime'),
        materialSolo: root.find('materialSolo'),
        preferences: root.need('preferences'),
        idFactory,
        now,
      })
      root.provide('player', player)
      root.find('appSettings')?.attachPlayer(player)
      root.contribute('liveProfiles', 1, { name: 'player', snapshot: player.snapshot, restoreProfile: player.restoreProfile })
      root.atShutdown('player', 1, player.dispose)
    },
    59: (root) => void root.need('journal').attach('player', root.need('player')),
  },
}
