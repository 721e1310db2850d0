import { readFile, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { createBoundedVideoProcessRunner } from '#adapters/media/bounded-video-process-runner.ts'
import { createOverlayAssetStore, type OverlayAssetStore } from '#adapters/overlay/overlay-asset-store.ts'
import { MAX_OVERLAY_IMAGE_BYTES } from '#adapters/overlay/owned-overlay-asset.ts'
import { createOverlayVideoCache, type OverlayVideoCache } from '#adapters/overlay/overlay-video-cache.ts'
import { identifyFile } from '#adapters/video/file-identity.ts'
import { createOperationBoundary } from '#application/core/operation-boundary.ts'
import { createOverlayCommandHandler } from '#application/overlay/overlay-command-handler.ts'
import { createOverlayCoordinator, type OverlayCoordinator } from '#application/overlay/overlay-coordinator.ts'
import { createOverlayPreparation, type OverlayPreparation } from '#application/overlay/overlay-preparation.ts'
import { PROJECT_SHELL_CHANNELS as CHANNEL } from '#contracts/channels/project-shell-channels.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import { ownField } from '#contracts/core/shape.ts'
import { overlayFailureEvent } from '#contracts/overlay/overlay-event.ts'
import type { OverlayLayer } from '#contracts/overlay/overlay-state.ts'
import { overlayFilePath } from '#contracts/overlay/overlay-file-path.ts'
import { definedOverlays } from '#domain/overlay/overlay-layers.ts'
import { overlayFileScheme } from '../../adapters/media-schemes/media-file-scheme.ts'
import { createOverlayFollower } from '../../adapters/program-compositor/overlay-follower.ts'
import type { MainSection, Root } from '../root.ts'

declare module '../root.ts' {
  interface Services {
    /** The four overlays over the picture of the stream. */
    streamOverlays: OverlayCoordinator
    overlayPreparation: OverlayPreparation
    /** Clips as pages can play them. */
    overlayVideos: OverlayVideoCache
  }
  interface Registries {
    /** Knows files that overlays show: pages may have those and no others. */
    overlayFiles: (path: string) => boolean
  }
}

const tellFailure = (root: Root, error: unknown) =>
  root.find('operatorChannels')?.send(CHANNEL.overlayEvent, overlayFailureEvent(error))

/** The studio's overlays belong to whoever works here, not to a project. Saving goes on behind the command. */
async function openDefinitions(root: Root) {
  const preferences = root.need('preferences')
  // A show must not fail to start because the overlays of the last one can't be read.
  const stored = await preferences.read('overlays').catch((error: unknown) => {
    console.error('[LYR2 OVERLAY READ FAILED]', error)
    return null
  })
  let slots: unknown = ownField(stored, 'slots') ?? []
  return {
    get: () => slots,
    set(list: readonly object[]): void {
      slots = structuredClone(list)
      preferences.write('overlays', { slots: list }).catch((error: unknown) => {
        console.error('[LYR2 OVERLAY SAVE FAILED]', error)
        tellFailure(root, error)
      })
    },
  }
}

const looks = createOperationBoundary({ timeoutMs: 200 })

/** A disk that sleeps or is gone must not hold back what was loaded before: that is shown as it was. */
async function withFileState(layer: OverlayLayer): Promise<OverlayLayer> {
  const file = await looks.run(() => identifyFile(overlayFilePath(layer))).catch(() => undefined)
  return file ? { ...layer, fileState: file.key } : layer
}

/** A page as a picture: only a document of one page is one. */
async function singlePage(root: Root, materialId: string, page: number) {
  const isSingle = root
    .need('projectCoordinator')
    .read((project) =>
      project?.workspace.materials.some(
        ({ id, kind, settings }) => id === materialId && kind === 'pdf' && settings['pageCount'] === 1,
      ),
    )
  if (!isSingle || page !== 1) throw codedError('OVERLAY_PDF_SINGLE_PAGE_REQUIRED', 'OVERLAY_PDF_SINGLE_PAGE_REQUIRED')
  return root.find('pdfs')?.getFrame(materialId, page)
}

/** As a material it has a copy already that pages can read. */
async function readPhoto(root: Root, path: string): Promise<Uint8Array | null | undefined> {
  const photo = root
    .need('projectCoordinator')
    .read((project) => project?.workspace.materials.find(({ kind, source }) => kind === 'image' && source.lastKnownPath === path))
  const copy = photo && root.need('images').getRuntimeLocation(photo.id)
  if (!copy) return undefined
  const isTooLarge = (await stat(copy)).size > MAX_OVERLAY_IMAGE_BYTES
  return isTooLarge ? root.find('pictureReader')?.read('copy', { path: copy }) : readFile(copy)
}

function publish(root: Root, overlays: OverlayCoordinator, eventChannel: string, place: number): void {
  root.contribute('shellEvents', 9, { channel: eventChannel, source: overlays })
  root.contribute('initialState', place, () => ({
    channel: eventChannel,
    payload: { type: 'overlay.snapshot.v1', state: overlays.snapshot() },
  }))
  root.contribute('removedMaterialFollowers', 9, (materials) => overlays.hideCaptureMaterials(materials.map(({ id }) => id)))
  root.atShutdown('overlays', place, overlays.dispose)
}

function buildStreamOverlays(root: Root, images: OverlayAssetStore): void {
  const overlays = createOverlayCoordinator({ projectCoordinator: root.need('projectCoordinator'), scope: 'stream' })
  root.provide('streamOverlays', overlays)
  const { handle } = createOverlayCommandHandler({ coordinator: overlays, prepareAsset: images.prepare })
  root.contribute('shellRequests', 9, { channel: CHANNEL.streamOverlayCommand, run: handle })
  publish(root, overlays, CHANNEL.streamOverlayEvent, 3)
}

function buildStudioOverlays(
  root: Root,
  definitionStore: Awaited<ReturnType<typeof openDefinitions>>,
  images: OverlayAssetStore,
  files: Set<string>,
): void {
  const overlays = createOverlayCoordinator({ projectCoordinator: root.need('projectCoordinator'), definitionStore })
  root.provide('studioOverlays', overlays)
  root.contribute('bundledStores', 1, { overlays })

  const videos = root.provide(
    'overlayVideos',
    createOverlayVideoCache({
      directory: join(root.shell.application.folder('userData'), 'overlay-video-cache'),
      resolveBinary: (tool) => root.need('runtimeTools').resolve(tool),
      runner: createBoundedVideoProcessRunner({ concurrency: 1 }),
      probes: createBoundedVideoProcessRunner({ concurrency: 2 }),
    }),
  )
  root.atShutdown('overlay-video-cache', 1, videos.dispose)
  const preparation = createOverlayPreparation({
    images,
    videos,
    ...(root.shell.capabilities.nativeFrames && {
      async prewarm(layers: readonly OverlayLayer[]) {
        for (const layer of layers) files.add(overlayFilePath(layer))
        return root.need('mainCompositor').prewarmOverlays(await Promise.all(layers.map(withFileState)))
      },
    }),
    snapshot: overlays.snapshot,
    put: (slot, overlay) =>
      handle({ type: 'overlay.slot.put.v1', commandId: root.idFactory(), createdAt: root.now(), slot, overlay }),
    onConversionFailed: (_slot, error) => tellFailure(root, error),
  })
  root.provide('overlayPreparation', preparation)
  const { handle } = createOverlayCommandHandler({ coordinator: overlays, prepareAsset: preparation.prepareAsset })
  root.contribute('shellRequests', 9, { channel: CHANNEL.overlayCommand, run: handle })
  publish(root, overlays, CHANNEL.overlayEvent, 5)
}

/** Pages draw overlays from files anywhere on the machine, and must not get at any others. */
function buildFileAddress(root: Root, files: ReadonlySet<string>): void {
  const isShown = (path: string) =>
    [root.need('studioOverlays'), root.need('streamOverlays')]
      .flatMap((overlays) => definedOverlays(overlays.snapshot()))
      .some((layer) => overlayFilePath(layer) === path)
  // The editor shows a material as an overlay before it is stored as one.
  const isMaterial = (path: string) =>
    root
      .need('projectCoordinator')
      .read((project) => project?.workspace.materials.some(({ source }) => source.lastKnownPath === path) ?? false)
  root.contribute('overlayFiles', 2, (path) => files.has(path) || isShown(path) || isMaterial(path))
  const isNamed = (path: string) => root.contributions('overlayFiles').some((names) => names(path))
  root.contribute('mediaAddresses', 7, { scheme: 'file', handler: overlayFileScheme({ isNamed }) })
}

async function buildOverlays(root: Root): Promise<void> {
  /** Files that are on their way into an overlay. */
  const files = new Set<string>()
  const images = createOverlayAssetStore({
    directory: join(root.shell.application.folder('userData'), 'overlay-assets'),
    getPdfFrame: (materialId, page) => singlePage(root, materialId, page),
    readPhoto: (path) => readPhoto(root, path),
  })
  buildStudioOverlays(root, await openDefinitions(root), images, files)
  buildStreamOverlays(root, images)
  buildFileAddress(root, files)
  root.contribute('shellRequests', 9, {
    channel: CHANNEL.overlayDialog,
    async run(kind: unknown) {
      const file = await root.need('fileDialogs').openOverlay(kind)
      if (file) files.add(file.path)
      return file
    },
  })
}

function followStudioOverlays(root: Root): void {
  const overlays = root.need('studioOverlays')
  const follower = createOverlayFollower({
    snapshot: overlays.snapshot,
    paint: async (layers, revision) => root.find('mainCompositor')?.paintOverlays(layers, { revision }),
    report: (error) => console.error('[LYR2 FINAL OVERLAY FAILED]', error),
  })
  const ends = [
    overlays.subscribe((event) => (event.type === 'overlay.snapshot.v1' ? undefined : follower.follow())),
    root.need('projectService').subscribe(({ type }: { readonly type: string }) => {
      if (type !== 'project-shell.activated.v1') return
      overlays.resetLive()
      root.need('streamOverlays').resetLive()
    }),
  ]
  root.atShutdown('subscriptions', 4, () => {
    follower.dispose()
    for (const end of ends) end()
  })
}

/** Loads what is likely to be shown, and takes up conversions that the last run didn't end. */
function warmUp(root: Root): void {
  const { renew } = root.need('overlayPreparation')
  for (const layer of definedOverlays(root.need('studioOverlays').snapshot()))
    renew(layer).catch((error: unknown) => console.error('[LYR2 OVERLAY PREWARM FAILED]', layer.slot, error))
}

export const overlaysSection: MainSection = {
  name: 'overlays',
  steps: { 43: buildOverlays, 61: followStudioOverlays, 79: warmUp },
}
