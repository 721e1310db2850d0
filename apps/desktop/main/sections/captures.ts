import { fileURLToPath } from 'node:url'
import { Worker } from 'node:worker_threads'
import { createCaptureCommandHandler } from '#application/capture/capture-command-handler.ts'
import { createCaptureSelection, type CaptureSelection } from '#application/capture/capture-selection.ts'
import { createBrowserPages } from '#application/browser/browser-pages.ts'
import { createCaptureSourceCatalog, type CaptureSourceCatalog } from '#application/capture/capture-source-catalog.ts'
import { createCaptureSourceService, type CaptureSourceService } from '#application/capture/capture-source-service.ts'
import { createDeckLinkInputBridge } from '#application/capture/deck-link-input-bridge.ts'
import { createPptxCaptureRuntime, type PptxCaptureRuntime } from '#application/capture/pptx-capture-runtime.ts'
import { createCaptureAudio } from '#application/capture/prepare-capture-audio.ts'
import { createWindowThumbnailBroker, type WindowThumbnailBroker } from '#application/capture/window-thumbnail-broker.ts'
import { captureSourceOf } from '#contracts/capture/capture-source.ts'
import { PROJECT_SHELL_CHANNELS as CHANNEL } from '#contracts/channels/project-shell-channels.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import { isFilledText } from '#contracts/core/shape.ts'
import { captureDisplay, createCapturePictures } from '../../adapters/capture/capture-pictures.ts'
import {
  createCapturePreparationBridge,
  type CapturePreparationBridge,
} from '../../adapters/capture/capture-preparation-bridge.ts'
import { findOwner } from '../capture-owner.ts'
import type { MainSection, Root } from '../root.ts'

declare module '../root.ts' {
  interface Services {
    capturePreparation: CapturePreparationBridge
    captures: CaptureSourceService
    /** Captures windows and screens. */
    nativeCapture: PptxCaptureRuntime
    windowThumbnails: WindowThumbnailBroker
    captureSelection: CaptureSelection
    /** What can be captured of the screen. Absent without one. */
    captureCatalog: CaptureSourceCatalog
  }
}

function buildPreparation(root: Root): CapturePreparationBridge {
  const { shell } = root
  const audio = root.find('processAudio')
  const registry = shell.sources?.windows
  const bridge = createCapturePreparationBridge({
    channels: shell.channels,
    getWindow: () => root.find('operatorWindow'),
    ...(audio &&
      registry && {
        prepareAudio: createCaptureAudio({
          audio,
          registry,
          findOwner: (source) => findOwner(root, source),
          onProgram: (materialId, isFound) => root.find('captures')?.tellProgram(materialId, isFound),
        }),
      }),
    whenThere(material, isLayer) {
      const [browsers, page] = [root.find('managedBrowsers'), captureSourceOf(material)]
      return page.captureKind === 'browser' ? browsers?.arriving(browsers.slotOf(page), isLayer) : undefined
    },
    onLate: (materialId) => fillStages(root, materialId),
    onPreparationFinished: (material) => root.find('captureSelection')?.finish(captureSourceOf(material).captureId),
  })
  root.atShutdown('capture-preparation', 1, bridge.dispose)
  return root.provide('capturePreparation', bridge)
}

/** Without its page a program keeps the last pictures of its live sources: once the page is back they come anew. */
function reviveCaptures(root: Root, captures: CaptureSourceService): void {
  root.contribute('missedEvents', 7, { channel: CHANNEL.captureEvent, list: captures.currentEvents })
  root.contribute('pageReturns', 7, () => {
    root.need('capturePreparation').forgetPage()
    root.need('materialRefresh').reviveShown('capture')
    // The new page has to look for those that are away, too, and for those in overlays.
    for (const event of captures.currentEvents())
      if (event.type === 'capture.ready.v1') root.need('lateMaterials').bringBack(event.material.id)
  })
}

function buildCaptures(root: Root): void {
  const preparation = buildPreparation(root)
  const captures = createCaptureSourceService({
    projectCoordinator: root.need('projectCoordinator'),
    idFactory: root.idFactory,
    removeMaterial: root.need('materialRemoval').removeMaterial,
    onMaterialChanged: root.need('materialRefresh').refreshMaterial,
    prepareLiveSource: preparation.prepare,
    browserSlotOf: (page) => root.find('managedBrowsers')?.slotOf(page) ?? page.browserSlot,
    nativePictures: root.shell.videos !== undefined,
  })
  root.provide('captures', captures)
  root.atShutdown('media', 1, captures.dispose, { together: true })
  captures.subscribe((event) => {
    if (event.type !== 'capture.settings.changed.v1') return
    root.find('processAudio')?.setCaptureLevel(event.material.id, event.material.settings)
  })
  root.contribute('sceneSourceOwners', 7, { resolveSceneSource: captures.resolveSceneSource })
  root.contribute('restoreOwners', 7, { name: 'Захваты', restore: captures.synchronizeProject })
  root.contribute('idleBeforeSave', 7, captures.whenIdle)
  root.contribute('materialReleases', 7, { kind: 'capture', release: async (id) => captures.releaseMaterial(id) })
  reviveCaptures(root, captures)

  const { handle } = createCaptureCommandHandler({ service: captures })
  root.contribute('shellRequests', 10, { channel: CHANNEL.captureCommand, run: handle })
  root.contribute('shellRequests', 10, { channel: CHANNEL.captureScreenSound, run: () => hearsScreens(root) })
  root.contribute('shellEvents', 10, { channel: CHANNEL.captureEvent, source: captures })

  root.provide('overlayCaptures', {
    async prepare(materialId, { signal }) {
      const source = await captures.resolveSceneSource(materialId, { surface: 'overlay', signal })
      if (source) return source
      throw codedError('OVERLAY_CAPTURE_UNAVAILABLE', 'Источник оверлея недоступен.')
    },
  })
}

async function hearsScreens(root: Root): Promise<boolean> {
  try {
    return (await root.find('processAudio')?.probeSystemAudio()) !== undefined
  } catch {
    return false
  }
}

function buildNativeCapture(root: Root): void {
  const { shell } = root
  const view = root.find('nativeFrames')?.view
  const runtime = createPptxCaptureRuntime({
    addon: shell.captureProducers,
    nativeOutputView: view,
    onTrace: (record) => console.log('[LYR2 PPTX FRAME OWNER]', JSON.stringify(record)),
  })
  root.provide('nativeCapture', runtime)
  root.atShutdown('native-capture', 1, runtime.dispose)
  for (const news of ['display-added', 'display-removed', 'display-metrics-changed'] as const)
    shell.displays.on(news, () => runtime.refreshGeometry())
  if (shell.videos && view) root.contribute('nativeSourceOwners', 3, createCapturePictures(shell.videos, view))
}

function buildThumbnails(root: Root): void {
  if (!root.shell.sources) return
  const broker = createWindowThumbnailBroker({
    spawnWorker: () => new Worker(new URL('./window-snapshot-worker.js', import.meta.url)),
    imageFromPng: (png) => `data:image/png;base64,${Buffer.from(png).toString('base64')}`,
    onError: (error) => console.warn('[LYR2 WINDOW THUMBNAIL]', error),
  })
  root.provide('windowThumbnails', broker)
  root.atShutdown('capture-catalog-thumbnails', 1, broker.dispose)
}

/** Keeps the studio and the pictures for the audience in front while a window of another program comes back. */
function guardStudio(root: Root, on: boolean): void {
  const window = root.find('operatorWindow')
  if (on) root.find('outputs')?.protect()
  if (!window || window.isDestroyed()) return
  window.setAlwaysInFront(on)
  if (on) return
  window.show()
  window.focus()
  window.page.focus()
}

function buildSelection(root: Root): void {
  const { shell } = root
  const { sources } = shell
  const listed: readonly string[] = [CHANNEL.captureSources, CHANNEL.captureSelect, CHANNEL.captureThumbnail]
  if (!sources) {
    // Without a screen there are cameras only.
    for (const channel of listed) root.contribute('shellRequests', 10, { channel, run: () => emptyAnswer(channel) })
    return
  }
  const catalog = createCaptureSourceCatalog({
    // At any time: a source that has to come back on air can't wait until somebody closes a dialog.
    listSources: sources.screens,
    registry: sources.windows,
    excludedPids() {
      const browsers = root.find('managedBrowsers')
      const own = browsers?.openSlots().map(browsers.processId) ?? []
      return shell.application.processIds().filter((id) => !own.includes(id))
    },
    ownSourceId: () => root.find('operatorWindow')?.mediaSourceId() ?? '',
    readThumbnail: root.need('windowThumbnails').get,
    onError: (error) => console.warn('[LYR2 WINDOW CATALOG]', error),
  })
  root.provide('captureCatalog', catalog)
  const selection = createCaptureSelection({
    catalog,
    registry: sources.windows,
    guard: (on) => guardStudio(root, on),
    isPreparing: root.need('capturePreparation').isPreparing,
  })
  root.provide('captureSelection', selection)
  const pages = createBrowserPages({
    browsers: () => root.find('managedBrowsers'),
    catalog,
    snapshot: root.need('windowThumbnails').getNew,
  })
  root.contribute('shellRequests', 10, { channel: CHANNEL.captureSources, run: pages.list })
  root.contribute('shellRequests', 10, { channel: CHANNEL.captureSelect, run: selection.select })
  root.contribute('shellRequests', 10, { channel: CHANNEL.captureThumbnail, run: pages.thumbnail })

  const runtime = root.need('nativeCapture')
  shell.videos?.answerCaptures(async (page) => {
    if (page !== root.find('operatorWindow')?.page) return null
    try {
      const source = await selection.selectedSource()
      return source && (await captureDisplay(runtime, source.id))
    } catch (error) {
      console.warn('[LYR2 DISPLAY CAPTURE]', error)
      return null
    }
  })
}

function emptyAnswer(channel: string): unknown {
  if (channel === CHANNEL.captureSources) return []
  if (channel === CHANNEL.captureThumbnail) return ''
  throw codedError('CAPTURE_SOURCE_UNAVAILABLE', 'CAPTURE_SOURCE_UNAVAILABLE: Выбранное окно больше недоступно.')
}

function buildDeckLink(root: Root): void {
  const { shell } = root
  const script = fileURLToPath(new URL('./deck-link-worker.js', import.meta.url))
  const bridge = createDeckLinkInputBridge({
    channels: root.need('operatorChannels'),
    spawnWorker: () => shell.processes.fork(script, { displayName: 'ЛИР Darave — DeckLink' }),
    createChannel: shell.createMessageChannel,
    getWindow: () => root.find('operatorWindow'),
    supported: shell.capabilities.deckLink,
  })
  root.atShutdown('decklink-input', 1, bridge.dispose)
}

/** A source is there that may have been missing. */
function fillStages(root: Root, materialId: string): void {
  root.need('lateMaterials').bringBack(materialId)
  root.need('materialRefresh').reviveLate(materialId)
}

function refreshScenes(root: Root): void {
  const end = root
    .need('operatorChannels')
    .handle('lyr2:capture:refresh-scene', 'CAPTURE_SENDER_DENIED', async (materialId: unknown) => {
      const project = root.need('projectCoordinator').snapshot()
      const isCapture = project?.workspace.materials.some(({ id, kind }) => id === materialId && kind === 'capture')
      if (!isFilledText(materialId) || !isCapture) throw new Error('CAPTURE_NOT_FOUND')
      fillStages(root, materialId)
    })
  root.atShutdown('subscriptions', 6, end)
}

export const capturesSection: MainSection = {
  name: 'captures',
  steps: {
    35: buildCaptures,
    52: buildNativeCapture,
    71: buildThumbnails,
    72: (root) => {
      buildSelection(root)
      buildDeckLink(root)
      refreshScenes(root)
    },
  },
}
