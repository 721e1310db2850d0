import type { AdditionalDirectionId } from '#contracts/output/directions.ts'
import { compositionPresentationLeaves } from '#domain/composition/composition-presentation-leaves.ts'
import type { StudioBridge } from '../../preload/studio-bridge.ts'
import { followCaptureProblems } from '../capture/capture-problems.ts'
import { nativeDestinations } from '../frame/native-scene-controller.ts'
import type { OutputSettingsController } from '../output/output-settings-controller.ts'
import type { OutputSettings } from '../output/output-settings.ts'
import {
  createNativeProgramPresentationClient,
  OUTPUT_PRESENTATION_CHANGED,
  type NativeProgramPresentationClient,
} from '../program-view/native-program-presentation-client.ts'
import { createPdfPageTransitionAdapter } from '../scene/pdf-page-transition-adapter.ts'
import { renderPresentation } from '../scene/render-presentation.ts'
import { replaceSceneContent, sceneFrameHooks } from '../scene/scene-frame.ts'
import type { StageRole } from '../stream/stream-catalog-read-model.ts'
import type { TroubleWords } from '../stream/trouble-words.ts'
import type { WorkspaceCaptures } from '../stream/workspace-captures.ts'
import type { DirectionConnection, DirectionWorkspaceModel } from './direction-workspace-model.ts'

export interface DirectionStageViewsOptions {
  readonly document: Document
  readonly signal: AbortSignal
  /** Each shows one stage and nothing else. */
  readonly frames: Readonly<Record<StageRole, HTMLElement>>
  readonly directionViews: StudioBridge['directionViews']
  readonly model: Pick<DirectionWorkspaceModel, 'snapshot' | 'subscribe'>
  readonly captures: () => WorkspaceCaptures | undefined
  readonly outputSettings: Pick<OutputSettingsController, 'getDirectionSettings'>
  readonly words: Pick<TroubleWords, 'run' | 'say'>
}

const SLIDE_SHOW_RATE = 30

/** The pictures of a further output in the page, as long as somebody looks at them. */
export function createDirectionStageViews({
  document,
  signal,
  frames,
  directionViews,
  model,
  captures,
  outputSettings,
  words,
}: DirectionStageViewsOptions) {
  const window = document.defaultView ?? globalThis.window
  const transitionAdapter = createPdfPageTransitionAdapter({ window })
  /** The output that is looked at. */
  let shown: AdditionalDirectionId | undefined
  let program: NativeProgramPresentationClient | undefined
  let programKey = ''
  let previewKey = ''
  /** Live sources that Preview could not show yet. */
  let away: readonly string[] = []

  const problems = followCaptureProblems(document, signal, ({ materialId }) => {
    if (!away.includes(materialId)) return
    previewKey = ''
    words.run(showPreview)
  })

  /** The scene's own program appears by itself; this only waits for it. */
  function showProgram(): void {
    const { programRevision: revision, scene } = model.snapshot()
    const materialId = scene.liveMaterialId
    const key = `${revision}:${materialId}`
    if (key === programKey || !program) return
    programKey = key
    void program.present({ revision, materialId })
  }

  async function showPreview(): Promise<void> {
    const { presentations, scene } = model.snapshot()
    const presentation = presentations.preview
    const materialId = scene.previewMaterialId
    const key = JSON.stringify([shown, materialId, presentation])
    if (!shown || key === previewKey) return
    previewKey = key
    const layers = compositionPresentationLeaves(presentation).map((layer) => layer.materialId)
    away = layers.filter((id) => problems.has(id))
    captures()?.releaseVisual(frames.preview)
    renderPresentation(document, frames.preview, presentation, {
      materialId,
      alt: 'Материал в предпросмотре физического выхода',
      emptyText: 'Предпросмотр пуст',
      transitionAdapter,
      synchronizeClock: true,
    })
    const sources = presentation ? nativeDestinations('preview', frames.preview, presentation, materialId, SLIDE_SHOW_RATE) : []
    await directionViews.preview(shown, sources)
    if (presentation?.kind !== 'capture' || !materialId || key !== previewKey) return
    try {
      await captures()?.presentVisual(frames.preview, materialId, presentation)
    } catch (error) {
      if (!problems.has(materialId)) throw error
      if (key === previewKey) away = [materialId]
    }
  }

  const unsubscribe = model.subscribe(() => {
    if (!shown) return
    showProgram()
    words.run(showPreview)
  })
  signal.addEventListener('abort', unsubscribe)

  document.addEventListener(
    'lyr-direction-settings-changed',
    (event) => {
      const { detail } = event as CustomEvent<{ readonly directionId: string; readonly settings: OutputSettings }>
      if (!shown || detail.directionId !== shown) return
      sceneFrameHooks(frames.live).outputSettings = detail.settings
      frames.live.dispatchEvent(new Event(OUTPUT_PRESENTATION_CHANGED))
    },
    { signal },
  )

  return {
    /** Answers how the output stands. */
    async open(directionId: AdditionalDirectionId): Promise<DirectionConnection> {
      shown = directionId
      sceneFrameHooks(frames.live).outputSettings = outputSettings.getDirectionSettings(directionId)
      const own = createNativeProgramPresentationClient({
        window,
        frame: frames.live,
        embedded: true,
        bridge: { layout: (layout) => directionViews.layout(directionId, layout), subscribe: directionViews.subscribeReady },
        onError: words.say,
      })
      program = own
      const connection = (await directionViews.connect(directionId)) as DirectionConnection
      // Pictures that were asked for before there was a connection never come.
      if (program === own) previewKey = ''
      return connection
    },
    async close(): Promise<void> {
      if (!shown) return
      shown = undefined
      captures()?.releaseVisual(frames.preview)
      transitionAdapter.cancel(frames.preview)
      replaceSceneContent(frames.preview)
      program?.dispose()
      program = undefined
      previewKey = programKey = ''
      await directionViews.disconnect()
    },
  }
}
