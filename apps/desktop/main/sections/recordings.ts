import { join } from 'node:path'
import { SOURCES_LATE } from '#adapters/media/encoded-packet-gate.ts'
import { createRecordSettingsStore, type RecordSettingsStore } from '#adapters/record/record-settings-store.ts'
import { createRecordingRecovery, type RecordingRecovery } from '#adapters/record/recording-recovery.ts'
import {
  createTimestampedRecordOutputAdapter,
  type RecordOutputAdapter,
} from '#adapters/record/timestamped-record-output-adapter.ts'
import type { RuntimeTool } from '#adapters/tools/runtime-tool-paths.ts'
import { settleOwners } from '#application/core/settle-owners.ts'
import { createOutputCommandRouter } from '#application/media/output-command-router.ts'
import { createRecordOutputCoordinator, type RecordOutputCoordinator } from '#application/record/record-output-coordinator.ts'
import { PROJECT_SHELL_CHANNELS as CHANNEL } from '#contracts/channels/project-shell-channels.ts'
import { ownField } from '#contracts/core/shape.ts'
import { isRecording } from '#contracts/record/record-output-snapshot.ts'
import type { RecordingRecoveryRequest } from '#contracts/record/recording-recovery.ts'
import { activeCloseOutputs } from '../../adapters/lifecycle/active-close-outputs.ts'
import type { MainSection, Root } from '../root.ts'

declare module '../root.ts' {
  interface Services {
    recordSettings: RecordSettingsStore
    recordAdapter: RecordOutputAdapter
    recordOutput: RecordOutputCoordinator
    recordingRecovery: RecordingRecovery
  }
}

/** What a recording says whose page is gone, or was when it began. One that failed otherwise waits for the operator. */
const CUT_OFF = ['AUDIO_SOURCE_ENDED', 'AUDIO_SOURCE_READY_TIMEOUT', SOURCES_LATE]

const toolPath = (root: Root, tool: RuntimeTool) => () => root.need('runtimeTools').resolve(tool, { required: false })

function buildOutput(root: Root): void {
  const { application } = root.shell
  const settings = createRecordSettingsStore({
    filePath: join(application.folder('userData'), 'record-settings.v1.json'),
    defaultDirectory: application.folder('videos'),
  })
  const adapter = createTimestampedRecordOutputAdapter({
    ffmpegPath: toolPath(root, 'ffmpeg'),
    mediaSourceFactory: root.need('mediaSourceFactory'),
  })
  const coordinator = createRecordOutputCoordinator({ adapter })
  root.provide('recordSettings', settings)
  root.provide('recordAdapter', adapter)
  root.provide('recordOutput', coordinator)
  root.contribute('bundledStores', 1, { recording: settings })
  root.contribute('runningOutputs', 3, () => activeCloseOutputs({ physical: [], record: coordinator.snapshot() }))
  root.contribute('shellRequests', 14, { channel: CHANNEL.recordSettingsRead, run: settings.read })
  root.contribute('shellRequests', 14, { channel: CHANNEL.recordSettingsSave, run: settings.save })
  root.contribute('shellRequests', 14, {
    channel: CHANNEL.recordDirectoryPick,
    run: () => root.need('fileDialogs').openRecordFolder(),
  })
  root.contribute('shellEvents', 14, { channel: CHANNEL.recordEvent, source: coordinator })
  root.contribute('initialState', 7, () => ({
    channel: CHANNEL.recordEvent,
    payload: { type: 'record.snapshot.v1', snapshot: coordinator.snapshot() },
  }))
  const dispose = () => settleOwners([adapter.dispose, coordinator.dispose])
  root.atShutdown('outputs', 3, dispose, { together: true, always: true })
}

/** What an earlier studio could not finish is offered again; nobody touches such files while a recording runs. */
function buildRecovery(root: Root): void {
  const settings = root.need('recordSettings')
  const recovery = createRecordingRecovery({
    ffmpegPath: toolPath(root, 'ffmpeg'),
    ffprobePath: toolPath(root, 'ffprobe'),
    getDefaults: async () => (await settings.read()).profile,
  })
  root.provide('recordingRecovery', recovery)
  root.atShutdown('media', 1, recovery.dispose, { together: true })

  function assertIdle(): void {
    if (isRecording(root.need('recordOutput').snapshot().state))
      throw new Error('Завершите текущую запись, чтобы восстановить прерванные записи.')
  }
  root.contribute('shellRequests', 14, {
    channel: CHANNEL.recordRecoveryList,
    async run() {
      assertIdle()
      const found = await recovery.list(await settings.recoveryDirectories())
      assertIdle()
      return found
    },
  })
  root.contribute('shellRequests', 14, {
    channel: CHANNEL.recordRecoveryRestore,
    async run(request: RecordingRecoveryRequest) {
      assertIdle()
      return recovery.recover(request)
    },
  })
}

function buildCommands(root: Root): void {
  const coordinator = root.need('recordOutput')
  const run = createOutputCommandRouter({
    output: 'record',
    coordinator,
    isRunning: ({ state }) => state === 'recording',
    interrupt: root.need('recordAdapter').cancelPending,
    readSettings: root.need('recordSettings').read,
    getScene: root.need('outputScene'),
    beforeStart: () => root.find('prepareAirVideoReserve')?.('record'),
  })
  /** A recording may be cut off before it hears of that. */
  let isStopped = false
  root.contribute('shellRequests', 14, {
    channel: CHANNEL.recordCommand,
    run(command: unknown) {
      const type = ownField(command, 'type')
      if (type === 'record.start.v1' || type === 'record.stop.v1') isStopped = type === 'record.stop.v1'
      return run(command)
    },
  })
  goOnWithPage(root, run, () => isStopped)

  /** What failed earlier was told then. */
  async function endLast(): Promise<void> {
    const wasRecording = isRecording(coordinator.snapshot().state)
    const { state, lastError } = await run({ type: 'record.stop.v1' })
    if (wasRecording && state === 'failed') throw new Error(lastError)
  }
  root.atShutdown('outputs', 2, endLast, { together: true, always: true })
}

/** The operator's page makes the sound, and a recording ends with it: what comes after its return goes into another file. */
function goOnWithPage(root: Root, run: (command: { readonly type: string }) => Promise<unknown>, isStopped: () => boolean): void {
  const coordinator = root.need('recordOutput')

  async function goOn(): Promise<void> {
    if (isStopped()) return
    const { state, lastError } = coordinator.snapshot()
    // The sound that a page was asked for while it was away never comes.
    if (state === 'preparing') await run({ type: 'record.stop.v1' })
    else if (state !== 'failed' || !CUT_OFF.includes(lastError)) return
    await run({ type: 'record.start.v1' })
  }
  root.contribute('pageReturns', 9, () => {
    goOn().catch((error: unknown) => console.error('[LYR2 RECORD RESUME FAILED]', error))
  })
}

export const recordingsSection: MainSection = {
  name: 'recordings',
  steps: { 48: buildOutput, 49: buildRecovery, 60: buildCommands },
}
