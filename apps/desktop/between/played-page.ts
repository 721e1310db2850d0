import type { AudioDestinationId } from '#contracts/audio/audio-destination.ts'
import { createPlayerService } from '#application/player/player-service.ts'
import { build, planOf } from '../composition/composition.ts'
import type { MainSection } from '../main/root.ts'
import { audioMaterialsSection } from '../main/sections/audio-materials.ts'
import { processAudioSection } from '../main/sections/process-audio.ts'
import { installRelays } from '../preload/relay.ts'
import { NO_OUTPUT_SERVER } from '../renderer/audio/graph/output-server.ts'
import { PAGE_SHUTDOWN_STEPS, PAGE_STEPS } from '../renderer/page-plan.ts'
import { createPageRoot, type PageSection } from '../renderer/page-root.ts'
import { createPlayerTrackDecoder } from '../renderer/player/player-track-decoder.ts'
import { mixerSection } from '../renderer/sections/mixer.ts'
import { processAudioSection as pageProcessAudioSection } from '../renderer/sections/process-audio.ts'
import { only, type PlayedDesk } from './played-desk.ts'
import { PlayedContext, type PlayedNode, PlayedPlayer } from './played-sound.ts'

const nothing = () => {}
const refuse = () => Promise.reject(new Error('There is no room for samples.'))

/** What the main process does for the sound of the page. */
export const SOUND_SECTIONS: readonly MainSection[] = [
  {
    name: 'played files of the page',
    steps: {
      30(root) {
        root.provide('playableAudio', { prepare: async (path: string) => path } as never)
        root.provide('loopPcm', { open: refuse, close: nothing } as never)
      },
    },
  },
  only(audioMaterialsSection, 67),
  processAudioSection,
]

/** The operator's page as far as it is heard: its mixer and all that sounds there. */
export async function createPlayedPage({ bridge, link, files }: PlayedDesk) {
  const players = new Set<PlayedPlayer>()
  function createElement(): PlayedPlayer {
    const player = new PlayedPlayer(files.reach)
    players.add(player)
    return player
  }
  const page = Object.assign(new EventTarget(), {
    document: Object.assign(new EventTarget(), { createElement }),
    AudioContext: PlayedContext,
    navigator: {},
    lyrSound: { ...NO_OUTPUT_SERVER, pictureDelay: nothing, open: refuse },
    postMessage: (data: unknown, _origin: string, ports: unknown) =>
      page.dispatchEvent(Object.assign(new Event('message'), { source: page, data, ports })),
  })
  const [window, document] = [page, page.document] as unknown as [Window, Document]
  Object.assign(globalThis, { window, requestAnimationFrame: nothing, cancelAnimationFrame: nothing })
  installRelays(link, [{ channel: 'lyr2:process-audio:state', type: 'lyr2-process-audio-state', ports: 'all' }])

  const playedDesk: PageSection = {
    name: 'played desk',
    steps: {
      6: (root) => root.provide('preferences', { get: nothing, set: nothing } as never),
      15(root) {
        const view = { renderAudioMaterials: nothing, renderAudioTransport: nothing, bindAudioMaterialActions: nothing }
        root.provide('projectView', view as never)
      },
      29(root) {
        root.provide('audioProfile', { usable: undefined, dropped: [], missing: [] })
        root.provide('outputNames', { chosen: nothing } as never)
      },
      48: (root) => root.provide('journal', { push: nothing } as never),
    },
  }
  const root = createPageRoot(window, bridge)
  const sections = [playedDesk, only(mixerSection, 27, 28, 30, 31, 32, 60, 68), pageProcessAudioSection]
  await build(root, planOf(PAGE_STEPS, sections))

  const { idFactory, now } = root
  const audioRuntime = root.need('audioRuntime')
  const music = createPlayerService({
    decoder: createPlayerTrackDecoder({
      document,
      audioRuntime,
      files: { hold: nothing, letGo: nothing },
      openLoop: refuse,
      onClock: nothing,
      onEnded: nothing,
    }),
    audioGraph: root.need('audioCoordinator'),
    pathResolver: { resolve: (location) => location, exists: async () => true },
    idFactory,
    now,
    schedule: setTimeout,
    cancelSchedule: clearTimeout,
  })

  return {
    mixer: root.need('audioGraph'),
    music,
    /** Files that players hold. */
    held: () => [...players].flatMap(({ file }) => (file === '' ? [] : [file])),
    heardAt: (id: AudioDestinationId) => (audioRuntime.getDestinationStream(id) as unknown as { node: PlayedNode }).node.heard(),
    async close(): Promise<void> {
      for (const step of PAGE_SHUTDOWN_STEPS) await root.runShutdown(step)
    },
  }
}

export type PlayedPage = Awaited<ReturnType<typeof createPlayedPage>>
