import { join } from 'node:path'
import { createSafeStreamSettingsStore, type StreamSettingsStore } from '#adapters/stream/stream-settings-store.ts'
import {
  createTimestampedStreamOutputAdapter,
  type StreamOutputAdapter,
} from '#adapters/stream/timestamped-stream-output-adapter.ts'
import { settleOwners } from '#application/core/settle-owners.ts'
import { createOutputCommandRouter } from '#application/media/output-command-router.ts'
import {
  createStreamOutputCoordinator,
  isStreamRunning,
  type StreamOutputCoordinator,
} from '#application/stream/stream-output-coordinator.ts'
import { PROJECT_SHELL_CHANNELS as CHANNEL } from '#contracts/channels/project-shell-channels.ts'
import { isCompositionFrameReference } from '#contracts/frame/composition-frame-reference.ts'
import type { OutputScene } from '#ports/media/output-scene.ts'
import { activeCloseOutputs } from '../../adapters/lifecycle/active-close-outputs.ts'
import type { MainSection, Root } from '../root.ts'

declare module '../root.ts' {
  interface Services {
    streamSettings: StreamSettingsStore
    streamAdapter: StreamOutputAdapter
    streamOutput: StreamOutputCoordinator
    /** The picture that streams and recordings take, as it is now. */
    outputScene: () => OutputScene
  }
}

function buildSettings(root: Root): void {
  const filePath = join(root.shell.application.folder('userData'), 'stream-settings.v1.json')
  const store = createSafeStreamSettingsStore({ secrets: root.shell.secrets, filePath })
  root.provide('streamSettings', store)
  root.contribute('shellRequests', 13, { channel: CHANNEL.streamSettingsRead, run: store.publicState })
  root.contribute('shellRequests', 13, { channel: CHANNEL.streamSettingsSave, run: store.save })
  root.contribute('bundledStores', 1, { broadcast: store })
}

/** Before the stream's own scene has changed, the main program counts. */
function readOutputScene(root: Root): OutputScene {
  const { revision, programRevision, livePresentation } = root.need('streamScene').outputSnapshot()
  const frameReference = root.find('streamProgram')?.frameReference()
  return {
    programRevision: revision || programRevision,
    programPresentation: livePresentation,
    frameReference: isCompositionFrameReference(frameReference) ? frameReference : null,
  }
}

function buildOutput(root: Root): void {
  const getScene = root.provide('outputScene', () => readOutputScene(root))
  const adapter = createTimestampedStreamOutputAdapter({
    ffmpegPath: () => root.need('runtimeTools').resolve('ffmpeg', { required: false }),
    secretStore: root.need('streamSettings'),
    mediaSourceFactory: root.need('mediaSourceFactory'),
  })
  const coordinator = createStreamOutputCoordinator({ adapter, getScene })
  root.provide('streamAdapter', adapter)
  root.provide('streamOutput', coordinator)
  root.contribute('runningOutputs', 2, () => activeCloseOutputs({ physical: [], stream: coordinator.snapshot() }))
  root.contribute('shellEvents', 13, { channel: CHANNEL.streamEvent, source: coordinator })
  root.contribute('initialState', 6, () => ({
    channel: CHANNEL.streamEvent,
    payload: { type: 'stream.snapshot.v1', snapshot: coordinator.snapshot() },
  }))
  const dispose = () => settleOwners([adapter.dispose, coordinator.dispose])
  root.atShutdown('outputs', 3, dispose, { together: true, always: true })
}

function buildCommands(root: Root): void {
  const adapter = root.need('streamAdapter')
  const coordinator = root.need('streamOutput')
  const run = createOutputCommandRouter({
    output: 'stream',
    coordinator,
    isRunning: isStreamRunning,
    interrupt() {
      coordinator.cancelRecovery()
      return adapter.cancelPending()
    },
    readSettings: root.need('streamSettings').resolve,
    getScene: root.need('outputScene'),
    beforeStart: () => root.find('prepareAirVideoReserve')?.('stream'),
  })
  root.contribute('shellRequests', 13, { channel: CHANNEL.streamCommand, run })
  // The sound that a page was asked for while it was away never comes. The stream tries again by itself.
  root.contribute('pageReturns', 9, () => void adapter.cancelPending())
  root.atShutdown('outputs', 2, () => run({ type: 'stream.stop.v1' }), { together: true, always: true })
}

export const streamsSection: MainSection = {
  name: 'streams',
  steps: { 45: buildSettings, 47: buildOutput, 60: buildCommands },
}
