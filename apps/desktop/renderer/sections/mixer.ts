import { captureSourceOf } from '#contracts/capture/capture-source.ts'
import type { AudioDestinationId } from '#contracts/audio/audio-destination.ts'
import type { AudioGraphState } from '#contracts/audio/audio-graph-state.ts'
import { isFilledText, ownField } from '#contracts/core/shape.ts'
import type { PlayerFileSelection } from '#contracts/player/player-files.ts'
import { createAudioGraphCoordinator, type AudioGraphCoordinator } from '#application/audio/audio-graph-coordinator.ts'
import { conferenceDevices } from '#application/audio/conference-devices.ts'
import { audioProfileFromState } from '#domain/audio/audio-profile.ts'
import { availableOutputProfile, conferenceProfile, ownDeviceProfile } from '#domain/audio/output-devices.ts'
import { usableAudioProfile } from '#domain/audio/usable-audio-profile.ts'
import { createAudioGraphController, type AudioGraphController } from '../audio/audio-graph-controller.ts'
import {
  createAudioMaterialLibraryController,
  type AudioMaterialLibraryController,
} from '../audio/audio-material-library-controller.ts'
import { createAudioGraphRuntime, type AudioGraphRuntime } from '../audio/graph/audio-graph-runtime.ts'
import type { OutputLabel } from '../audio/graph/listed-outputs.ts'
import { prepareMacMixerClock, type MixerClock } from '../audio/graph/mixer-clock.ts'
import {
  createIndependentMediaAudioController,
  type IndependentMediaAudioController,
} from '../audio/independent/independent-media-audio-controller.ts'
import { createMaterialAudioInputController } from '../audio/independent/material-audio-input-controller.ts'
import { createOutputNames, type OutputNames } from '../audio/output-names.ts'
import { createSceneAudioActivationController } from '../audio/scene-audio-activation-controller.ts'
import { observeApplication } from '../audio/solo/observe-application.ts'
import { createMaterialSoloController, type MaterialSoloController } from '../audio/solo/material-solo-controller.ts'
import { createMaterialAudioStripController } from '../audio/strips/material-audio-strip-controller.ts'
import { watchUsualOutput } from '../audio/watch-usual-output.ts'
import { deckLinkAudioNode } from '../capture/deck-link-input.ts'
import type { PageRoot, PageSection } from '../page-root.ts'
import { createTroubleNotice } from '../toolkit/trouble-notice.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'

declare module '../page-root.ts' {
  interface PageServices {
    mixerClock: MixerClock
    audioRuntime: AudioGraphRuntime
    /** What is left today of the mixer's settings of the last evening, and the devices among them that are not there. */
    audioProfile: {
      readonly usable: unknown
      readonly dropped: readonly string[]
      readonly missing: readonly { readonly destinationId: AudioDestinationId; readonly deviceId: string }[]
    }
    outputNames: OutputNames
    audioCoordinator: AudioGraphCoordinator
    /** The page's mixer. */
    audioGraph: AudioGraphController
    audioMaterials: AudioMaterialLibraryController
    /** What is heard apart from Preview and Program. */
    independentAudio: IndependentMediaAudioController
    /** Listening to one thing alone, on headphones. */
    materialSolo: MaterialSoloController
  }
}

const pageWindow = ({ window }: PageRoot) => window as Window & typeof globalThis

async function prepareClock(root: PageRoot): Promise<void> {
  const { macAudioClock } = root.bridge
  if (!macAudioClock) return
  const clock = await prepareMacMixerClock({
    window: pageWindow(root),
    resolveDeviceId: () => macAudioClock<string | null>(),
    onModeChange: (mode) => console.info('[LYR2 MIXER CLOCK]', mode),
  })
  if (clock) root.provide('mixerClock', clock)
}

/** The studio sends the port beside its answer. */
async function openSongPort({ window, bridge }: PageRoot): Promise<MessagePort> {
  const listening = new AbortController()
  const coming = new Promise<MessagePort>((resolve) => {
    window.addEventListener(
      'message',
      ({ source, data, ports: [port] }: MessageEvent<unknown>) => {
        if (source === window && ownField(data, 'type') === 'lyr2-song-port' && port) resolve(port)
      },
      { signal: listening.signal },
    )
  })
  try {
    await bridge.processAudio.songs()
    return await coming
  } finally {
    listening.abort()
  }
}

function buildRuntime(root: PageRoot): void {
  const { bridge } = root
  const runtime = createAudioGraphRuntime({
    window: pageWindow(root),
    mixerClock: root.find('mixerClock'),
    server: root.window.lyrSound,
    songs: { openSound: root.window.lyrSound.open, openPort: () => openSongPort(root) },
    whenDue: () => root.find('soundReceivers')?.whenDue(),
    listDisplayAudioLabels: async () =>
      (await bridge.output.command<readonly OutputLabel[]>({ type: 'audio-display-device-labels' })) ?? [],
    onOutputTrace: bridge.traceAudioOutputs
      ? (record) => console.info('[LYR2 AUDIO OUTPUT TRACE]', JSON.stringify(record))
      : undefined,
  })
  root.provide('audioRuntime', runtime)
  root.provide('encodedMixes', runtime)
}

async function readProfile(root: PageRoot): Promise<void> {
  const saved = root.need('preferences').get('audio')
  const names = createOutputNames(root.window, () => conferenceDevices(root.need('audioRuntime')))
  root.provide('outputNames', names)
  root.atShutdown('audio-graph', 3, names.dispose)
  names.learnFrom(ownField(saved, 'deviceNames'))
  const devices = await names.readDevices()
  // A busy machine may not say in time what is there: then everything stays as it was. A missing device stays chosen, too, and the
  // system's output stands in for it.
  const isKnown = devices.length > 0
  const { profile, dropped } = usableAudioProfile(isKnown ? conferenceProfile(saved, devices) : saved)
  const available = isKnown ? availableOutputProfile(saved, devices) : saved
  const deviceOf = (from: unknown, id: string) => ownField(ownField(ownField(from, 'routes'), id), 'deviceId')
  const missing = OUTPUTS.flatMap(([destinationId]) => {
    const deviceId = deviceOf(saved, destinationId)
    return isFilledText(deviceId) && deviceOf(available, destinationId) !== deviceId ? [{ destinationId, deviceId }] : []
  })
  root.provide('audioProfile', { usable: profile, dropped, missing })
}

function buildCoordinator(root: PageRoot): void {
  const coordinator = createAudioGraphCoordinator({
    runtime: root.need('audioRuntime'),
    initialState: root.need('audioProfile').usable,
  })
  root.provide('audioCoordinator', coordinator)
  const preferences = root.need('preferences')
  coordinator.subscribe(({ state }) => preferences.set('audio', profileOf(root, state)))
}

const profileOf = (root: PageRoot, state: AudioGraphState) => ({
  ...audioProfileFromState(state),
  deviceNames: root.need('outputNames').chosen(state.routes),
})

function buildGraph(root: PageRoot): void {
  const { document, bridge, idFactory, now } = root
  const graph = createAudioGraphController({
    document,
    graph: root.need('audioCoordinator'),
    runtime: root.need('audioRuntime'),
    videoEvents: bridge.videoEvents,
    audioMaterialEvents: bridge.audioMaterialEvents,
    captureEvents: bridge.captureEvents,
    materialSettingsEvents: bridge.materialSettingsEvents,
    subscribeOutputs: bridge.output.subscribeAudio,
    idFactory,
    now,
    captureNodeOf: deckLinkAudioNode,
  })
  root.provide('audioGraph', graph)
  root.contribute('liveProfiles', 3, {
    name: 'audio',
    async snapshot() {
      await root.need('outputNames').readDevices()
      return profileOf(root, root.need('audioCoordinator').snapshot())
    },
    async restoreProfile(profile) {
      const names = root.need('outputNames')
      names.learnFrom(ownField(profile, 'deviceNames'))
      return graph.restoreProfile(ownDeviceProfile(profile, await names.readDevices()))
    },
  })
  root.atShutdown('audio-graph', 1, graph.dispose)
}

function buildAudioMaterials(root: PageRoot): void {
  const { document, window, bridge, idFactory, now } = root
  const library = createAudioMaterialLibraryController({
    document,
    window,
    view: root.need('projectView'),
    commandPort: bridge.audioMaterialCommands,
    events: bridge.audioMaterialEvents,
    sceneEvents: bridge.sceneEvents,
    runtime: root.need('audioRuntime'),
    requestLoop: bridge.processAudio.physicalFileLoop,
    preparation: bridge.audioPreparation,
    getDirection: () => 'main',
    idFactory,
    now,
  })
  root.provide('audioMaterials', library)
  root.atShutdown('interface', 43, library.dispose)
}

function linkInputs(root: PageRoot): void {
  const controller = createMaterialAudioInputController({
    graph: root.need('audioCoordinator'),
    sources: root.need('audioGraph').sources,
    runtime: root.need('audioRuntime'),
    bridge: root.bridge,
    onError: (error) => console.error('[LYR2 MATERIAL AUDIO INPUT]', error),
  })
  root.atShutdown('independent-media-audio', 2, controller.dispose)
}

function buildIndependentSound(root: PageRoot): void {
  const { document, window, bridge } = root
  const controller = createIndependentMediaAudioController({
    document,
    window,
    graph: root.need('audioCoordinator'),
    sources: root.need('audioGraph').sources,
    runtime: root.need('audioRuntime'),
    bridge,
  })
  root.provide('independentAudio', controller)
  root.atShutdown('independent-media-audio', 1, controller.dispose)
}

const OUTPUTS = [
  ['air', 'Выход в зал'],
  ['monitor', 'Выход мониторинга'],
] as const satisfies readonly (readonly [AudioDestinationId, string])[]
const OUTPUT_NAMES = new Map<string, string>([...OUTPUTS, ['conference', 'Конференция']])

/** Whoever set up a device last evening has to hear that it is gone. */
function tellMissingOutputs(root: PageRoot): void {
  const journal = root.need('journal')
  const { missing, dropped } = root.need('audioProfile')
  for (const { destinationId, deviceId } of missing) {
    journal.push({
      level: 'warning',
      source: 'audioGraph',
      type: 'audio.output.unavailable.v1',
      message: `${OUTPUT_NAMES.get(destinationId)}: сохранённое устройство недоступно. Выбран системный аудиовыход.`,
      details: { destinationId, deviceId },
    })
  }
  if (dropped.length === 0) return
  journal.push({
    level: 'warning',
    source: 'audioGraph',
    type: 'audio.profile.damaged.v1',
    message: 'Часть сохранённых настроек звука повреждена. Вместо неё действуют исходные.',
    details: { dropped },
  })
}

const OUTPUT_WARNINGS: Readonly<Record<string, string>> = {
  unavailable: 'Звуковое устройство отключено. Здесь тишина, остальные выходы работают.',
  fallback: 'Звуковое устройство отключено. Звук идёт на системный выход.',
  error: 'Звуковое устройство не открылось.',
}

/** An output that falls silent in a show has to be heard of at once. */
function tellLostOutputs(root: PageRoot): void {
  const { document } = root
  const runtime = root.need('audioRuntime')
  const told = new Map<string, string>(root.need('audioProfile').missing.map(({ destinationId }) => [destinationId, 'fallback']))

  function follow(): void {
    const statuses = runtime.outputState()
    // The sound server answers again.
    if (!statuses.inventory) told.delete('inventory')
    for (const [id, { status, message, requestedDeviceId = '' }] of Object.entries(statuses)) {
      if (told.get(id) === status) continue
      const wasSilent = Object.hasOwn(OUTPUT_WARNINGS, told.get(id) ?? '')
      told.set(id, status)
      const warning = OUTPUT_WARNINGS[status]
      // One that is switched off has nothing to say any more.
      if (warning === undefined && !(wasSilent && status === 'ready')) continue
      const name =
        OUTPUT_NAMES.get(id) ?? root.need('audioCoordinator').snapshot().routes[id as AudioDestinationId]?.name ?? 'Звук'
      const device = root.need('outputNames').of(requestedDeviceId)
      const text = message === undefined ? (warning ?? 'звук вернулся.') : userFacingError(message, warning)
      root.need('journal').push({
        level: warning === undefined ? 'info' : 'warning',
        source: 'audioGraph',
        type: `audio.output.${status}.v1`,
        message: `${device === undefined ? name : `${name}, устройство «${device}»`}: ${text}`,
        details: { destinationId: id },
      })
    }
  }
  // Some may have been missing from the first sound on.
  follow()
  document.addEventListener('lyr-audio-output-state', follow)
  root.atShutdown('audio-graph', 2, () => document.removeEventListener('lyr-audio-output-state', follow))
}

/**
 * Where the computer chooses the hall's device, that may be what a guest has just plugged in, or its own speakers once the right one
 * was unplugged: the hall is silent, and all seems well.
 */
function tellMovedHall(root: PageRoot): void {
  const { document, window } = root
  const graph = root.need('audioCoordinator')
  const notice = createTroubleNotice({ document, title: 'Звук' })
  const isMoving = ({ routes: { air } }: AudioGraphState) => air.enabled && ['', 'default'].includes(air.deviceId)
  const stop = watchUsualOutput(window, (title) => {
    if (isMoving(graph.snapshot()))
      notice.show(`Звук зала теперь идёт на «${title}». Если в зале тихо, выберите его устройство в настройках звука.`)
  })
  const unsubscribe = graph.subscribe(({ state }) => {
    if (!isMoving(state)) notice.hide()
  })
  root.atShutdown('audio-graph', 2, () => [stop, unsubscribe, notice.dispose].forEach((end) => end()))
}

function joinTakes(root: PageRoot): void {
  const { sceneAudio } = root.bridge
  const controller = createSceneAudioActivationController({
    bridge: sceneAudio,
    owners: [root.need('audioGraph'), root.need('audioMaterials')],
    onError: (error) =>
      root.need('journal').push({
        level: 'error',
        source: 'sceneAudio',
        type: 'audio.scene.activation.failed.v1',
        message: error instanceof Error ? error.message : String(error),
      }),
  })
  root.atShutdown('interface', 4, controller.dispose)
}

function buildSolo(root: PageRoot): void {
  const { document, window, bridge } = root
  const runtime = root.need('audioRuntime')
  const { observeMaterial } = bridge.processAudio
  const solo = createMaterialSoloController({
    document,
    runtime,
    preferences: root.need('preferences'),
    prepareFile: bridge.processAudio.prepareMaterialFile<string>,
    canObserve: (material) => material.kind === 'capture' && captureSourceOf(material).captureKind !== 'screen',
    async observeLiveAudio(material, options) {
      if (captureSourceOf(material).captureKind !== 'device')
        return observeApplication({ window, runtime, observeMaterial }, material.id, options.onUnavailable)
      const captures = root.find('captures')
      if (!captures) throw new Error('Звуковой вход материала недоступен.')
      return captures.acquireSoloAudio(material.id, options)
    },
    projectEvents: bridge.projectEvents,
    async verifyEditorFile(location) {
      const found = await bridge.playerFiles.resolve<readonly PlayerFileSelection[]>([location])
      return found.some((one) => one.kind === 'file' && one.location === location)
    },
  })
  root.provide('materialSolo', solo)
  root.atShutdown('interface', 45, solo.dispose)
}

function buildStrips(root: PageRoot): void {
  const { document, window, bridge, idFactory, now } = root
  const controller = createMaterialAudioStripController({
    document,
    window,
    bridge,
    runtime: root.need('audioRuntime'),
    graph: root.need('audioCoordinator'),
    solo: root.find('materialSolo'),
    readCaptureAudioStream: (materialId) => root.find('captures')?.readAudioStream(materialId),
    nodeOf: deckLinkAudioNode,
    readCompositionTrackSource: root.need('audioMaterials').readCompositionTrackSource,
    readCompositionCaptureSource: root.need('audioGraph').readCompositionCaptureSource,
    idFactory,
    now,
  })
  root.atShutdown('interface', 44, controller.dispose)
}

export const mixerSection: PageSection = {
  name: 'mixer',
  steps: {
    26: prepareClock,
    27: buildRuntime,
    28: buildAudioMaterials,
    29: readProfile,
    30: buildCoordinator,
    31: buildGraph,
    32: linkInputs,
    40: buildSolo,
    49: (root) => {
      tellMissingOutputs(root)
      tellLostOutputs(root)
      tellMovedHall(root)
    },
    59: (root) => void root.need('journal').attach('audioGraph', root.need('audioGraph')),
    60: buildIndependentSound,
    68: joinTakes,
    74: buildStrips,
  },
}
