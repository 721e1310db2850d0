import { realpath } from 'node:fs/promises'
import { createImpressShows } from '#adapters/presentation/impress-show.ts'
import { identifyFile } from '#adapters/video/file-identity.ts'
import { createLiveShows } from '#application/presentation/live-shows.ts'
import type { LiveShows } from '#ports/presentation/live-shows.ts'
import type { MainSection, Root } from '../root.ts'

declare module '../root.ts' {
  interface Services {
    liveShows: LiveShows
  }
}

function buildLiveShows(root: Root): void {
  const { privateScreens, soundDevices } = root.shell
  const audio = root.find('processAudio')
  const shows = createLiveShows({
    startShow: createImpressShows({ openScreen: privateScreens?.open, openSilentOutput: soundDevices?.openSilent }),
    resolvePath: (location) => realpath(location),
    versionOf: async (path) => (await identifyFile(path)).key,
    sound: audio && {
      set: (processId, audible, settings, surface) => audio.setAutomatic(processId, audible, settings, { surface }),
      release: audio.releaseAutomatic,
    },
    onError: (error) => console.error('[LYR2 SLIDE SHOW FAILED]', error),
  })
  root.provide('liveShows', shows)
  // Behind the materials that use them.
  root.atShutdown('presentations', 2, shows.dispose)
}

/** Lets programs and pages show the picture of a show. */
function bringPictures(root: Root): void {
  const runtime = root.need('nativeCapture')
  root.contribute('nativeSourceOwners', 2, { ...runtime, owns: (sourceId) => sourceId.startsWith('window:') })
}

export const liveShowsSection: MainSection = { name: 'live shows', steps: { 23: buildLiveShows, 55: bringPictures } }
