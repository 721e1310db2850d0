import { isFilledText, isRecord, ownField } from '#contracts/core/shape.ts'
import { directionSurface, isDirection, MAIN_DIRECTION_ID, type DirectionId } from '#contracts/output/directions.ts'
import { createSerialQueue } from '#application/core/serial-queue.ts'
import type { DirectionProgram } from '../../adapters/program-compositor/direction-program.ts'
import { createDirectionViewBindings } from '../../adapters/program-view/direction-view-bindings.ts'
import { readLiveGeometry } from '../../adapters/program-view/live-geometry.ts'
import {
  createNativeProgramPresenter,
  type NativeProgramPresenter,
  type NativeProgramPresenterOptions,
} from '../../adapters/program-view/native-program-presenter.ts'
import { createProgramCardPreview } from '../../adapters/program-view/program-card-preview.ts'
import { asItStands } from '../playbacks.ts'
import type { MainSection, Root } from '../root.ts'

const log = (tag: string) => (error: unknown) => console.error(tag, error)

function programOf(root: Root, directionId: DirectionId): DirectionProgram {
  const source = root.find('outputSources')?.sourceDirection(directionId) ?? directionId
  return root.need('directionCompositors').get(source)
}

/** A view in the operator's window. Nothing of it is kept while nobody sees that window. */
function presenterFor(
  root: Root,
  options: Pick<NativeProgramPresenterOptions, 'frameProvider' | 'id' | 'readyChannel' | 'onError'>,
): NativeProgramPresenter {
  const { surfaces } = root.shell
  if (!surfaces) throw new Error('Нативный показ недоступен.')
  return createNativeProgramPresenter({
    ...options,
    window: root.need('operatorWindow'),
    surfaces,
    releaseWhenWindowHidden: true,
  })
}

/** The operator sees in his Program exactly the frames that the audience sees. */
function buildProgramView(root: Root): void {
  const main = root.need('mainCompositor')
  const channels = root.need('operatorChannels')
  const presenter = presenterFor(root, {
    frameProvider: main.frameProvider,
    id: 'studio2:canonical-program',
    readyChannel: 'lyr2:native-presentation:ready',
    onError: log('[LYR2 NATIVE PROGRAM FAILED]'),
  })
  const stop = main.attachNative('operator', presenter.consume, { metadataOnly: true })

  let settings: NativeProgramPresenter | undefined
  let stopSettings = () => {}
  function showSettings(layout: unknown): void {
    const directionId = ownField(layout, 'directionId')
    const program = programOf(root, isDirection(directionId) ? directionId : MAIN_DIRECTION_ID)
    settings ??= presenterFor(root, {
      frameProvider: program.frameProvider,
      id: 'studio2:canonical-program:settings',
      readyChannel: 'lyr2:native-presentation:settings-ready',
      onError: log('[LYR2 NATIVE SETTINGS PREVIEW FAILED]'),
    })
    stopSettings()
    settings.setFrameProvider(program.frameProvider)
    stopSettings = program.attachNative('operator-settings', settings.consume, { metadataOnly: true })
    settings.setLayout(layout)
  }

  const endings = [
    channels.on('lyr2:native-presentation:layout', (layout) => {
      try {
        if (ownField(layout, 'view') === 'settings') showSettings(layout)
        else presenter.setLayout(layout)
      } catch (error) {
        log('[LYR2 NATIVE PROGRAM LAYOUT FAILED]')(error)
      }
    }),
  ]
  root.contribute('pageReturns', 2, presenter.repeatNotice)
  root.atShutdown('native-program-presentation', 1, async () => {
    for (const end of [...endings, stop, stopSettings]) end()
    await Promise.all([presenter.dispose(), settings?.dispose()])
  })
}

function buildCardPreview(root: Root): void {
  const { surfaces } = root.shell
  if (!surfaces) return
  const window = root.need('operatorWindow')
  const card = createProgramCardPreview({
    window,
    program: root.need('mainCompositor'),
    surfaces,
    createThumbnail: root.need('nativeFrames').relay.createThumbnail,
    onError: log('[LYR2 PROGRAM CARD FAILED]'),
  })
  const endings = [
    root.need('operatorChannels').on('lyr2:program-card:request', card.set),
    // The page that comes back may show something else in its place.
    window.page.on('render-process-gone', () => card.set(null)),
  ]
  root.atShutdown('program-card-preview', 1, async () => {
    for (const end of endings) end()
    await card.dispose()
  })
}

/** What the operator changes on a material is seen on Program while he still moves the slider. */
function buildLiveGeometry(root: Root): void {
  const pending = new Map<DirectionId, { readonly materialId: string; readonly settings: Readonly<Record<string, unknown>> }>()
  const queues = new Map<DirectionId, ReturnType<typeof createSerialQueue>>()

  function flush(directionId: DirectionId): void {
    const queue = queues.get(directionId) ?? createSerialQueue()
    queues.set(directionId, queue)
    queue
      .run(async () => {
        const change = pending.get(directionId)
        pending.delete(directionId)
        if (change) await root.need('directionCompositors').get(directionId).previewMaterial(change)
      })
      .catch(log('[LYR2 FINAL GEOMETRY FAILED]'))
  }

  const stop = root.need('operatorChannels').on('lyr2:composition:material-preview', (change) => {
    const materialId = ownField(change, 'materialId')
    if (!isFilledText(materialId)) return
    const settings = readLiveGeometry(ownField(change, 'settings'))
    for (const { id, scene } of root.need('directionScenes').diagnostics()) {
      if (scene?.programMaterialId !== materialId) continue
      const isWaiting = pending.has(id)
      pending.set(id, { materialId, settings })
      if (!isWaiting) flush(id)
    }
  })
  root.atShutdown('subscriptions', 4, stop)
}

function buildDirectionViews(root: Root): void {
  const channels = root.need('operatorChannels')
  const scenes = root.need('directionScenes')
  const views = createDirectionViewBindings({
    scenes: {
      ...scenes,
      presentation: (id, stage) => asItStands(root, scenes.presentation(id, stage), directionSurface(id, stage)),
    },
    getProgram: root.need('directionCompositors').get,
    nativeSources: root.need('nativeSourceFrames'),
    resolveDirection: root.need('outputs').sourceDirection,
    createPresenter: (frameProvider) =>
      presenterFor(root, {
        frameProvider,
        id: 'studio2:direction-workspace',
        readyChannel: 'lyr2:direction:ready',
        onError: log('[LYR2 DIRECTION PRESENTATION FAILED]'),
      }),
    onError: log('[LYR2 DIRECTION PRESENTATION FAILED]'),
  })
  const { page } = root.need('operatorWindow')
  const endings = [
    // The page that comes back has no workspace open: the picture would lie over its desk.
    page.on('render-process-gone', views.disconnect),
    channels.handle('lyr2:direction:views', 'DIRECTION_VIEWS_SENDER_DENIED', async (request: unknown) => {
      const { type, directionId, destinations } = isRecord(request) ? request : {}
      if (type === 'disconnect') return views.disconnect()
      if (root.need('lifecycle').closing) throw new Error('APPLICATION_CLOSING')
      if (type === 'preview') return views.preview(directionId, destinations)
      if (type === 'connect') return views.connect(page, directionId)
      throw new Error('DIRECTION_VIEWS_COMMAND_INVALID')
    }),
    channels.on('lyr2:direction:layout', (message) => {
      try {
        views.layout(ownField(message, 'directionId'), ownField(message, 'layout'))
      } catch (error) {
        log('[LYR2 DIRECTION PRESENTATION FAILED]')(error)
      }
    }),
    channels.on('lyr2:pptx:native-scene', (scene) => {
      root.need('nativeSourceFrames').setScene(ownField(scene, 'destinations')).catch(log('[LYR2 NATIVE SOURCE FRAME FAILED]'))
    }),
  ]
  root.atShutdown('native-program-presentation', 2, async () => {
    for (const end of endings) end()
    await views.dispose()
  })
}

const withFrames = (step: (root: Root) => void) => (root: Root) => {
  if (root.shell.capabilities.nativeFrames) step(root)
}

export const programViewsSection: MainSection = {
  name: 'program views',
  steps: {
    64: withFrames((root) => {
      buildProgramView(root)
      buildCardPreview(root)
    }),
    65: withFrames((root) => {
      buildDirectionViews(root)
      buildLiveGeometry(root)
    }),
  },
}
