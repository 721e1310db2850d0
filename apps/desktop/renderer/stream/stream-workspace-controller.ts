import { normalizeStreamAudioMix, type StreamAudioMix } from '#contracts/audio/stream-audio-mix.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import { deepEqual } from '#contracts/core/deep-equal.ts'
import { MAIN_DIRECTION_ID, type AdditionalDirectionId } from '#contracts/output/directions.ts'
import { createProjectCommand } from '#contracts/project/project-command.ts'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import { isRecording } from '#contracts/record/record-output-snapshot.ts'
import { TAKE_INTERRUPTED, type SceneEvent } from '#contracts/scene/scene-event.ts'
import { shownProgram } from '#domain/scene/shown-program.ts'
import type { StudioBridge } from '../../preload/studio-bridge.ts'
import type { MaterialImportFailure } from '../material/describe-material-import-failure.ts'
import type { ImportSelection } from '../material/material-import-command-router.ts'
import type { MaterialsUnderWay } from '../material/materials-under-way.ts'
import { setControlActive } from '../toolkit/element.ts'
import { pageElement } from '../toolkit/page-element.ts'
import { passKeysOnClick } from '../toolkit/pass-keys-on-click.ts'
import { confirmStudioAction } from '../toolkit/studio-dialog.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'
import { closeOnEscape, coverDesk } from './cover-desk.ts'
import { createRecordingNotices } from './recording-notices.ts'
import { createStreamAudioMixerController, type StreamAudioMixerOptions } from './stream-audio-mixer-controller.ts'
import {
  createStreamCatalogReadModel,
  STAGE_ROLES,
  type StageRole,
  type StreamCatalogSnapshot,
} from './stream-catalog-read-model.ts'
import { createStreamMaterialActions } from './stream-material-actions.ts'
import { createStreamMaterialCards, type OpenMaterialMenu } from './stream-material-cards.ts'
import { createStreamModeLine, mixNumber, statusText } from './stream-mode-line.ts'
import { createStreamOutputControls, type OutputStatuses } from './stream-output-controls.ts'
import { createStreamOverlayController } from './stream-overlay-controller.ts'
import { createStreamSourcePicker } from './stream-source-picker.ts'
import { createStreamStageViews } from './stream-stage-views.ts'
import { createStreamTransportController } from './stream-transport-controller.ts'
import { materialOn } from './stream-transport-state.ts'
import { createStreamWorkspaceLayout } from './stream-workspace-layout.ts'
import { createStreamWorkspacePanel } from './stream-workspace-panel.ts'
import { createTakeDesk } from './take-desk.ts'
import { createTroubleWords, hasGivenWay, type TroubleWords } from './trouble-words.ts'
import type { WorkspaceCaptures } from './workspace-captures.ts'
import { createWorkspaceImports } from './workspace-imports.ts'

interface ProjectEvent {
  readonly type: string
  readonly project?: ProjectDocument
  readonly runtimeStatus?: string
}

/** The panel of settings, which the workspace takes in while its own are open. */
export interface StreamSettingsHost {
  mountStream(target: HTMLElement): unknown
  restoreMount(): unknown
}

export interface StreamWorkspaceOptions {
  readonly document: Document
  readonly bridge: StudioBridge
  readonly audioGraph: StreamAudioMixerOptions['audioGraph']
  /** Nothing as long as there are no live captures. */
  readonly captures?: () => WorkspaceCaptures | undefined
  /** Nothing as long as there is no panel of settings. */
  readonly appSettings?: () => StreamSettingsHost | undefined
  readonly materialMenu?: () => OpenMaterialMenu | undefined
  readonly importSelection: ImportSelection
  readonly reportImportFailure: (failure: MaterialImportFailure) => void
  readonly underWay: MaterialsUnderWay
  readonly getSession: () => string
  readonly idFactory: () => string
  readonly now: () => string
  readonly translate: (text: string) => string
  readonly onError: (error: unknown) => void
}

const EMPTY: Readonly<Record<StageRole, string>> = {
  preview: 'Выберите материал трансляции',
  live: 'Собственная сцена пуста',
}

/** Whether a take would change nothing. */
function hasNothingToTake({ scene }: StreamCatalogSnapshot): boolean {
  const { previewMode, liveMode } = scene
  if (previewMode !== liveMode) return false
  if (previewMode === 'mix') return scene.previewMixId === scene.liveMixId
  return previewMode === 'mirror' || (!scene.previewMaterialId && !scene.liveMaterialId)
}

/** What a stage says beside its name. The picture of a material speaks for itself. */
function labelOf(snapshot: StreamCatalogSnapshot, role: StageRole): { readonly text: string; readonly hidden: boolean } {
  const { scene, studioProgram } = snapshot
  const mode = scene[`${role}Mode`]
  if (mode === 'mix') return { text: `Микс физического выхода ${mixNumber(scene[`${role}MixId`])}`, hidden: false }
  if (mode === 'mirror') return { text: studioProgram ? `Зеркало эфира · ${studioProgram.name}` : 'Зеркало эфира', hidden: false }
  const item = materialOn(snapshot, role)
  return { text: item?.material.name ?? EMPTY[role], hidden: item !== undefined }
}

/** The stream's own desk: what those at home see and hear, apart from the hall. */
export function createStreamWorkspaceController({
  document,
  bridge,
  audioGraph,
  captures = () => undefined,
  appSettings = () => undefined,
  materialMenu = () => undefined,
  importSelection,
  reportImportFailure,
  underWay,
  getSession,
  idFactory,
  now,
  translate,
  onError,
}: StreamWorkspaceOptions) {
  const window = document.defaultView ?? globalThis.window
  const headButton = pageElement<HTMLButtonElement>(document, '#streamWorkspaceBtn')
  const panel = createStreamWorkspacePanel(document)
  const { root } = panel
  const modeLine = createStreamModeLine(document, panel.modeLine)
  const bindings = new AbortController()
  const { signal } = bindings
  /** What the outputs have on Program, by their direction: a stage may show that instead of a material of its own. */
  const programs = new Map<string, Parameters<TroubleWords['problemOn']>[0]>()
  let isOpen = false
  let openings = 0
  let opener: Element | null = null

  const words = createTroubleWords({
    document,
    signal,
    stages: STAGE_ROLES.map((role) => panel[role].root),
    getSession,
    paint,
    onError,
  })
  const { run, onPress } = words
  const catalog = createStreamCatalogReadModel({
    projectEvents: bridge.projectEvents,
    sceneEvents: bridge.streamScene,
    materialEvents: {
      image: bridge.imageEvents,
      pdf: bridge.pdfEvents,
      'image-folder': bridge.imageFolderEvents,
      video: bridge.videoEvents,
      audio: bridge.audioMaterialEvents,
      presentation: bridge.presentationEvents,
      capture: bridge.captureEvents,
    },
    onPageMissing: words.say,
  })

  /* ------------------------------------------------------------ showing */

  function followProgram(event: SceneEvent & { readonly sourceDirectionId?: string }): void {
    if (event.type !== 'scene.program.committed.v1' && event.type !== 'scene.surface.refreshed.v1') return
    const { sourceDirectionId = MAIN_DIRECTION_ID, scene } = event
    const program = shownProgram(event)
    if (!program) return
    programs.set(sourceDirectionId, { materialId: scene.programMaterialId ?? '', presentation: program.presentation })
    paint()
  }

  function problemOn(role: StageRole, snapshot: StreamCatalogSnapshot): string {
    const { scene, presentations } = snapshot
    const mode = scene[`${role}Mode`]
    const shown =
      mode === 'custom'
        ? { materialId: scene[`${role}MaterialId`] ?? '', presentation: presentations[role] }
        : programs.get(mode === 'mirror' ? MAIN_DIRECTION_ID : (scene[`${role}MixId`] ?? ''))
    return shown ? words.problemOn(shown) : ''
  }

  function paint(): void {
    if (signal.aborted) return
    const snapshot = catalog.snapshot()
    const { scene, presentations } = snapshot
    const outputs = controls.snapshot()
    headButton.classList.toggle('active', outputs.stream.state === 'live')
    headButton.classList.toggle('recording', isRecording(outputs.record.state))
    headButton.title = statusText(outputs)
    const { lastError } = outputs.stream
    const lost = STAGE_ROLES.map((role) => problemOn(role, snapshot))
    modeLine.show(snapshot, outputs, [words.text(), lastError ? userFacingError(lastError) : '', ...lost])
    desk.paintButton(hasNothingToTake(snapshot))
    setControlActive(panel.mirror, scene.liveMode === 'mirror')
    for (const { mixId, button } of panel.mixes)
      setControlActive(button, scene.previewMode === 'mix' && scene.previewMixId === mixId)
    for (const role of STAGE_ROLES) {
      const { label } = panel[role]
      const { text, hidden } = labelOf(snapshot, role)
      label.textContent = text
      label.hidden = hidden
      const { width, height } = presentations[role] ?? {}
      label.title = width && height ? `${width} × ${height}` : ''
    }
    panel.tabs.capture.disabled = !captures()
    panel.settingsButton.disabled = !appSettings()
  }

  /* ------------------------------------------------------------ the scene */

  type Source =
    { readonly mode: 'custom'; readonly materialId: string } | { readonly mode: 'mix'; readonly mixId: AdditionalDirectionId }
  const assignPreview = (source: Source) => bridge.streamScene.command({ type: 'stream.scene.preview.assign.v1', ...source })
  const assignMaterial = (materialId: string) => assignPreview({ mode: 'custom', materialId })

  /** Unlike the displays, the stream doesn't wait for a material that is still being prepared. */
  async function assignCard(materialId: string): Promise<unknown> {
    actions.assertReady(materialId)
    return assignMaterial(materialId)
  }

  /** Rises whenever the operator gives Live back to the studio. */
  let returns = 0
  function returnToStudio(): Promise<unknown> {
    returns += 1
    return bridge.streamScene.command({ type: 'stream.scene.mirror.v1' })
  }

  async function take(): Promise<boolean> {
    if (signal.aborted) return false
    const before = returns
    try {
      return await desk.take(() => bridge.streamScene.command({ type: 'stream.scene.take.v1' }))
    } catch (error) {
      // The operator is told of an interrupted take, unless he has given Live back to the studio himself.
      throw returns === before && hasGivenWay(error) ? codedError(TAKE_INTERRUPTED.code, userFacingError(error)) : error
    }
  }

  /* ------------------------------------------------------------ parts */

  const notices = createRecordingNotices(document)
  let before: OutputStatuses = { stream: { state: 'idle' }, record: { state: 'idle' } }
  const controls = createStreamOutputControls({
    root,
    bridge,
    onState(outputs) {
      // Why one did not begin is said until it does: that the other one runs changes nothing about it.
      if (outputs.stream.state === 'live' && before.stream.state !== 'live') words.settle('stream')
      if (outputs.record.state === 'recording' && before.record.state !== 'recording') words.settle('record')
      before = outputs
      notices.follow(outputs.record)
      paint()
    },
    onError: words.say,
  })
  const transports = createStreamTransportController({ root, catalog, bridge, idFactory, now, getSession, onError: words.say })
  const desk = createTakeDesk({
    button: panel.take,
    label: 'Переход →',
    getSession,
    words,
    paint,
    offerKeys: transports.offerKeys,
  })
  const actions = createStreamMaterialActions({ bridge, catalog, idFactory, now })
  const cards = createStreamMaterialCards({
    document,
    grid: panel.grid,
    catalog,
    actions: {
      ...actions,
      async remove(materialId) {
        const session = getSession()
        const options = { title: 'Удаление материала', acceptLabel: 'Удалить из проекта', danger: true }
        const isWanted = await confirmStudioAction(document, 'Удалить материал из проекта и со всех страниц?', options)
        return isWanted && session === getSession() ? actions.remove(materialId) : undefined
      },
    },
    choose: (materialId) => desk.choose(assignCard(materialId)),
    take,
    takeKeys: transports.takeKeys,
    getSession,
    words,
    materialMenu,
  })
  panel.materialsPane.append(cards.settings)
  const layout = createStreamWorkspaceLayout({ document, panel })
  const stages = createStreamStageViews({
    window,
    frames: { preview: panel.preview.media, live: panel.live.media },
    bridge,
    onError: words.say,
  })
  const overlays = createStreamOverlayController({ document, panel, bridge, idFactory, now, translate })
  const mixer = createStreamAudioMixerController({ root, audioGraph, getSession, onError: words.say })
  const sources = createStreamSourcePicker({
    document,
    list: panel.sourceList,
    refreshButton: panel.refreshSources,
    captures,
    captureCommands: bridge.captureCommands,
    desk,
    idFactory,
    now,
    getSession,
    catalogScope: () => 'stream',
    assign: assignMaterial,
    onChosen: layout.showMaterials,
    words,
  })

  /* ------------------------------------------------------------ materials from outside */

  let choicesAtImport = -1
  let isChoosingFirst = false
  /** Where the stream had nothing to show, the first material that comes is shown. */
  async function showFirst(): Promise<void> {
    const { scene, items } = catalog.snapshot()
    const isUntouched = desk.choices() === choicesAtImport && scene.previewMode === 'custom' && !scene.previewMaterialId
    const [first] = items
    if (signal.aborted || isChoosingFirst || !isUntouched || first?.status !== 'ready') return
    isChoosingFirst = true
    try {
      await assignMaterial(first.material.id)
    } finally {
      isChoosingFirst = false
    }
  }

  const imports = createWorkspaceImports({
    document,
    bridge,
    button: panel.add,
    grid: panel.grid,
    begin(add) {
      choicesAtImport = desk.choices()
      run(add)
    },
    importSelection,
    catalogScope: () => 'stream',
    getSession,
    underWay,
    onResult(result) {
      if (result.ok) run(showFirst)
      else reportImportFailure(result)
    },
  })

  /* ------------------------------------------------------------ the levels belong to the project */

  let stored = normalizeStreamAudioMix()
  let adopting: Promise<unknown> | undefined
  /** At once: whoever saves while its sources are still coming back must not store the levels of the project before it. */
  function adoptMix({ type, project, runtimeStatus }: ProjectEvent): void {
    if (project) stored = normalizeStreamAudioMix(project.workspace.streamScene.audioMix)
    if (type !== 'project-shell.activated.v1' || runtimeStatus !== 'restoring') return
    words.takeBack()
    adopting = audioGraph.setStreamMix(stored).catch(words.say)
  }

  const storeMix = (mix: StreamAudioMix) =>
    bridge.projectCommands.handle(
      createProjectCommand({ type: 'project.stream-mix.update.v1', commandId: idFactory(), createdAt: now(), payload: { mix } }),
    )

  /** Brings everything that waits here into the project before it is saved. */
  async function flush(): Promise<void> {
    const session = getSession()
    await adopting
    await overlays.flush()
    await mixer.flush()
    if (session !== getSession()) throw codedError('PROJECT_SAVE_SUPERSEDED', 'Проект изменился до сохранения.')
    // A project that nobody worked on must not look as if somebody had.
    const mix = normalizeStreamAudioMix(audioGraph.snapshot().streamMix)
    if (!deepEqual(mix, stored)) await storeMix(mix)
  }

  /* ------------------------------------------------------------ opening and closing */

  function openSettings(): void {
    const host = appSettings()
    if (!host) return
    host.mountStream(panel.sheetMount)
    panel.sheet.hidden = false
  }

  function closeSettings(): void {
    if (panel.sheet.hidden) return
    appSettings()?.restoreMount()
    panel.sheet.hidden = true
  }

  function appear(isShown: boolean): void {
    root.hidden = !isShown
    coverDesk(document, root, isShown)
    headButton.setAttribute('aria-expanded', String(isShown))
  }

  async function open(): Promise<void> {
    if (signal.aborted) throw codedError('STREAM_WORKSPACE_DISPOSED', 'STREAM_WORKSPACE_DISPOSED')
    if (isOpen) return
    isOpen = true
    const own = (openings += 1)
    opener = document.activeElement
    try {
      layout.resume()
      document.dispatchEvent(new CustomEvent('lyr-settings-panel-open', { detail: { panel: 'stream' } }))
      appear(true)
      root.focus({ preventScroll: true })
      paint()
      await stages.open()
    } catch (error) {
      if (own !== openings) return
      isOpen = false
      appear(false)
      layout.restoreSharedModules()
      throw error
    }
  }

  async function close(): Promise<void> {
    openings += 1
    if (!isOpen) return
    isOpen = false
    const hadFocus = root.contains(document.activeElement)
    closeSettings()
    layout.restoreSharedModules()
    appear(false)
    if (hadFocus && opener instanceof HTMLElement) opener.focus({ preventScroll: true })
    await stages.close()
  }

  /* ------------------------------------------------------------ hands and events */

  passKeysOnClick(panel.take, root)
  onPress(panel.take, take)
  onPress(panel.mirror, returnToStudio)
  onPress(panel.close, close)
  for (const { mixId, button } of panel.mixes) onPress(button, () => desk.choose(assignPreview({ mode: 'mix', mixId })))
  panel.settingsButton.addEventListener('click', () => run(openSettings), { signal })
  panel.sheetClose.addEventListener('click', closeSettings, { signal })
  panel.tabs.capture.addEventListener('click', () => run(sources.refresh), { signal })
  // Unsaved work knows only what the project holds: a stream that was silenced would be heard again after a power cut.
  panel.views.audio.addEventListener('change', () => run(flush), { signal })
  closeOnEscape(root, () => words.press(close))

  const ends = [
    catalog.subscribe(paint),
    bridge.projectEvents.subscribe(adoptMix),
    bridge.sceneEvents.subscribe(followProgram),
    bridge.directionViews.subscribe(followProgram),
  ]

  return Object.freeze({
    open,
    close,
    take,
    openSettings,
    closeSettings,
    flush,
    snapshot: () => ({
      opened: isOpen,
      scene: catalog.snapshot(),
      layout: layout.getState(),
      outputs: controls.snapshot(),
      stages: stages.diagnostics(),
    }),
    async dispose(): Promise<void> {
      if (signal.aborted) return
      await close()
      bindings.abort()
      for (const end of ends) end()
      imports.dispose()
      sources.dispose()
      controls.dispose()
      notices.dispose()
      transports.dispose()
      mixer.dispose()
      cards.dispose()
      await overlays.dispose()
      await stages.dispose()
      layout.dispose()
      catalog.dispose()
      root.remove()
    },
  })
}

export type StreamWorkspaceController = ReturnType<typeof createStreamWorkspaceController>
