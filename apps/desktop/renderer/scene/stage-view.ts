import { stageAddress } from '#platform/page/media-address.ts'
import { DIRECTION_STAGES, type DirectionStage } from '#contracts/output/directions.ts'
import type { StoredScene } from '#contracts/project/project-document.ts'
import type {
  PreviewChangedEvent,
  ProgramCommittedEvent,
  SceneSnapshot,
  SurfaceRefreshedEvent,
} from '#contracts/scene/scene-event.ts'
import { isTakeTransition, type TakeTransition } from '#contracts/scene/take-transition.ts'
import { compositionPresentationLeaves } from '#domain/composition/composition-presentation-leaves.ts'
import { interfaceSourceText } from '../../localization/page-source-texts.ts'
import { isStudioMadeName } from '../../localization/studio-made-name.ts'
import { followCaptureProblems, problemOnStage } from '../capture/capture-problems.ts'
import { pageElement } from '../toolkit/page-element.ts'
import { reportRuntimeError } from '../toolkit/runtime-error.ts'
import { awaitedText } from './awaited-text.ts'
import { applyMaterialPresentation, fitOf } from './material-presentation-style.ts'
import { createPdfPageTransitionAdapter } from './pdf-page-transition-adapter.ts'
import { renderPresentation } from './render-presentation.ts'
import { sceneFrameHooks } from './scene-frame.ts'
import type { StagePresentation } from './stage-presentation.ts'
import type { StageTransports, TimeTransport } from './stage-transport-state.ts'
import { createStageTransports } from './stage-transports.ts'
import { synchronizeVideo } from './stage-video.ts'
import { withoutPageTurn } from './without-page-turn.ts'

export interface StageViewOptions {
  /** Marks the cards of what is on the stages. */
  readonly showScene: (scene: StoredScene) => void
}

export interface PreviewActions {
  readonly assign: (materialId: string) => unknown
  readonly take: (transition: TakeTransition) => unknown
}

export interface VideoPlayback {
  readonly materialId: string
  readonly position: number
  readonly playing: boolean
  /** The operator trims the film elsewhere; the stage stays as it is. */
  readonly trimPreview?: unknown
}

interface Words {
  readonly alt: string
  readonly emptyText: string
  readonly emptyMeta: string
}

interface StageUpdate extends Words {
  readonly scene: SceneSnapshot
  readonly materialId: string | null
  readonly presentation: StagePresentation | null
  readonly synchronizeClock: boolean
}

const WORDS: Readonly<Record<DirectionStage, Words>> = {
  preview: { alt: 'Материал в предпросмотре', emptyText: 'Предпросмотр пуст', emptyMeta: 'Предпросмотр пуст' },
  program: { alt: 'Материал на основном экране', emptyText: 'Основной экран пуст', emptyMeta: 'Основной экран пуст' },
}
const ASSIGNED: Words = { ...WORDS.preview, emptyText: 'Выберите готовую карточку' }

const READING_MS = 5000

/** Slides shown as pictures need no name of their own. */
const kindText = (kind: string) => (kind === 'pptx-static' ? 'PPTX' : kind.toUpperCase())

const CARD = '.media-item[data-material-id]'
const CARD_LISTS = [
  '#imageMaterials',
  '#imageFolderMaterials',
  '#pdfMaterials',
  '#presentationMaterials',
  '#videoMaterials',
  '#audioMaterials',
  '#compositionMaterials',
  '#captureMaterials',
]
/** Elements of a card that do something of their own. */
const OWN_CONTROLS = '[data-material-control]'

/** Preview and Program of the operator's desk with the transports under them. */
export function createStageView(document: Document, { showScene }: StageViewOptions) {
  const bindings = new AbortController()
  const { signal } = bindings
  const window = document.defaultView ?? globalThis.window
  const transitionAdapter = createPdfPageTransitionAdapter({ window, addressOf: stageAddress })
  const takeButton = pageElement<HTMLButtonElement>(document, '#sceneTake')
  const createStage = (surface: DirectionStage) => ({
    frame: pageElement(document, `#${surface}Frame`),
    meta: pageElement(document, `#${surface}Meta`),
  })
  const stages = { preview: createStage('preview'), program: createStage('program') }
  /** What stands on each, in words. */
  const shown: Record<DirectionStage, { readonly text: string; readonly name?: string }> = {
    preview: { text: WORDS.preview.emptyMeta },
    program: { text: WORDS.program.emptyMeta },
  }
  const presentations: Record<DirectionStage, StagePresentation | null> = { preview: null, program: null }
  /** A show that turns its pages must not take the words away that the operator reads. */
  const readUntil: Record<DirectionStage, number> = { preview: 0, program: 0 }
  const { showScene: showTransports, offerKeys, ...transports } = createStageTransports(document, signal)

  /** Whoever takes by mouse wants to turn pages next: the keys must neither take once more nor lie idle. */
  let wasPressed = false
  for (const button of [takeButton, ...document.querySelectorAll<HTMLButtonElement>('[data-take-effect]')])
    button.addEventListener(
      'click',
      ({ detail }) => {
        if (detail === 0) return
        wasPressed = true
        button.blur()
      },
      { signal },
    )

  /** The effect controls write their choice onto the button before anybody else hears it. */
  function chosenTransition(): TakeTransition {
    const { transitionType: type, transitionDurationMs } = takeButton.dataset
    const transition = { type, durationMs: Number(transitionDurationMs) }
    return isTakeTransition(transition) ? transition : { type: 'cut', durationMs: 0 }
  }

  function cardName(materialId: string): string {
    const card = document.querySelector(`.media-item[data-material-id="${CSS.escape(materialId)}"] .media-title-name`)
    return interfaceSourceText(card)
  }

  function describeShown({ kind, width, height }: StagePresentation, materialId: string | null) {
    const text = width && height ? `${kindText(kind)} · ${width} × ${height}` : kindText(kind)
    const name = materialId === null ? '' : cardName(materialId)
    return { text: name === '' ? text : `${text} · `, name }
  }

  /** Says of an empty stage what will come back to it. */
  function wordsOf(surface: DirectionStage, { awaited = {} }: ProgramCommittedEvent): Words {
    const materialId = awaited[surface]
    if (materialId === undefined) return WORDS[surface]
    return { ...WORDS[surface], emptyMeta: awaitedText(cardName(materialId)) }
  }

  /** What stands beside a stage's name; a failure also where everything else there has no room. */
  function say(surface: DirectionStage, text: string, { isFailure = false, name = '' } = {}): void {
    const { meta } = stages[surface]
    readUntil[surface] = 0
    meta.translate = name === '' || isStudioMadeName(name)
    // A name of the studio's own is translated by itself.
    meta.replaceChildren(text, name)
    meta.title = isFailure ? text : ''
    meta.classList.toggle('is-error', isFailure)
  }

  const materialOf = (surface: DirectionStage) => stages[surface].frame.dataset['materialId'] ?? ''

  /** A source that is lost leaves its last picture: only words can tell. */
  function sayShown(surface: DirectionStage): void {
    const problem = problemOnStage(document, problems, {
      materialId: materialOf(surface),
      presentation: presentations[surface],
    })
    if (problem === '') say(surface, shown[surface].text, shown[surface])
    else say(surface, problem, { isFailure: true })
  }

  const problems = followCaptureProblems(document, signal, ({ materialId, problem }) => {
    // What could not be taken from Preview has been told beside Program.
    const isTaken = problem === '' && materialOf('preview') === materialId
    for (const surface of DIRECTION_STAGES) {
      const layers = compositionPresentationLeaves(presentations[surface]).map((layer) => layer.materialId)
      if (isTaken || [materialOf(surface), ...layers].includes(materialId)) sayShown(surface)
    }
  })

  /** The old picture stays, so the desk has to say that it is not the one that the scene means. */
  async function reportMissingPicture(surface: DirectionStage, materialId: string): Promise<void> {
    const hooks = sceneFrameHooks(stages[surface].frame)
    const { frameReady } = hooks
    // One that was replaced before it came is not missing.
    if ((await frameReady) !== false || hooks.frameReady !== frameReady) return
    const message = `Не удалось показать материал «${cardName(materialId)}». Проверьте его файл.`
    say(surface, message, { isFailure: true })
    reportRuntimeError(document, { source: 'scene', code: 'SCENE_PICTURE_FAILED', message, isReadable: true })
  }

  function drawStage(surface: DirectionStage, update: StageUpdate): void {
    const { scene, materialId, presentation, alt, emptyText, emptyMeta, synchronizeClock } = update
    const { frame } = stages[surface]
    if (surface === 'program') frame.dataset['finalCompositionRevision'] = String(scene.revision)
    const isRead = Date.now() < readUntil[surface] && materialOf(surface) === (materialId ?? '')
    const options = { materialId, alt, emptyText, transitionAdapter, addressOf: stageAddress, synchronizeClock }
    const isFilled = renderPresentation(document, frame, presentation, options)
    shown[surface] = isFilled && presentation ? describeShown(presentation, materialId) : { text: emptyMeta }
    presentations[surface] = presentation ?? null
    if (!isRead) sayShown(surface)
    if (isFilled && materialId !== null) void reportMissingPicture(surface, materialId)
  }

  function rememberScene(scene: SceneSnapshot): void {
    takeButton.disabled = scene.previewMaterialId === null && scene.programMaterialId === null
    showScene(scene)
    showTransports(scene)
  }

  /** Settings are seen while the operator still moves them. */
  function previewSettings({ materialId, settings }: { materialId: string; settings: Readonly<Record<string, unknown>> }): void {
    for (const surface of DIRECTION_STAGES) {
      const { frame } = stages[surface]
      if (frame.dataset['materialId'] !== materialId || sceneFrameHooks(frame).presentFinalComposition) continue
      for (const picture of frame.querySelectorAll<HTMLElement>(':scope > :is(img, video)')) {
        const { surfaceId } = frame.dataset
        applyMaterialPresentation(frame, picture, { surfaceId, fit: fitOf({ settings }), settings })
      }
    }
  }
  document.addEventListener(
    'lyr-material-presentation-preview',
    (event) => previewSettings((event as CustomEvent<Parameters<typeof previewSettings>[0]>).detail),
    { signal },
  )

  return Object.freeze({
    ...transports,
    renderPreview({ scene, presentation }: PreviewChangedEvent): void {
      rememberScene(scene)
      drawStage('preview', { ...ASSIGNED, scene, materialId: scene.previewMaterialId, presentation, synchronizeClock: false })
    },
    renderTake(event: ProgramCommittedEvent): void {
      const { scene, previewPresentation, programPresentation, refreshedMaterialId, transition } = event
      const synchronizeClock = refreshedMaterialId === undefined
      // A finished TAKE answers whatever was said of the one before it.
      if (transition) readUntil.preview = readUntil.program = 0
      // What could not be shown on Program is there now.
      if (refreshedMaterialId !== undefined) readUntil.program = 0
      rememberScene(scene)
      drawStage('preview', {
        ...wordsOf('preview', event),
        scene,
        materialId: scene.previewMaterialId,
        presentation: withoutPageTurn(previewPresentation),
        synchronizeClock,
      })
      drawStage('program', {
        ...wordsOf('program', event),
        scene,
        materialId: scene.programMaterialId,
        presentation: withoutPageTurn(programPresentation),
        synchronizeClock,
      })
      if (!transition) return
      offerKeys(wasPressed)
      wasPressed = false
    },
    renderSurface({ scene, surface, materialId, presentation, refreshedMaterialId }: SurfaceRefreshedEvent): void {
      const synchronizeClock = refreshedMaterialId === undefined
      rememberScene(scene)
      drawStage(surface, { ...WORDS[surface], scene, materialId, presentation, synchronizeClock })
    },
    /** What the operator chose did not come: the stages stay, and the one he waits for says why. */
    renderFailure(surface: DirectionStage, message: string): void {
      wasPressed = false
      say(surface, message, { isFailure: true })
      readUntil[surface] = Date.now() + READING_MS
    },
    applyVideoPlayback(surface: DirectionStage, state: VideoPlayback, transport: StageTransports<TimeTransport>): void {
      const { frame } = stages[surface]
      const video = frame.querySelector<HTMLVideoElement>(':scope > video')
      if (video && !state.trimPreview && frame.dataset['materialId'] === state.materialId) synchronizeVideo(video, state)
      transports.renderVideoTransport(transport)
    },

    bindPreviewActions({ assign, take }: PreviewActions): void {
      /** What was said of the last press is not true of what the operator does next, however long that takes. */
      const forgetFailures = () => {
        for (const surface of DIRECTION_STAGES) if (stages[surface].meta.classList.contains('is-error')) sayShown(surface)
      }
      for (const list of CARD_LISTS) {
        pageElement(document, list).addEventListener(
          'click',
          ({ target }) => {
            if (!(target instanceof Element) || target.closest(OWN_CONTROLS)) return
            const materialId = target.closest<HTMLElement>(CARD)?.dataset['materialId']
            if (materialId === undefined) return
            forgetFailures()
            assign(materialId)
          },
          { signal },
        )
      }
      takeButton.addEventListener(
        'click',
        () => {
          forgetFailures()
          void take(chosenTransition())
        },
        { signal },
      )
    },
    dispose: () => bindings.abort(),
  })
}

export type StageView = ReturnType<typeof createStageView>
