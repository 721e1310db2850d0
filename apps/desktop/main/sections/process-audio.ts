import { fileURLToPath } from 'node:url'
import { createIndependentCaptures, type IndependentCaptures } from '#application/audio/independent-captures.ts'
import { createProcessAudioManager, type ProcessAudioManager } from '#application/audio/process-audio/process-audio-manager.ts'
import { createSoloObservations, type SoloObservations } from '#application/audio/solo-observations.ts'
import { createSerialQueue } from '#application/core/serial-queue.ts'
import type { PhysicalAudioPresentation, PhysicalSoundOwner } from '#application/output/physical-audio-notices.ts'
import { captureSourceOf } from '#contracts/capture/capture-source.ts'
import { ownField, textOf } from '#contracts/core/shape.ts'
import { PROCESS_AUDIO_CHANNELS as CHANNEL } from '#contracts/audio/process-audio-state.ts'
import type { ListedApplication } from '#domain/audio/audio-applications.ts'
import type { DecoderSound, DecoderSounds } from '#ports/video/decoder-process.ts'
import { findOwner, findWindow } from '../capture-owner.ts'
import type { MainSection, Root } from '../root.ts'

declare module '../root.ts' {
  interface Services {
    /** The sound of films, captures and other programs on its way into the mix. */
    processAudio: ProcessAudioManager
  }
}

function buildManager(root: Root): void {
  const { shell } = root
  const script = fileURLToPath(new URL('./process-audio-worker.js', import.meta.url))
  const manager = createProcessAudioManager({
    spawnWorker: () => shell.processes.fork(script, { displayName: 'ЛИР Darave 2 — звук приложений' }),
    createMessageChannel: shell.createMessageChannel,
    sendState(state, ports) {
      const window = root.find('operatorWindow')
      if (!window || window.isDestroyed()) throw new Error('Окно Студии недоступно для подключения звука.')
      window.page.send(CHANNEL.state, state, ports)
    },
    onError: (error) => console.error('[LYR2 PROCESS AUDIO FAILED]', error),
  })
  root.provide('processAudio', manager)
  root.provide('decoderSounds', decoderSounds(root, manager))
  root.contribute('pageReturns', 1, manager.resume)
  root.contribute('sceneActivations', 3, {
    everyDirection: false,
    prepare(changes, { streamMode }) {
      const before = manager.liveSceneMode()
      return {
        async activate() {
          if (streamMode) await manager.setLiveSceneMode(streamMode)
        },
        commit(commitState) {
          const result = commitState()
          manager.showCaptures(changes)
          return result
        },
        async rollback() {
          if (streamMode) await manager.setLiveSceneMode(before)
        },
      }
    },
  })
  root.contribute('physicalSoundOwners', 2, physicalCaptures(root, manager))
  root.atShutdown('process-audio', 1, manager.dispose)
}

const SOUNDING = ['window', 'browser']

/** The sound of captured windows on the further outputs. Their programs are the same windows: each output gets it by a wish of its own. */
function physicalCaptures(root: Root, manager: ProcessAudioManager): PhysicalSoundOwner {
  /** A window takes a moment to be found: what has left its output by then must not begin after its end. */
  const changes = createSerialQueue()

  async function set(presentation: PhysicalAudioPresentation, on: boolean): Promise<void> {
    const { materialId, audioOwnerId: ownerId, settings } = presentation
    const material = on ? materialOf(root, materialId) : undefined
    const captureId = textOf(ownField(presentation, 'captureId'))
    const owner = material && (await findOwner(root, { ...captureSourceOf(material), captureId }))
    if (on && !owner) throw new Error('Приложение выбранного окна сейчас недоступно.')
    await manager.setIndependentCapture({
      materialId,
      ownerId,
      enabled: on,
      ...(owner && { pid: owner.pid, ownerRootPid: owner.pid, ownerName: owner.name }),
      ...(settings && { settings }),
    })
  }
  return {
    plays: ({ kind }, material) =>
      kind === 'capture' && material !== null && SOUNDING.includes(captureSourceOf(material).captureKind),
    set: (presentation, on) => changes.run(() => set(presentation, on)),
  }
}

const materialOf = (root: Root, materialId: string) =>
  root.need('projectCoordinator').read((project) => project?.workspace.materials.find(({ id }) => id === materialId))

/** A film whose sound can't be had is shown without it, and the operator is told. */
function decoderSounds(root: Root, manager: ProcessAudioManager): DecoderSounds {
  async function claim({ pid = 0, ...sound }: DecoderSound & { readonly enabled: boolean }): Promise<void> {
    try {
      await manager.setMediaSource({ ...sound, pid, name: materialOf(root, sound.materialId)?.name })
    } catch (error) {
      const { sourceId, materialId } = sound
      console.error('[LYR2 PROCESS AUDIO FAILED]', sourceId, error)
      root.find('videos')?.observeNativeFailure(error, { sourceId, materialId, operation: 'sound' })
    }
  }
  return {
    prepare: (sound) => claim({ ...sound, enabled: false }),
    set: claim,
    release: manager.releaseMediaSource,
  }
}

function buildSoloObservations(root: Root, audio: ProcessAudioManager): SoloObservations {
  const observations = createSoloObservations({
    audio,
    project: root.need('projectCoordinator'),
    findWindow: (source) => findWindow(root, source),
    windowOwner: async (windowId) => root.shell.sources?.windows.windowOwner(windowId),
  })
  root.contribute('pageReturns', 0, observations.letAllGo)
  root.atShutdown('subscriptions', 5, observations.letAllGo)
  return observations
}

function buildIndependentCaptures(root: Root, audio: ProcessAudioManager): IndependentCaptures {
  const project = root.need('projectCoordinator')
  const captures = createIndependentCaptures({
    audio,
    project,
    findOwner: (source) => findOwner(root, source),
  })
  root.contribute('pageReturns', 0, captures.endAll)
  root.atShutdown('subscriptions', 5, project.subscribe(captures.followProject))
  return captures
}

function installChannels(root: Root): void {
  const manager = root.need('processAudio')
  const channels = root.need('operatorChannels')
  const denied = 'PROCESS_AUDIO_SENDER_DENIED'
  const registrations = [
    channels.on(CHANNEL.acknowledge, (message) => void manager.acknowledge(message)),
    channels.handle(CHANNEL.configure, denied, manager.configureManual),
    channels.handle(CHANNEL.snapshot, denied, manager.snapshot),
    channels.handle(CHANNEL.recover, denied, manager.recover),
    channels.handle(CHANNEL.songs, denied, async () => {
      root.find('operatorWindow')?.page.send(CHANNEL.songs, {}, [await manager.openSongs()])
    }),
    channels.handle(CHANNEL.observation, 'MATERIAL_AUDIO_OBSERVATION_INVALID', buildSoloObservations(root, manager).handle),
    channels.handle(
      CHANNEL.independent,
      'Недопустимая команда независимого звука.',
      buildIndependentCaptures(root, manager).handle,
    ),
  ]
  root.atShutdown('subscriptions', 5, () => {
    for (const end of registrations) end()
  })
}

/** Programs that play, and after them those with a window: where they are heard can be chosen before they begin. */
async function listApplications(root: Root): Promise<readonly ListedApplication[]> {
  const audio = root.find('processAudio')
  // Where no sound can be captured the operator's list is empty.
  if (!audio) return []
  const playing = await audio.list()
  const windows = (await root.shell.sources?.windows.listWindows().catch(() => undefined)) ?? []
  const owners = new Set(windows.flatMap(({ pid, regularApplication }) => (pid && regularApplication ? [pid] : [])))
  const open = await Promise.all([...owners].map((pid) => audio.describe(pid).catch(() => undefined)))
  const silent = open.flatMap((row): readonly ListedApplication[] => {
    if (!row || playing.some(({ bundleId }) => bundleId === row.bundleId)) return []
    const { startedAt: _startedAt, ...known } = row
    return [known]
  })
  return [...playing, ...silent]
}

function installList(root: Root): void {
  const list = () => listApplications(root)
  const end = root.need('operatorChannels').handle(CHANNEL.list, 'PROCESS_AUDIO_SENDER_DENIED', list)
  root.atShutdown('subscriptions', 5, end)
}

const withSound = (step: (root: Root) => void) => (root: Root) => {
  if (root.shell.capabilities.applicationAudio) step(root)
}

export const processAudioSection: MainSection = {
  name: 'process audio',
  steps: {
    23: withSound(buildManager),
    67: (root) => {
      installList(root)
      withSound(installChannels)(root)
    },
  },
}
