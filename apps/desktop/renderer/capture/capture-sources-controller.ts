import type { MaterialSettingsEvent } from '#application/material/material-settings-service.ts'
import type { CaptureEvent } from '#contracts/capture/capture-event.ts'
import { capturesEntry, type CaptureSourceEntry } from '#contracts/capture/capture-source.ts'
import { isFilledText, isWholeNumberFrom, ownField, textOf } from '#contracts/core/shape.ts'
import { createCaptureAddCommand, createCaptureRemoveCommand } from '#contracts/material/capture-command.ts'
import type { Material } from '#contracts/project/project-document.ts'
import type { VideoTracks } from '#platform/frames/video-tracks.ts'
import type { StudioBridge } from '../../preload/studio-bridge.ts'
import type { AudioGraphController } from '../audio/audio-graph-controller.ts'
import type { SoundReceivers } from '../audio/sound-receivers.ts'
import type { OverlayController } from '../overlay/overlay-controller.ts'
import { pageElement } from '../toolkit/page-element.ts'
import { reportRuntimeError } from '../toolkit/runtime-error.ts'
import type { StudioWorkspaceNavigation } from '../toolkit/studio-workspace-navigation.ts'
import { createCaptureAcquisition } from './acquire-capture.ts'
import type { AcquiredCapture } from './acquired-capture.ts'
import { createCaptureInputStats } from './capture-input-stats.ts'
import { createCaptureMaterialCards } from './capture-material-cards.ts'
import { createCapturePreparationController } from './capture-preparation-controller.ts'
import { createCaptureSound } from './capture-sound.ts'
import { createCaptureThumbnails } from './capture-thumbnails.ts'
import { createCaptureVisuals } from './capture-visuals.ts'
import { mergeDeckLinkDevices } from './deck-link-devices.ts'
import { createDeckLinkInput } from './deck-link-input.ts'
import { listDeviceEntries } from './list-devices.ts'
import { readCaptureSourceGroups } from './read-capture-source-groups.ts'
import { createSourcesPane, type OverlayPick } from './sources-pane.ts'

export interface CaptureSourcesControllerOptions {
  readonly document: Document
  readonly window: Window & typeof globalThis
  readonly bridge: Pick<
    StudioBridge,
    | 'captureSources'
    | 'managedBrowser'
    | 'deckLink'
    | 'captureFrames'
    | 'capturePreparation'
    | 'captureCommands'
    | 'captureEvents'
    | 'materialSettingsEvents'
    | 'sceneCommands'
    | 'sceneEvents'
    | 'streamScene'
    | 'output'
  >
  readonly videos: VideoTracks | undefined
  readonly audioContext: AudioContext
  readonly openReceiver: SoundReceivers['openDevice']
  readonly audioGraph: AudioGraphController
  readonly overlayController?: OverlayController
  readonly navigation: StudioWorkspaceNavigation
  readonly idFactory: () => string
  readonly now: () => string
}

const DEVICE_PAUSE_MS = 350
const OVERLAY_SLOT_COUNT = 8
const isSlot = isWholeNumberFrom(1, OVERLAY_SLOT_COUNT)
/** Windows that other tools lay over everything. */
const SERVICE_WINDOWS = /^(?:computer use|computer use controls|software cursor)$/i

/** The live sources of the operator's page: what there is, what of it runs, and where it is seen and heard. */
export function createCaptureSourcesController({
  document,
  window,
  bridge,
  videos,
  audioContext,
  openReceiver,
  audioGraph,
  overlayController,
  navigation,
  idFactory,
  now,
}: CaptureSourcesControllerOptions) {
  const { mediaDevices } = window.navigator
  const { sceneEvents, streamScene, captureCommands } = bridge
  let listed: readonly CaptureSourceEntry[] = []
  let reading: ReturnType<typeof readCaptureSourceGroups> | undefined
  let closed = false

  const stamp = () => ({ commandId: idFactory(), createdAt: now() })
  function report(code: string, told: string): void {
    const message = told.replace(/^CAPTURE_[A-Z_]+: /, '')
    reportRuntimeError(document, { source: 'capture', code, message, isReadable: /[А-яЁё]/.test(message) })
  }

  /** A source is there: it comes to all stages that were left empty for it. */
  function fillStages(materialId: string): void {
    bridge.captureFrames
      .refreshScene(materialId)
      .catch((error: unknown) => console.error('[LYR2 CAPTURE RESTORE]', materialId, error))
  }

  /* ------------------------------------------------------------ what runs */

  const deckLink = createDeckLinkInput({ window, bridge: bridge.deckLink, audioContext, openReceiver })
  const acquisition = createCaptureAcquisition({
    document,
    mediaDevices,
    deckLink,
    videos,
    select: bridge.captureSources.select,
    openBrowser: async (wish) => (await bridge.managedBrowser.open<{ readonly source: CaptureSourceEntry }>(wish)).source,
    followers: {
      setHealth: (materialId, ok) => cards.setHealth(materialId, ok),
      setHint: (materialId, error) => cards.setHint(materialId, error),
      sourceUnavailable: (sourceId) => preparations.sourceUnavailable(sourceId),
      sourceRecovered: (sourceId) => preparations.sourceRecovered(sourceId),
      recovered(materialId) {
        fillStages(materialId)
        visuals.recovered(materialId)
        sound.recovered(materialId)
      },
      soundRecovered: (materialId, stream) => audioGraph.followCaptureStream(materialId, stream),
      isShown: (capture) => preparations.holds(capture) || visuals.isShown(capture),
      closePreviews: (deviceIds) => thumbnails.closePreviews(deviceIds),
      report,
    },
  })
  const { materials, captures } = acquisition
  const findCapture = (materialId: string) => captures.get(materialId)

  async function acquire(
    material: Material,
    options?: { readonly modeUpdate?: boolean; readonly signal?: AbortSignal },
  ): Promise<AcquiredCapture> {
    thumbnails.claim(material.id)
    return acquisition.acquire(material, options)
  }

  const thumbnails = createCaptureThumbnails({
    document,
    mediaDevices,
    deckLink,
    storage: window.localStorage,
    materials,
    captures,
    acquire: acquisition.acquire,
    drop: acquisition.drop,
    isBusy: acquisition.isBusy,
    isEpoch: acquisition.isEpoch,
    epoch: acquisition.epoch,
    readDesktop: bridge.captureSources.thumbnail,
    repaint: (materialId) => cards.repaint(materialId),
  })
  const sound = createCaptureSound({
    document,
    mediaDevices,
    graph: audioGraph,
    materials,
    findCapture,
    acquire,
    epoch: acquisition.epoch,
    subscribeOutputs: bridge.output.subscribeAudio,
  })
  const preparations = createCapturePreparationController({
    document,
    bridge: bridge.capturePreparation,
    acquire,
    prepareAudio: sound.prepare,
    releaseAudio: sound.release,
    onFrame: thumbnails.publishFrame,
    onLate: fillStages,
    onRelease: acquisition.preparationReleased,
  })
  const visuals = createCaptureVisuals({
    document,
    materials,
    acquire,
    releaseRetired: acquisition.releaseRetired,
    onShown: thumbnails.publishFrame,
    sceneEvents,
    streamScene,
    report,
  })
  const statistics = createCaptureInputStats({ document, findSession: findCapture, findVideo: thumbnails.findVideo })

  /* ------------------------------------------------------------ what there is */

  const videoInputs = pageElement(document, '#videoInputHealth')

  async function listDevices(): Promise<{ readonly devices: readonly CaptureSourceEntry[] }> {
    const cards = deckLink.list().catch(() => [])
    const devices = mergeDeckLinkDevices(await listDeviceEntries(mediaDevices), await cards)
    const text = `Видеовходы: ${devices.length}`
    videoInputs.textContent = text
    videoInputs.dataset['lyrHealthLabel'] = text
    videoInputs.dataset['state'] = devices.length > 0 ? 'ok' : 'idle'
    return { devices }
  }

  const listDesktop = async (): Promise<readonly CaptureSourceEntry[]> =>
    (await bridge.captureSources.list<readonly CaptureSourceEntry[]>()).filter(({ name }) => !SERVICE_WINDOWS.test(name))

  function readGroups(): ReturnType<typeof readCaptureSourceGroups> {
    reading ??= readCaptureSourceGroups({ devices: listDevices, desktop: listDesktop }).finally(() => (reading = undefined))
    return reading
  }

  async function readListed() {
    const groups = await readGroups()
    listed = [...groups.devices, ...groups.desktop]
    return groups
  }

  /* ------------------------------------------------------------ the operator's choice */

  async function addMaterial(source: CaptureSourceEntry): Promise<string> {
    const answer: unknown = await captureCommands.handle(createCaptureAddCommand({ ...stamp(), source }))
    return textOf(ownField(answer, 'materialId'))
  }

  const findMaterial = (entry: CaptureSourceEntry) => [...materials.values()].find((material) => capturesEntry(material, entry))

  /** Answers false when something else is wanted meanwhile. */
  async function assign(entry: CaptureSourceEntry, slot: number, pick?: OverlayPick): Promise<boolean> {
    const own = acquisition.epoch()
    const isCurrent = () => acquisition.isEpoch(own) && (!pick || pane.pick() === pick)
    if (!overlayController || !isCurrent()) return false
    const refused = () => new Error('Не удалось назначить источник в оверлей.')
    if (overlayController.snapshot().slots[slot - 1]?.visible) throw new Error('Сначала скройте этот оверлей.')
    const known = findMaterial(entry)
    const materialId = known?.id ?? (await addMaterial(entry))
    if (!isCurrent()) return false
    const material = known ?? materials.get(materialId) ?? { id: materialId, kind: 'capture', name: entry.name }
    if (!isFilledText(materialId) || !overlayController.assignMaterial(slot, material)) throw refused()
    await overlayController.flush()
    if (!isCurrent()) return false
    const held = ownField(overlayController.snapshot().slots[slot - 1]?.source, 'materialId')
    if (held !== materialId) throw new Error('Не удалось сохранить назначение оверлея.')
    return true
  }

  async function accept(entry: CaptureSourceEntry, pick: OverlayPick | undefined): Promise<void> {
    if (!pick) {
      await addMaterial(entry)
      if (pane.isShown()) await navigation.showMaterials()
      return
    }
    if (pick.pending || pane.pick() !== pick) return
    pick.pending = true
    try {
      if (await assign(entry, pick.slot, pick)) await overlayController?.show()
    } finally {
      pick.pending = false
    }
  }

  /** Answers false when something else is wanted meanwhile. */
  async function openPage(url: string, pick: OverlayPick | undefined): Promise<boolean> {
    const own = acquisition.epoch()
    const { source } = await bridge.managedBrowser.open<{ readonly source: CaptureSourceEntry }>({ url })
    if (!acquisition.isEpoch(own) || pane.pick() !== pick) return false
    listed = [source, ...listed.filter(({ id }) => id !== source.id)]
    await accept(source, pick)
    cards.render()
    return true
  }

  const pane = createSourcesPane({
    openPage,
    document,
    navigation,
    readGroups: readListed,
    seesScreens: bridge.captureSources.seesScreens,
    readThumbnail: (entry) => thumbnails.readSourceThumbnail(entry, () => pane.isShown()),
    freshPicture: thumbnails.freshPicture,
    accept,
    assign: (entry, slot) => assign(entry, slot),
    ...(overlayController && { overlaySlots: () => overlayController.snapshot().slots }),
    showOverlays: () => overlayController?.show(),
  })

  /* ------------------------------------------------------------ the materials */

  const remove = (materialId: string): Promise<unknown> =>
    captureCommands.handle(createCaptureRemoveCommand({ ...stamp(), materialId }))

  const cards = createCaptureMaterialCards({
    document,
    materials,
    findCapture,
    findEntry: (material) => listed.find((entry) => capturesEntry(material, entry)),
    isPreparing: thumbnails.isPreparing,
    hearsScreens: bridge.captureSources.hearsScreens<boolean>,
    remove,
  })

  function resetLibrary(): void {
    pane.endPick()
    thumbnails.cancelAll()
    visuals.reset()
    acquisition.reset()
    cards.render()
    audioGraph.releaseCapture(null, { all: true }).catch((error: unknown) => console.error('[LYR2 CAPTURE AUDIO]', error))
  }

  function follow(event: CaptureEvent): void {
    switch (event.type) {
      case 'capture.library.reset.v1':
        resetLibrary()
        break
      case 'capture.ready.v1':
        materials.set(event.material.id, event.material)
        thumbnails.load(event)
        cards.render()
        break
      case 'capture.settings.changed.v1':
        materials.set(event.material.id, event.material)
        if (!cards.refresh(event.material)) cards.render()
        break
      case 'capture.program.looked-up.v1':
        cards.setProgramFound(event.materialId, event.isFound)
        break
      case 'capture.removed.v1': {
        const { materialId } = event
        if (!materials.delete(materialId)) break
        thumbnails.forget(materialId)
        thumbnails.cancel(materialId)
        acquisition.drop(materialId)
        audioGraph.releaseCapture(materialId).catch((error: unknown) => console.error('[LYR2 CAPTURE AUDIO]', error))
        cards.render()
        break
      }
    }
  }
  const subscriptions = [
    bridge.captureEvents.subscribe(follow),
    // The name that the operator has given a source is told here only: its card is drawn anew with every device that comes.
    bridge.materialSettingsEvents.subscribe(({ material }: MaterialSettingsEvent) => {
      if (materials.has(material.id)) materials.set(material.id, material)
    }),
  ]

  /* ------------------------------------------------------------ devices come and go */

  let pause: ReturnType<typeof setTimeout> | undefined

  async function lookAtDevices(): Promise<void> {
    if (closed) return
    await Promise.all([pane.update(), listDevices()])
    cards.render()
    acquisition.checkDevices(await mediaDevices.enumerateDevices())
  }
  const reportDevices = (error: unknown) => console.error('[LYR2 CAPTURE RECONNECT FAILED]', error)

  function devicesChanged(): void {
    thumbnails.forgetDevices()
    clearTimeout(pause)
    pause = setTimeout(() => void lookAtDevices().catch(reportDevices), DEVICE_PAUSE_MS)
  }
  mediaDevices.addEventListener('devicechange', devicesChanged)
  listDevices().catch(reportDevices)

  return Object.freeze({
    /** Lets the operator choose a source for a slot. False when there is nothing to choose for. */
    async selectOverlaySource(slot: number): Promise<boolean> {
      const own = acquisition.epoch()
      if (!overlayController || closed || !isSlot(slot)) return false
      return pane.beginPick(slot, () => acquisition.isEpoch(own))
    },
    readSourceThumbnail: thumbnails.readSourceThumbnail,
    acquireSoloAudio: sound.acquireSoloAudio,
    readAudioStream: (materialId: string) => findCapture(materialId)?.stream,
    subscribeCaptureStats: statistics.subscribe,
    async listWorkspaceSources(): Promise<readonly CaptureSourceEntry[]> {
      const { devices, desktop } = await readGroups()
      return [...devices, ...desktop]
    },
    presentVisual: visuals.presentVisual,
    releaseVisual: visuals.releaseVisual,
    remove,
    async dispose(): Promise<void> {
      if (closed) return
      closed = true
      mediaDevices.removeEventListener('devicechange', devicesChanged)
      clearTimeout(pause)
      for (const end of subscriptions) end()
      statistics.dispose()
      thumbnails.dispose()
      sound.dispose()
      preparations.dispose()
      visuals.dispose()
      acquisition.dispose()
      deckLink.dispose()
      pane.dispose()
      cards.dispose()
    },
  })
}

export type CaptureSourcesController = ReturnType<typeof createCaptureSourcesController>
