import { DISPLAY_INVENTORY_CHANGED } from '#contracts/channels/project-shell-channels.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import type { CommandStamp } from '#contracts/core/payload-commands.ts'
import {
  directionName,
  directionSurface,
  isAdditionalDirection,
  MAIN_DIRECTION_ID,
  type AdditionalDirectionId,
} from '#contracts/output/directions.ts'
import type { OutputSummary } from '#contracts/output/output-event.ts'
import { isShowing, type OutputSnapshot } from '#contracts/output/output-snapshot.ts'
import { createProjectCommand, type NewProjectCommand } from '#contracts/project/project-command.ts'
import type { CatalogPage } from '#contracts/project/project-document.ts'
import { createScenePreviewAssignCommand, createSceneTakeCommand, type SceneCommand } from '#contracts/scene/scene-command.ts'
import { CUT, TAKE_INTERRUPTED } from '#contracts/scene/scene-event.ts'
import type { StudioBridge } from '../../preload/studio-bridge.ts'
import type { MaterialImportFailure } from '../material/describe-material-import-failure.ts'
import type { ImportSelection } from '../material/material-import-command-router.ts'
import type { MaterialsUnderWay } from '../material/materials-under-way.ts'
import type { OutputSettingsController } from '../output/output-settings-controller.ts'
import { awaitedText } from '../scene/awaited-text.ts'
import { closeOnEscape, coverDesk } from '../stream/cover-desk.ts'
import type { StageRole } from '../stream/stream-catalog-read-model.ts'
import { createStreamMaterialActions } from '../stream/stream-material-actions.ts'
import { createStreamMaterialCards, type OpenMaterialMenu } from '../stream/stream-material-cards.ts'
import { createStreamSourcePicker } from '../stream/stream-source-picker.ts'
import { createStreamTransportController } from '../stream/stream-transport-controller.ts'
import { createTakeDesk } from '../stream/take-desk.ts'
import { createTroubleWords, hasGivenWay } from '../stream/trouble-words.ts'
import type { WorkspaceCaptures } from '../stream/workspace-captures.ts'
import { createWorkspaceImports } from '../stream/workspace-imports.ts'
import { setControlActive } from '../toolkit/element.ts'
import { passKeysOnClick } from '../toolkit/pass-keys-on-click.ts'
import { showStudioDialog } from '../toolkit/studio-dialog.ts'
import { createDirectionStageViews } from './direction-stage-views.ts'
import { createDirectionWorkspaceModel, type DirectionWorkspaceModel } from './direction-workspace-model.ts'
import { createDirectionWorkspacePanel } from './direction-workspace-panel.ts'
import { bindMaterialDrag } from './material-drag.ts'

export interface DirectionWorkspaceOptions {
  readonly document: Document
  readonly bridge: StudioBridge
  /** Nothing as long as there are no live captures. */
  readonly captures: () => WorkspaceCaptures | undefined
  readonly outputSettings: Pick<OutputSettingsController, 'openDirection' | 'openPageChoice' | 'getDirectionSettings'>
  /** Opens all settings of a material beside its button; nothing as long as there are only the small ones. */
  readonly materialMenu: () => OpenMaterialMenu | undefined
  readonly importSelection: ImportSelection
  readonly reportImportFailure: (failure: MaterialImportFailure) => void
  readonly underWay: MaterialsUnderWay
  readonly getSession: () => string
  readonly idFactory: () => string
  readonly now: () => string
  readonly onError: (error: unknown) => void
}

type ShownOutput = Pick<OutputSnapshot, 'state'> & Partial<OutputSnapshot>
type Section = 'materials' | 'capture' | 'library'

const DETACHED: ShownOutput = { state: 'detached' }
const FOLLOWS_MAIN = 'Управление показом — в основном окне Студии.'
const VISIBILITY_CHANGED = 'lyr-direction-workspace-visibility'
const OTHER_PROJECT: readonly string[] = ['project-shell.activated.v1', 'project-shell.created.v1']

function outputText(output: ShownOutput): string {
  if (isShowing(output.state)) return 'Физический экран подключён'
  return output.state === 'lost' ? 'Экран отключён' : 'Физический экран не включён'
}

/** Preview, Program and materials of one further output, laid over the main desk while the operator works on it. */
export function createDirectionWorkspaceController({
  document,
  bridge,
  captures,
  outputSettings,
  materialMenu,
  importSelection,
  reportImportFailure,
  underWay,
  getSession,
  idFactory,
  now,
  onError,
}: DirectionWorkspaceOptions) {
  const panel = createDirectionWorkspacePanel(document)
  const { directionViews } = bridge
  const bindings = new AbortController()
  const { signal } = bindings

  let directionId: AdditionalDirectionId | undefined
  let displayName = ''
  let output = DETACHED
  /** The outputs that are just going on or off their displays. */
  const switching = new Set<AdditionalDirectionId>()
  let isOpen = false
  let openings = 0
  let opener: Element | null = null
  let section: Section = 'materials'

  const isMirroring = () => output.sourceMode === 'main'
  const workspaceKey = () => `${getSession()}:${directionId ?? ''}`
  const opened = (): AdditionalDirectionId => {
    if (directionId) return directionId
    throw codedError('OUTPUT_ID_INVALID', 'OUTPUT_ID_INVALID')
  }

  const words = createTroubleWords({
    document,
    signal,
    stages: [panel.preview.root, panel.program.root],
    getSession: workspaceKey,
    paint,
    onError,
  })
  const { run, onPress } = words
  const model: DirectionWorkspaceModel = createDirectionWorkspaceModel({
    projectEvents: bridge.projectEvents,
    materialEvents: {
      image: bridge.imageEvents,
      'image-folder': bridge.imageFolderEvents,
      pdf: bridge.pdfEvents,
      presentation: bridge.presentationEvents,
      video: bridge.videoEvents,
      audio: bridge.audioMaterialEvents,
      capture: bridge.captureEvents,
    },
    sceneEvents: directionViews,
    onPageMissing: words.say,
  })

  /* ------------------------------------------------------------ showing */

  /** Why the stages may not show what they should. */
  function troubleText(): string {
    if (words.text() || isMirroring()) return words.text()
    const { scene, presentations } = model.snapshot()
    const problemOn = (role: StageRole) =>
      words.problemOn({ materialId: scene[`${role}MaterialId`] ?? '', presentation: presentations[role] })
    const awaited = model.awaitedName()
    const ofEmpty = awaited === undefined ? '' : awaitedText(awaited)
    return problemOn('live') || problemOn('preview') || ofEmpty
  }

  function statusText(): string {
    const trouble = troubleText()
    if (trouble) return trouble
    if (isMirroring()) return FOLLOWS_MAIN
    return model.page() ? outputText(output) : 'Страница не выбрана — доступен общий каталог.'
  }

  function paint(): void {
    if (!directionId) return
    const { scene } = model.snapshot()
    const mirrors = isMirroring()
    const page = model.page()
    panel.title.textContent = displayName
    panel.status.textContent = statusText()
    panel.status.classList.toggle('is-error', troubleText() !== '')
    panel.air.textContent = isShowing(output.state) ? 'ЭФИР: ВКЛЮЧЕН' : 'ЭФИР'
    setControlActive(panel.air, isShowing(output.state))
    panel.air.classList.toggle('output-lost', output.state === 'lost')
    panel.air.disabled = switching.has(directionId)
    panel.air.setAttribute('aria-busy', String(panel.air.disabled))
    desk.paintButton(!scene.previewMaterialId && !scene.liveMaterialId)
    panel.take.disabled ||= mirrors
    panel.materials.hidden = mirrors
    panel.add.disabled = !page
    panel.choosePage.hidden = Boolean(page) || mirrors
    panel.tabs.capture.disabled = !captures()
    const shown = section === 'capture' ? 'capture' : model.isLibrary() && page ? 'library' : 'materials'
    for (const [name, tab] of Object.entries(panel.tabs)) setControlActive(tab, name === shown)
    for (const bar of panel.root.querySelectorAll<HTMLElement>('[data-stream-transport]')) bar.inert = mirrors
  }

  function showSection(next: Section): void {
    if (!isOpen) return
    section = next
    model.setLibrary(next === 'library')
    panel.grid.hidden = next === 'capture'
    panel.sources.hidden = next !== 'capture'
    paint()
    if (next === 'capture') run(sources.refresh)
  }

  /* ------------------------------------------------------------ the scene */

  const stamp = (): Required<CommandStamp> => ({ commandId: idFactory(), correlationId: idFactory(), createdAt: now() })
  const sendScene = (command: SceneCommand) => bridge.sceneCommands.handle({ ...command, directionId: opened() })
  const sendProject = (type: NewProjectCommand['type'], payload: object) =>
    bridge.projectCommands.handle(createProjectCommand({ ...stamp(), type, payload }))

  function refuseWhileMirroring(): void {
    if (isMirroring()) throw codedError('OUTPUT_FOLLOWS_MAIN', FOLLOWS_MAIN)
  }

  async function joinPage({ id: pageId, materialIds }: CatalogPage, materialId: string): Promise<void> {
    // What is there already keeps its place.
    if (!materialIds.includes(materialId)) await sendProject('catalog.material.move.v1', { pageId, materialId })
    showSection('materials')
  }

  async function assign(materialId: string): Promise<unknown> {
    refuseWhileMirroring()
    const page = model.page()
    const joining = model.isLibrary() && page ? joinPage(page, materialId) : undefined
    const [scene] = await Promise.all([sendScene(createScenePreviewAssignCommand({ ...stamp(), materialId })), joining])
    return scene
  }

  async function take(): Promise<boolean> {
    refuseWhileMirroring()
    if (!isOpen) return false
    try {
      return await desk.take(() =>
        sendScene(createSceneTakeCommand({ ...stamp(), transition: CUT as { type: 'cut'; durationMs: 0 } })),
      )
    } catch (error) {
      throw hasGivenWay(error) ? codedError(TAKE_INTERRUPTED.code, TAKE_INTERRUPTED.message) : error
    }
  }

  /* ------------------------------------------------------------ parts */

  /** An output that follows the main one shows where things stand there. */
  const surfaceForRole = (role: StageRole) =>
    directionSurface(
      isMirroring() ? MAIN_DIRECTION_ID : (directionId ?? 'physical-1'),
      role === 'preview' ? 'preview' : 'program',
    )
  const stages = createDirectionStageViews({
    document,
    signal,
    frames: { preview: panel.preview.media, live: panel.program.media },
    directionViews,
    model,
    captures,
    outputSettings,
    words,
  })
  const transports = createStreamTransportController({
    root: panel.root,
    catalog: model,
    bridge,
    idFactory,
    now,
    getSession: workspaceKey,
    onError: words.say,
    surfaceForRole,
  })
  const desk = createTakeDesk({
    button: panel.take,
    label: 'TAKE →',
    getSession: workspaceKey,
    words,
    paint,
    offerKeys: transports.offerKeys,
  })
  const actions = createStreamMaterialActions({ bridge, catalog: model, idFactory, now })
  const cards = createStreamMaterialCards({
    document,
    grid: panel.grid,
    catalog: model,
    actions: { ...actions, remove },
    choose: (materialId) => desk.choose(assign(materialId)),
    take,
    takeKeys: transports.takeKeys,
    getSession: workspaceKey,
    words,
    surfaceForRole,
    materialMenu,
    draggable: true,
  })
  panel.materials.append(cards.settings)
  const sources = createStreamSourcePicker({
    document,
    list: panel.sourceList,
    refreshButton: panel.refreshSources,
    captures,
    captureCommands: bridge.captureCommands,
    desk,
    idFactory,
    now,
    getSession: workspaceKey,
    catalogScope: opened,
    assign,
    onChosen: () => showSection('materials'),
    words,
  })

  /* ------------------------------------------------------------ the output's page of materials */

  function pageId(): string {
    const page = model.page()
    if (page) return page.id
    throw codedError('OUTPUT_PAGE_REQUIRED', 'Выберите или создайте страницу материалов в настройках выхода.')
  }

  const imports = createWorkspaceImports({
    document,
    bridge,
    button: panel.add,
    grid: panel.grid,
    begin: (add) =>
      run(() => {
        pageId()
        return add()
      }),
    importSelection,
    // What was begun for one display goes on, whichever is looked at by then.
    catalogScope: opened,
    receivingPage: pageId,
    getSession,
    underWay,
    onResult(result) {
      if (!result.ok) reportImportFailure(result)
    },
  })

  // Materials of the main desk join this output's page, and those of the page change their order.
  bindMaterialDrag(panel.grid, (materialId, droppedOn) =>
    run(() => {
      // Among all materials the card below may be of another page.
      const targetId = model.page()?.materialIds.find((id) => id === droppedOn) ?? null
      return sendProject('catalog.material.move.v1', { pageId: pageId(), materialId, targetId })
    }),
  )

  async function remove(materialId: string): Promise<unknown> {
    const key = workspaceKey()
    const page = model.page()
    const answer = await showStudioDialog(document, {
      title: 'Удаление материала',
      ...(page
        ? {
            text: 'Убрать материал только с этой страницы или удалить из проекта?',
            acceptLabel: 'Убрать со страницы',
            discardLabel: 'Удалить из проекта',
          }
        : { text: 'Удалить материал из проекта и со всех страниц?', acceptLabel: 'Удалить из проекта', danger: true }),
    })
    if (answer === false || key !== workspaceKey()) return undefined
    if (answer === 'discard' || !page) return actions.remove(materialId)
    return sendProject('catalog.material.unlink.v1', { pageId: page.id, materialId })
  }

  /* ------------------------------------------------------------ opening and closing */

  function announceVisibility(): void {
    panel.root.classList.toggle('hidden', !isOpen)
    coverDesk(document, panel.root, isOpen)
    document.body.dataset['directionWorkspaceOpen'] = String(isOpen)
    document.dispatchEvent(new CustomEvent(VISIBILITY_CHANGED))
  }

  async function leave(): Promise<void> {
    isOpen = false
    model.setVisible(false)
    announceVisibility()
    await stages.close()
  }

  async function open(wanted: AdditionalDirectionId): Promise<void> {
    if (signal.aborted) throw codedError('DIRECTION_WORKSPACE_DISPOSED', 'DIRECTION_WORKSPACE_DISPOSED')
    const own = (openings += 1)
    const isCurrent = () => own === openings && !signal.aborted
    // One that is opened anew for what its settings say leaves the operator's hand in them.
    const takesKeys = !isOpen || panel.root.contains(document.activeElement)
    if (isOpen) await leave()
    else opener = document.activeElement
    if (!isCurrent()) return
    const known = await bridge.output.command<OutputSummary | undefined>({ type: 'workspace-ensure', outputId: wanted })
    if (!isCurrent()) return
    directionId = wanted
    displayName = known?.name || directionName(wanted)
    output = { ...known, state: known?.state ?? 'detached' } as ShownOutput
    panel.root.dataset['directionId'] = wanted
    isOpen = true
    model.select(wanted)
    model.setVisible(true)
    words.takeBack()
    announceVisibility()
    if (takesKeys) panel.root.focus({ preventScroll: true })
    showSection('materials')
    try {
      const connection = await stages.open(wanted)
      if (!isCurrent()) return
      model.select(wanted, connection)
      const state = await bridge.output.command<OutputSnapshot>({ type: 'list', outputId: wanted })
      if (!isCurrent()) return
      output = state
      paint()
    } catch (error) {
      if (!isCurrent()) return
      await close()
      throw error
    }
  }

  async function close(): Promise<void> {
    openings += 1
    if (!isOpen) return
    const hadFocus = panel.root.contains(document.activeElement)
    await leave()
    if (hadFocus && opener instanceof HTMLElement) opener.focus({ preventScroll: true })
  }

  /* ------------------------------------------------------------ the output's display */

  async function toggleAir(): Promise<void> {
    const outputId = opened()
    const request = isShowing(output.state)
      ? { type: 'detach', outputId }
      : { type: 'attach', outputId, displayId: outputSettings.getDirectionSettings(outputId).outputDisplayId }
    switching.add(outputId)
    paint()
    try {
      const state = await bridge.output.command<OutputSnapshot>(request)
      if (outputId === directionId) output = state
    } catch (error) {
      if (outputId === directionId) words.say(error, 'air')
      else onError(error)
    } finally {
      switching.delete(outputId)
      paint()
    }
  }

  /** An output that shows another program now needs other views. */
  function followOutput({ outputId, snapshot }: { readonly outputId?: string; readonly snapshot?: OutputSnapshot }): void {
    if (!directionId || outputId !== directionId || !snapshot) return
    const before = output.sourceMode ?? 'independent'
    output = snapshot
    paint()
    if (isOpen && snapshot.sourceMode !== before) run(() => open(opened()))
  }

  /* ------------------------------------------------------------ hands and events */

  onPress(panel.settings, () => outputSettings.openDirection(opened()))
  onPress(panel.choosePage, () => outputSettings.openPageChoice(opened()))
  onPress(panel.close, close)
  onPress(panel.air, toggleAir)
  for (const button of [panel.air, panel.take]) passKeysOnClick(button, panel.root)
  onPress(panel.take, take)
  for (const [name, tab] of Object.entries(panel.tabs)) onPress(tab, () => showSection(name as Section))
  closeOnEscape(panel.root, () => words.press(close))

  document.addEventListener(
    'lyr-direction-name-changed',
    (event) => {
      const { directionId: id, name } = (event as CustomEvent<{ readonly directionId: string; readonly name: string }>).detail
      if (!directionId || id !== directionId) return
      displayName = name || directionName(directionId)
      paint()
    },
    { signal },
  )
  const ends = [
    model.subscribe(paint),
    directionViews.subscribeOutput(followOutput),
    bridge.output.subscribe(({ type }: { readonly type: string }) => {
      // With other displays it may go on air.
      if (type === DISPLAY_INVENTORY_CHANGED) words.settle('air')
    }),
    bridge.projectEvents.subscribe(({ type }: { readonly type: string }) => {
      if (isOpen && OTHER_PROJECT.includes(type)) run(close)
    }),
  ]
  announceVisibility()

  return Object.freeze({
    open: async (wanted: string): Promise<void> => {
      if (!isAdditionalDirection(wanted)) throw codedError('OUTPUT_ID_INVALID', 'OUTPUT_ID_INVALID')
      await open(wanted)
    },
    close,
    take,
    snapshot: () => ({ opened: isOpen, directionId, model: model.snapshot(), output }),
    async dispose(): Promise<void> {
      await close()
      bindings.abort()
      for (const end of ends) end()
      sources.dispose()
      imports.dispose()
      transports.dispose()
      cards.dispose()
      model.dispose()
      panel.root.remove()
    },
  })
}

export type DirectionWorkspaceController = ReturnType<typeof createDirectionWorkspaceController>
