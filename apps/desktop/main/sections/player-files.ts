import {
  createPlayerFileAvailability,
  isReadableFile,
  resolvePlayerFileSelections,
} from '#adapters/audio/player-file-selections.ts'
import { createWaveformAnalyzer } from '#adapters/audio/waveform-analysis.ts'
import { errorMessage } from '#contracts/core/coded-error.ts'
import { ownField } from '#contracts/core/shape.ts'
import { createHeldFiles, type HeldFiles } from '../../adapters/media-schemes/held-files.ts'
import type { MainSection, Root } from '../root.ts'

declare module '../root.ts' {
  interface Services {
    /** What the music player plays now. */
    heldFiles: HeldFiles
  }
}

const DENIED = 'PLAYER_FILE_SENDER_DENIED'

function buildHeldFiles(root: Root): void {
  const held = root.provide('heldFiles', createHeldFiles({ playable: (path) => root.need('playableAudio').prepareSong(path) }))
  root.contribute('pageReturns', 8, held.letAllGo)
  root.atShutdown('protocols', 1, held.letAllGo)
}

/** The music player and the sampler live in the operator's page, which has no files. */
function installChannels(root: Root): void {
  const { handle, on } = root.need('operatorChannels')
  const held = root.need('heldFiles')
  const tools = root.need('runtimeTools')
  const waveforms = createWaveformAnalyzer({ resolveBinary: (tool) => tools.resolve(tool) })
  const registrations = [
    handle('player-files-open', DENIED, () => root.need('fileDialogs').openMusic()),
    handle('player-file-exists', DENIED, isReadableFile),
    handle('player-files-resolve', DENIED, resolvePlayerFileSelections),
    handle('player-files-availability', DENIED, createPlayerFileAvailability()),
    handle('player-waveform-analyze', DENIED, (request: unknown) =>
      waveforms.analyze(ownField(request, 'location'), ownField(request, 'points')),
    ),
    on('player-file-hold', (location) => held.hold(String(location))),
    on('player-file-let-go', (location) => held.letGo(String(location))),
  ]
  root.atShutdown('subscriptions', 6, () => {
    for (const end of registrations) end()
    waveforms.dispose()
  })
}

function watchDisks(root: Root): void {
  const { application } = root.shell
  try {
    const end = application.watchVolumes(() => root.need('operatorChannels').send('player-files-changed', undefined))
    root.atShutdown('subscriptions', 6, end)
  } catch (error) {
    console.error('[LYR2 PLAYER VOLUME WATCH UNAVAILABLE]', errorMessage(error))
  }
}

export const playerFilesSection: MainSection = {
  name: 'player files',
  steps: {
    30: buildHeldFiles,
    67: (root) => {
      installChannels(root)
      watchDisks(root)
    },
  },
}
