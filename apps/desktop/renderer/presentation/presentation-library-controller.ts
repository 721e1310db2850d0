import { commandMaker, type CommandStamp } from '#contracts/core/payload-commands.ts'
import type { DirectionStage } from '#contracts/output/directions.ts'
import { validatePresentationCommand } from '#contracts/presentation/presentation-command.ts'
import type { PptxMaterialEvent } from '#contracts/presentation/presentation-event.ts'
import { isLiveSlideShow } from '#contracts/project/normalize-catalog.ts'
import { createScenePreviewAssignCommand, createSceneTakeCommand } from '#contracts/scene/scene-command.ts'
import { CAPTURE_PROBLEM, type CaptureProblem } from '../capture/capture-problems.ts'
import { publishMaterialThumbnail } from '../material/material-thumbnails.ts'
import {
  createPagedLibraryController,
  type PagedActions,
  type PagedEvent,
  type PagedLibraryPorts,
  type PagedPlace,
} from '../material/paged-library-controller.ts'
import type { MaterialCardEntry } from '../project/material-card.ts'
import type { PageTransport } from '../scene/stage-transport-state.ts'
import { reportRuntimeError } from '../toolkit/runtime-error.ts'
import { confirmStudioAction, showStudioDialog } from '../toolkit/studio-dialog.ts'
import { failureCode, userFacingError } from '../toolkit/user-facing-error.ts'

type OnMaterial = (materialId: string) => Promise<void>

export interface PresentationActions extends PagedActions {
  readonly prepare: OnMaterial
  readonly enter: OnMaterial
  readonly exportPdf: OnMaterial
}

export interface PresentationLibraryOptions extends PagedLibraryPorts {
  readonly document: Document
  readonly view: {
    renderPresentations(entries: readonly MaterialCardEntry[]): void
    renderPresentationTransport(stages: Readonly<Record<DirectionStage, PageTransport | null>>): void
    showPresentationExport(isRunning: boolean): void
    bindPresentationActions(actions: PresentationActions): void
    /** Gives the keys to what stands on the stage. */
    takeKeys(stage: DirectionStage): void
  }
  readonly sceneCommands: { handle(command: object): Promise<unknown> }
  /** Asks for a place and saves the show there; nothing when the operator has thought better of it. */
  readonly exportPdf: (materialId: string) => Promise<unknown>
}

const create = commandMaker(validatePresentationCommand)

/** What the buttons under a stage are called by the owner of slide shows. */
const CONTROLS: Readonly<Record<string, string>> = {
  restart: 'first',
  previous: 'previous',
  play: 'play',
  pause: 'pause',
  next: 'next',
}

/** The cards of the project's slide shows, and the transport of those on Preview and Program. */
export function createPresentationLibraryController({
  document,
  view,
  sceneCommands,
  exportPdf,
  ...ports
}: PresentationLibraryOptions) {
  const { commandPort, events, idFactory, now } = ports
  let isExporting = false
  let disposed = false

  const stamp = (): CommandStamp => ({ commandId: idFactory(), createdAt: now() })
  const onStage = (place: PagedPlace | null): PageTransport | null => place && { ...place, kind: 'presentation' }

  const pages = createPagedLibraryController({
    ...ports,
    domain: 'pptx',
    presentations: ['pptx-static', 'pptx'],
    turnedEvent: 'pptx.slide.changed.v1',
    fields: ['slide', 'slideCount'],
    preparing: 'Подготовка презентации…',
    unavailable: 'Презентация недоступна',
    commands: {
      remove: (stamped, materialId) => create('material.pptx.remove.v1', stamped, { materialId }),
      select: (stamped, { materialId, surface, page: slide }, purpose) =>
        create('pptx.slide.change.v1', stamped, { materialId, surface, slide, purpose }),
      control(stamped, { id: materialId, settings }, surface, name) {
        if (name === 'toggle-loop')
          return create('pptx.settings.update.v1', stamped, { materialId, patch: { loop: settings?.['loop'] !== true } })
        const action = CONTROLS[name]
        return action === undefined ? undefined : create('pptx.playback.control.v1', stamped, { materialId, surface, action })
      },
    },
    stepsItself: isLiveSlideShow,
    choosesNext: true,
    onForgotten: (materialId) => publishMaterialThumbnail(document, materialId, ''),
    renderCards: view.renderPresentations,
    renderTransport: ({ preview, program }) =>
      view.renderPresentationTransport({ preview: onStage(preview), program: onStage(program) }),
  })

  /** Why a show can't be prepared stands on its card. */
  async function prepare(materialId: string): Promise<void> {
    await commandPort.handle(create('pptx.open.v1', stamp(), { materialId })).catch(() => undefined)
  }

  async function enter(materialId: string): Promise<void> {
    try {
      if (pages.materialOn('program') !== materialId) {
        if (pages.materialOn('preview') !== materialId)
          await sceneCommands.handle(createScenePreviewAssignCommand({ ...stamp(), materialId }))
        await sceneCommands.handle(createSceneTakeCommand({ ...stamp(), transition: { type: 'cut', durationMs: 0 } }))
      }
      await commandPort.handle(create('pptx.control.enter.v1', stamp(), { materialId }))
      if (!disposed) view.takeKeys('program')
    } catch (error) {
      const code = failureCode(error)
      const message = userFacingError(error)
      reportRuntimeError(document, { source: 'presentation', ...(code && { code }), message, isReadable: true })
    }
  }

  const tell = (title: string, acceptLabel: string, text = '') =>
    disposed ? undefined : showStudioDialog(document, { title, text, acceptLabel, notice: true })

  async function save(materialId: string): Promise<void> {
    if (isExporting) return
    isExporting = true
    view.showPresentationExport(true)
    try {
      if (await exportPdf(materialId)) void tell('PDF сохранён', 'Готово')
    } catch (error) {
      void tell('Не удалось сохранить PDF', 'Понятно', userFacingError(error))
    } finally {
      isExporting = false
      view.showPresentationExport(false)
    }
  }

  /** A protected show opens only when the operator agrees that it can't be changed. */
  async function askForReading({ materialId, material: { name } }: PptxMaterialEvent): Promise<void> {
    const text = `Презентация «${name}» защищена от изменения. Открыть её в LibreOffice Impress только для чтения?`
    const answer = await confirmStudioAction(document, text, {
      title: 'Защищённая презентация',
      acceptLabel: 'Открыть для чтения',
    })
    if (disposed) return
    await commandPort
      .handle(create('pptx.readonly.confirm.v1', stamp(), { materialId, accepted: answer === true }))
      .catch(() => undefined)
  }

  /** A running show is a live source, too: when it has ended its last picture stays wherever it stands. */
  function followShow({ type, material, materialId = material?.id ?? '', error }: PagedEvent): void {
    const hasEnded = error?.code === 'PPTX_SHOW_CLOSED'
    if (!hasEnded && type !== 'pptx.ready.v1') return
    const detail: CaptureProblem = { materialId, problem: hasEnded ? error.message : '' }
    document.dispatchEvent(new CustomEvent(CAPTURE_PROBLEM, { detail }))
  }

  const unsubscribe = events.subscribe((event) => {
    if (event.type === 'pptx.readonly.required.v1') void askForReading(event as PptxMaterialEvent)
    followShow(event)
  })
  view.bindPresentationActions({ ...pages.actions, prepare, enter, exportPdf: save })
  pages.draw()

  return Object.freeze({
    transport: pages.transport,
    dispose(): void {
      disposed = true
      unsubscribe()
      pages.dispose()
    },
  })
}
