import type { DomainEvent } from '#contracts/core/envelopes.ts'
import { ownField } from '#contracts/core/shape.ts'
import { createProjectCommand } from '#contracts/project/project-command.ts'
import { createPresentationOpenCommand } from '#contracts/presentation/presentation-command.ts'
import { isLiveSlideShow } from '#contracts/project/normalize-catalog.ts'
import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import {
  normalizeShowQueueCollection,
  SHOW_QUEUE_DEFAULT_DURATION_MS,
  SHOW_QUEUE_DEFAULT_TRANSITION,
  type ShowQueue,
  type ShowQueueCollection,
  type ShowQueueStep,
} from '#contracts/queue/show-queue.ts'
import { copyShowQueue, removeShowQueue } from '#domain/queue/show-queue-edits.ts'
import type { StudioBridge } from '../../preload/studio-bridge.ts'
import { openContextMenu } from '../toolkit/context-menu.ts'
import { pageElement } from '../toolkit/page-element.ts'
import { confirmStudioAction } from '../toolkit/studio-dialog.ts'
import type { StudioWorkspaceNavigation } from '../toolkit/studio-workspace-navigation.ts'
import { createTroubleNotice } from '../toolkit/trouble-notice.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'
import { openColorMenu } from '../toolkit/workspace-color-palette.ts'
import { bindListReorder } from './bind-list-reorder.ts'
import { createShowQueueStepPlayer, type QueueOverlays, type StepPlayerOptions } from './play-show-queue-step.ts'
import { createQueueBookmark } from './queue-bookmark.ts'
import { freeQueueNumber, queueName, stepName } from './show-queue-names.ts'
import { createShowQueueRunner, type ShowQueueRunnerSnapshot } from './show-queue-runner.ts'
import { createShowQueueView } from './show-queue-view.ts'

export interface ShowQueueWorkspaceOptions {
  readonly document: Document
  readonly bridge: Pick<
    StudioBridge,
    | 'projectCommands'
    | 'projectEvents'
    | 'sceneCommands'
    | 'sceneEvents'
    | 'videoCommands'
    | 'videoEvents'
    | 'audioMaterialCommands'
    | 'audioMaterialEvents'
    | 'presentationCommands'
  >
  readonly navigation: StudioWorkspaceNavigation
  readonly storage: Storage
  readonly overlays?: (QueueOverlays & { subscribe(listener: () => void): () => void }) | undefined
  readonly operatorIsAnswered: StepPlayerOptions['operatorIsAnswered']
  readonly operatorHasTaken: StepPlayerOptions['operatorHasTaken']
  readonly idFactory: () => string
  readonly now: () => string
  readonly onError: (error: unknown) => void
}

interface ProjectNews extends DomainEvent {
  readonly project?: ProjectDocument
  readonly sessionGeneration?: number
  readonly runtimeStatus?: string
}

const OPENING = ['activated', 'created', 'opened', 'recovered'].map((name) => `project-shell.${name}.v1`)
const STATUS = { idle: '', preparing: 'Подготовка шага…', running: 'Шаг в эфире', complete: 'Выполнено', error: '' } as const

function moved<Item>(items: readonly Item[], from: number, to: number): readonly Item[] {
  const item = items[from]
  return item === undefined ? items : items.toSpliced(from, 1).toSpliced(to, 0, item)
}

/** The pane in which the operator prepares a show as queues of steps, and from which he plays it. */
export function createShowQueueWorkspace(options: ShowQueueWorkspaceOptions) {
  const { document, bridge, navigation, storage, overlays, idFactory, now, onError } = options
  const ended = new AbortController()
  const bookmark = createQueueBookmark(storage)
  const notice = createTroubleNotice({ document, title: 'Очередь' })
  /** Where a queue ended with the page before this one, until the next one runs. */
  let interruption = ''
  let projectId: string | undefined
  let generation: number | undefined
  let restoring = false
  let collection = normalizeShowQueueCollection()
  let materials: ReadonlyMap<string, Material> = new Map()
  let selectedStep: string | undefined
  let renaming: string | undefined
  let saving: Promise<void> | undefined
  let saveError = ''
  let program: string | null = null
  let removing = false
  let look = ''
  /** Ends with the next drawing, and a drag with it. */
  let drawn = new AbortController()
  let drawing: ReturnType<typeof setTimeout> | undefined
  let isPressed = false
  /** The field with text that is not stored yet. */
  let typedInto: EventTarget | null = null
  let shownOverlays = ''

  const stamp = () => ({ commandId: idFactory(), createdAt: now() })
  const selectedQueue = () => collection.queues.find(({ id }) => id === collection.selectedQueueId)
  const canSelect = () => projectId !== undefined && generation !== undefined && !restoring && !saving
  const canEdit = () => canSelect() && !runner.snapshot().busy && runner.snapshot().state !== 'running'

  const runner = createShowQueueRunner({
    execute: createShowQueueStepPlayer({
      ...bridge,
      overlays,
      operatorIsAnswered: options.operatorIsAnswered,
      operatorHasTaken: options.operatorHasTaken,
      findMaterial: (materialId) => materials.get(materialId),
      generation: () => generation,
      lastProgram: () => program,
      stamp,
      idFactory,
    }),
    operatorHasTaken: options.operatorHasTaken,
    onChange(run) {
      mark(run)
      draw()
    },
    onError,
  })

  function mark({ state, busy, queueId, activeId }: ShowQueueRunnerSnapshot): void {
    const steps = collection.queues.find(({ id }) => id === queueId)?.steps ?? []
    const step = steps.find(({ id }) => id === activeId)
    if (projectId === undefined || !step || !(busy || state === 'running')) return bookmark.clear()
    interruption = ''
    notice.hide()
    const name = stepName(step, materials)
    bookmark.keep(projectId, `${steps.indexOf(step) + 1}${name && `. ${name}`}`)
  }

  async function start(): Promise<void> {
    const steps = selectedQueue()?.steps ?? []
    await runner.start(collection.selectedQueueId)
    await prepareDecks(steps)
  }

  /** A deck that its program runs takes some seconds. Who finds no place now is prepared before its step. */
  async function prepareDecks(steps: readonly ShowQueueStep[]): Promise<void> {
    const own = generation
    const decks = new Set(steps.flatMap(({ materialId }) => materials.get(materialId ?? '') ?? []).filter(isLiveSlideShow))
    for (const { id: materialId } of decks) {
      if (own !== generation || runner.snapshot().state === 'idle') return
      const command = createPresentationOpenCommand({ ...stamp(), materialId, ahead: true })
      await bridge.presentationCommands.handle(command).catch(() => undefined)
    }
  }

  /* ------------------------------------------------------------ edits */

  async function write(next: ShowQueueCollection, step: string | undefined): Promise<void> {
    const own = generation
    const chosen = selectedStep
    try {
      const queue = normalizeShowQueueCollection(next)
      const payload = { projectId, sessionGeneration: own, queue }
      const command = createProjectCommand({ type: 'project.show-queue.update.v1', ...stamp(), payload })
      const answer = await bridge.projectCommands.handle(command)
      if (ownField(answer, 'ok') !== true) throw new Error('Не удалось изменить очередь.')
      const project = ownField(answer, 'project') as ProjectDocument | undefined
      if (own !== generation || !project) return
      // Another step may have been chosen meanwhile.
      if (selectedStep === chosen) selectedStep = step
      follow({ type: 'saved', project })
    } catch (error) {
      if (own === generation) saveError = userFacingError(error)
      onError(error)
    }
  }

  function save(next: ShowQueueCollection, step = selectedStep): void {
    if (!canSelect()) return
    saveError = ''
    saving = write(next, step).finally(() => {
      saving = undefined
      draw()
    })
    draw()
  }

  /** A button that is pressed right after typing is pressed while the text is still being stored. */
  const onceSaved = <Values extends unknown[]>(act: (...values: Values) => unknown) =>
    function press(...values: Values): void {
      // One pressed before it may have begun to store something in turn.
      if (saving) void saving.then(() => press(...values))
      else act(...values)
    }

  const withQueue = (queueId: string, change: Partial<ShowQueue>): ShowQueueCollection => ({
    ...collection,
    queues: collection.queues.map((queue) => (queue.id === queueId ? { ...queue, ...change } : queue)),
  })
  const saveSteps = (steps: readonly ShowQueueStep[], step?: string) =>
    save(withQueue(collection.selectedQueueId, { steps }), step)

  function changeStep(patch: Partial<ShowQueueStep>): void {
    saveSteps((selectedQueue()?.steps ?? []).map((step) => (step.id === selectedStep ? { ...step, ...patch } : step)))
  }

  function removeStep(): void {
    const steps = selectedQueue()?.steps ?? []
    const place = steps.findIndex(({ id }) => id === selectedStep)
    const rest = steps.filter(({ id }) => id !== selectedStep)
    // At once: the project tells of its change before it answers, and the next press would remove the first step.
    selectedStep = rest[Math.min(place, rest.length - 1)]?.id
    saveSteps(rest)
  }

  function addStep(): void {
    const step: ShowQueueStep = {
      id: idFactory(),
      title: '',
      materialId: null,
      overlaySlots: [],
      transition: SHOW_QUEUE_DEFAULT_TRANSITION,
      advance: 'manual',
      durationMs: SHOW_QUEUE_DEFAULT_DURATION_MS,
      loopMaterial: undefined,
    }
    saveSteps([...(selectedQueue()?.steps ?? []), step], step.id)
  }

  function addQueue(): void {
    const id = idFactory()
    const added = { id, title: '', steps: [], nextQueueId: null, defaultNumber: freeQueueNumber(collection), color: undefined }
    save({ ...collection, queues: [...collection.queues, added], selectedQueueId: id }, undefined)
  }

  /** Untitled queues keep the number they are known by. */
  function moveQueue(from: number, to: number): void {
    const queues = collection.queues.map((queue, index) => ({ ...queue, defaultNumber: queue.defaultNumber ?? index + 1 }))
    save({ ...collection, queues: moved(queues, from, to) })
  }

  async function removeQueue(queue: ShowQueue): Promise<void> {
    if (removing) return
    removing = true
    const own = generation
    try {
      const question = `Удалить очередь «${queueName(collection, queue)}» вместе с её шагами?`
      const accepted = await confirmStudioAction(document, question, {
        title: 'Удаление очереди',
        acceptLabel: 'Удалить',
        danger: true,
      })
      if (accepted !== true || own !== generation || view.pane.hidden || !canEdit()) return
      const next = removeShowQueue(collection, queue.id, idFactory)
      save(next, next.queues.find(({ id }) => id === next.selectedQueueId)?.steps[0]?.id)
      await saving
      drawNow()
      view.focus(next.selectedQueueId)
    } finally {
      removing = false
    }
  }

  function openColours(queue: ShowQueue, at: MouseEvent): void {
    openColorMenu(document, {
      selected: queue.color ?? null,
      dataKey: 'queueColor',
      at,
      onChoose(chosen) {
        const color = chosen ?? undefined
        if (canEdit() && color !== queue.color) save(withQueue(queue.id, { color }))
      },
      onClose: () => view.focus(queue.id),
    })
  }

  function openMenu(event: MouseEvent, queue: ShowQueue): void {
    if (!canEdit()) return
    const inEdit = (act: () => unknown) => () => {
      if (canEdit()) act()
    }
    openContextMenu(document, {
      at: event,
      items: [
        { label: 'Присвоить цвет', act: inEdit(() => openColours(queue, event)) },
        {
          label: 'Переименовать очередь',
          act: inEdit(() => {
            renaming = queue.id
            drawNow()
            view.focus('rename')
          }),
        },
        {
          label: 'Копировать очередь',
          disabled: collection.queues.length >= 100,
          act: inEdit(() => {
            const next = copyShowQueue(collection, queue.id, idFactory)
            save(next, next.queues.find(({ id }) => id === next.selectedQueueId)?.steps[0]?.id)
          }),
        },
        { label: 'Удалить очередь', danger: true, act: inEdit(() => removeQueue(queue)) },
      ],
    })
  }

  function endRename(): void {
    const queueId = renaming
    renaming = undefined
    drawNow()
    if (queueId !== undefined) view.focus(queueId)
  }

  /* ------------------------------------------------------------ drawing */

  const view = createShowQueueView(document, {
    start: onceSaved(start),
    next: () => void runner.next(),
    stop: () => void runner.stop(),
    selectQueue: onceSaved((queueId) => {
      if (queueId === collection.selectedQueueId) return
      renaming = undefined
      save({ ...collection, selectedQueueId: queueId }, collection.queues.find(({ id }) => id === queueId)?.steps[0]?.id)
    }),
    addQueue: onceSaved(addQueue),
    openMenu,
    rename(name) {
      const queue = collection.queues.find(({ id }) => id === renaming)
      endRename()
      if (queue && queueName(collection, queue) !== name) save(withQueue(queue.id, { title: name }))
    },
    endRename,
    selectStep(stepId) {
      selectedStep = stepId
      draw()
    },
    runStep: onceSaved(() => selectedStep !== undefined && runner.runOne(collection.selectedQueueId, selectedStep)),
    moveStep: onceSaved((from, to) => saveSteps(moved(selectedQueue()?.steps ?? [], from, to))),
    removeStep: onceSaved(removeStep),
    addStep: onceSaved(addStep),
    changeStep: onceSaved(changeStep),
    follow: onceSaved((nextQueueId) => save(withQueue(collection.selectedQueueId, { nextQueueId }))),
  })

  /** A button that is pressed has to stay until it is let go, and a field that is left until the next one has the focus. */
  function draw(): void {
    drawing ??= setTimeout(drawWhenFree)
  }

  function drawWhenFree(): void {
    if (isPressed) return
    clearTimeout(drawing)
    // The text would never be stored, and an open list would close.
    const isInUse = typedInto === document.activeElement || view.pane.querySelector('select:open')
    if (isInUse) drawing = setTimeout(drawWhenFree, 100)
    else drawNow()
  }

  function letGo(): void {
    // The click itself comes after the pointer has gone up.
    setTimeout(() => {
      isPressed = false
      if (drawing !== undefined) drawWhenFree()
    })
  }

  function drawNow(): void {
    clearTimeout(drawing)
    drawing = undefined
    if (view.pane.hidden || ended.signal.aborted) return
    drawn.abort()
    drawn = new AbortController()
    const run = runner.snapshot()
    const queue = selectedQueue()
    if (run.busy || run.state === 'running' || restoring) renaming = undefined
    view.draw({
      collection,
      queue,
      step: queue?.steps.find(({ id }) => id === selectedStep),
      materials,
      overlays: overlays?.slots() ?? [],
      run,
      canSelect: canSelect(),
      canEdit: canEdit(),
      renaming: collection.queues.find(({ id }) => id === renaming),
      status: saveError || run.message || STATUS[run.state] || interruption,
    })
    const [rail, steps] = [...view.pane.querySelectorAll<HTMLElement>('.module-list, .module-content')]
    const reorder = (list: HTMLElement | undefined, selector: string, onMove: (from: number, to: number) => void) =>
      list &&
      bindListReorder({
        list,
        rows: () => [...list.querySelectorAll<HTMLElement>(selector)],
        canMove: () => canEdit() && list.isConnected && drawing === undefined,
        onMove,
        signal: drawn.signal,
      })
    reorder(rail, '[data-queue-id]', moveQueue)
    reorder(steps, '[data-step-id]', (from, to) => saveSteps(moved(selectedQueue()?.steps ?? [], from, to)))
  }

  /* ------------------------------------------------------------ events */

  function follow(event: ProjectNews): void {
    const { type, project, sessionGeneration = generation, runtimeStatus } = event
    if (OPENING.includes(type)) restoring = runtimeStatus === 'restoring'
    if (!project) return
    const isOther = project.projectId !== projectId || sessionGeneration !== generation
    const before = collection
    if (project.projectId !== projectId) interruption = ''
    projectId = project.projectId
    generation = sessionGeneration
    const { workspace } = project
    collection = normalizeShowQueueCollection(workspace.showQueue)
    materials = new Map(workspace.materials.map((material) => [material.id, material]))
    if (isOther || before.selectedQueueId !== collection.selectedQueueId) renaming = undefined
    if (isOther) {
      typedInto = null
      selectedStep = undefined
      saveError = ''
      program = workspace.scene.programMaterialId
      void runner.reset(collection.queues)
      const step = bookmark.takeLeft(projectId)
      if (step !== undefined) {
        interruption = `Очередь остановлена на шаге «${step}»: окно студии открылось заново.`
        notice.show(interruption)
      }
    } else if (JSON.stringify(before.queues) !== JSON.stringify(collection.queues)) runner.setQueues(collection.queues)
    const steps = selectedQueue()?.steps ?? []
    if (!steps.some(({ id }) => id === selectedStep)) selectedStep = steps[0]?.id
    const signature = workspace.materials.map(({ id, kind, name, settings }) => [
      id,
      kind,
      name,
      settings['loop'],
      settings['pingPong'],
    ])
    const next = JSON.stringify([projectId, generation, collection, signature, restoring])
    if (next === look) return
    look = next
    draw()
  }

  function followScene(event: DomainEvent): void {
    const isMain = (ownField(event, 'directionId') ?? 'main') === 'main'
    if (event.type !== 'scene.program.committed.v1' || !isMain || ownField(event, 'selectionOnly') === true) return
    const materialId = ownField(ownField(event, 'scene'), 'programMaterialId')
    program = typeof materialId === 'string' ? materialId : null
    void runner.observeProgram(program)
  }

  const followEnd = (event: DomainEvent) => {
    if (event.type.endsWith('.playback.ended.v1') && ownField(event, 'surface') === 'program')
      void runner.materialEnded(String(ownField(event, 'materialId')))
  }

  /** Only what the editor of a step shows of them. */
  function followOverlays(): void {
    const look = JSON.stringify(
      overlays?.slots().map((one) => one && ['title', 'text', 'sourceAvailable'].map((name) => ownField(one, name))),
    )
    if (look === shownOverlays) return
    shownOverlays = look
    draw()
  }

  const { signal } = ended
  // Of a pointer that is let go over an open list nobody else hears.
  const press = ({ target }: Event) => (isPressed = !(target instanceof HTMLSelectElement))
  view.pane.addEventListener('pointerdown', press, { capture: true })
  view.pane.addEventListener('input', ({ target }) => (typedInto = target))
  view.pane.addEventListener('change', () => (typedInto = null), { capture: true })
  for (const name of ['pointerup', 'pointercancel']) window.addEventListener(name, letGo, { capture: true, signal })
  // Only the window's own: the press itself takes the focus from a field.
  window.addEventListener('blur', letGo, { signal })
  pageElement(document, '#lowerWorkspace').append(view.pane)
  const endings = [
    navigation.register('queue', {
      pane: view.pane,
      button: document.querySelector<HTMLButtonElement>('#showQueueModeBtn'),
      onEnter: drawNow,
      onLeave: () => (renaming = undefined),
    }),
    bridge.projectEvents.subscribe(follow),
    bridge.sceneEvents.subscribe(followScene),
    bridge.videoEvents.subscribe(followEnd),
    bridge.audioMaterialEvents.subscribe(followEnd),
    ...(overlays ? [overlays.subscribe(followOverlays)] : []),
  ]

  return Object.freeze({
    /** A save of the project takes the last edit along. */
    async flush(): Promise<void> {
      while (saving) await saving
    },
    async dispose(): Promise<void> {
      for (const end of endings) end()
      ended.abort()
      drawn.abort()
      notice.dispose()
      await runner.dispose()
      bookmark.clear()
      view.pane.remove()
    },
  })
}

export type ShowQueueWorkspace = ReturnType<typeof createShowQueueWorkspace>
