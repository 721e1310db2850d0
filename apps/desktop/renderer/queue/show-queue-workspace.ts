import type { DomainEvent } from '#contracts/core/envelopes.ts'
import { ownField } from '#contracts/core/shape.ts'
import { createPresentationOpenCommand } from '#contracts/presentation/presentation-command.ts'
import { isLiveSlideShow } from '#contracts/project/normalize-catalog.ts'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import {
  MAX_SHOW_QUEUES,
  SHOW_QUEUE_DEFAULT_DURATION_MS,
  SHOW_QUEUE_DEFAULT_TRANSITION,
  type ShowQueue,
  type ShowQueueCollection,
  type ShowQueueStep,
} from '#contracts/queue/show-queue.ts'
import {
  addShowQueue,
  changeShowQueue,
  copyShowQueue,
  moveShowQueue,
  removeShowQueue,
  withMoved,
} from '#domain/queue/show-queue-edits.ts'
import type { StudioBridge } from '../../preload/studio-bridge.ts'
import { openContextMenu } from '../toolkit/context-menu.ts'
import { pageElement } from '../toolkit/page-element.ts'
import type { PreferenceClient } from '../toolkit/preference-client.ts'
import { confirmStudioAction } from '../toolkit/studio-dialog.ts'
import type { StudioWorkspaceNavigation } from '../toolkit/studio-workspace-navigation.ts'
import { openColorMenu } from '../toolkit/workspace-color-palette.ts'
import { createPatientDrawing } from './patient-drawing.ts'
import { createShowQueueStepPlayer, type QueueOverlays, type StepPlayerOptions } from './play-show-queue-step.ts'
import { createProjectQueues, type ProjectChange } from './project-queues.ts'
import { createQueueBookmark } from './queue-bookmark.ts'
import { queueName, stepName } from './show-queue-names.ts'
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
  readonly preferences: Pick<PreferenceClient, 'get' | 'set'>
  readonly overlays?: (QueueOverlays & { subscribe(listener: () => void): () => void }) | undefined
  readonly operatorIsAnswered: StepPlayerOptions['operatorIsAnswered']
  readonly operatorHasTaken: StepPlayerOptions['operatorHasTaken']
  readonly idFactory: () => string
  readonly now: () => string
  readonly onError: (error: unknown) => void
}

const STATUS = { idle: '', preparing: 'Подготовка шага…', running: 'Шаг в эфире', complete: 'Выполнено', error: '' } as const

const firstStep = ({ queues, selectedQueueId }: ShowQueueCollection) =>
  queues.find(({ id }) => id === selectedQueueId)?.steps[0]?.id

/** The pane in which the operator prepares a show as queues of steps, and from which he plays it. */
export function createShowQueueWorkspace(options: ShowQueueWorkspaceOptions) {
  const { document, bridge, navigation, preferences, overlays, idFactory, now, onError } = options
  const ended = new AbortController()
  const bookmark = createQueueBookmark(document, preferences)
  /** What the audience sees of the main direction. */
  let program: string | null = null
  /** The queue that is getting another name. */
  let renaming: string | undefined
  let removing = false
  /** What was drawn last of the project, and of the overlays. */
  let look = ''
  let shownOverlays = ''

  const stamp = () => ({ commandId: idFactory(), createdAt: now() })
  const queues = createProjectQueues({
    projectCommands: bridge.projectCommands,
    stamp,
    onProject: followProject,
    onSaving: () => drawing.ask(),
    onError,
  })
  const { save, onceSaved } = queues

  function canEdit(): boolean {
    const { busy, state } = runner.snapshot()
    return queues.now().canSave && !busy && state !== 'running'
  }

  /* ------------------------------------------------------------ the show */

  const runner = createShowQueueRunner({
    execute: createShowQueueStepPlayer({
      ...bridge,
      overlays,
      operatorIsAnswered: options.operatorIsAnswered,
      operatorHasTaken: options.operatorHasTaken,
      findMaterial: (materialId) => queues.now().materials.get(materialId),
      generation: () => queues.now().generation,
      lastProgram: () => program,
      stamp,
      idFactory,
    }),
    operatorHasTaken: options.operatorHasTaken,
    onChange(run) {
      mark(run)
      drawing.ask()
    },
    onError,
  })

  function mark({ state, busy, queueId, activeId }: ShowQueueRunnerSnapshot): void {
    const { projectId, collection, materials } = queues.now()
    const steps = collection.queues.find(({ id }) => id === queueId)?.steps ?? []
    const step = steps.find(({ id }) => id === activeId)
    if (projectId === undefined || !step || !(busy || state === 'running')) return bookmark.clear()
    const name = stepName(step, materials)
    bookmark.keep(projectId, `${steps.indexOf(step) + 1}${name && `. ${name}`}`)
  }

  async function start(): Promise<void> {
    const { collection, queue } = queues.now()
    await runner.start(collection.selectedQueueId)
    await prepareDecks(queue?.steps ?? [])
  }

  /** A deck that its program runs takes some seconds. Who finds no place now is prepared before its step. */
  async function prepareDecks(steps: readonly ShowQueueStep[]): Promise<void> {
    const { generation, materials } = queues.now()
    const decks = new Set(steps.flatMap(({ materialId }) => materials.get(materialId ?? '') ?? []).filter(isLiveSlideShow))
    for (const { id: materialId } of decks) {
      if (generation !== queues.now().generation || runner.snapshot().state === 'idle') return
      const command = createPresentationOpenCommand({ ...stamp(), materialId, ahead: true })
      await bridge.presentationCommands.handle(command).catch(() => undefined)
    }
  }

  /* ------------------------------------------------------------ edits */

  function changeQueue(queueId: string, change: Partial<ShowQueue>, step?: string): void {
    save(changeShowQueue(queues.now().collection, queueId, change), step)
  }

  function changeSteps(change: (steps: readonly ShowQueueStep[]) => readonly ShowQueueStep[], step?: string): void {
    const { collection, queue } = queues.now()
    changeQueue(collection.selectedQueueId, { steps: change(queue?.steps ?? []) }, step)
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
    changeSteps((steps) => [...steps, step], step.id)
  }

  function removeStep(): void {
    const { step } = queues.now()
    changeSteps((steps) => steps.filter(({ id }) => id !== step?.id))
  }

  async function removeQueue(queue: ShowQueue): Promise<void> {
    if (removing) return
    removing = true
    const { generation, collection } = queues.now()
    try {
      const question = `Удалить очередь «${queueName(collection, queue)}» вместе с её шагами?`
      const accepted = await confirmStudioAction(document, question, {
        title: 'Удаление очереди',
        acceptLabel: 'Удалить',
        danger: true,
      })
      if (accepted !== true || generation !== queues.now().generation || view.pane.hidden || !canEdit()) return
      const next = removeShowQueue(queues.now().collection, queue.id, idFactory)
      save(next, firstStep(next))
      await queues.saving()
      drawing.now()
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
        if (canEdit() && color !== queue.color) changeQueue(queue.id, { color })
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
            drawing.now()
            view.focus('rename')
          }),
        },
        {
          label: 'Копировать очередь',
          disabled: queues.now().collection.queues.length >= MAX_SHOW_QUEUES,
          act: inEdit(() => {
            const next = copyShowQueue(queues.now().collection, queue.id, idFactory)
            save(next, firstStep(next))
          }),
        },
        { label: 'Удалить очередь', danger: true, act: inEdit(() => removeQueue(queue)) },
      ],
    })
  }

  function endRename(): void {
    const queueId = renaming
    renaming = undefined
    drawing.now()
    if (queueId !== undefined) view.focus(queueId)
  }

  /* ------------------------------------------------------------ the pane */

  const view = createShowQueueView(document, {
    start: onceSaved(start),
    next: () => void runner.next(),
    stop: () => void runner.stop(),
    selectQueue: onceSaved((selectedQueueId) => {
      const { collection } = queues.now()
      if (selectedQueueId === collection.selectedQueueId) return
      renaming = undefined
      const next = { ...collection, selectedQueueId }
      save(next, firstStep(next))
    }),
    addQueue: onceSaved(() => save(addShowQueue(queues.now().collection, idFactory()))),
    moveQueue: (from, to) => save(moveShowQueue(queues.now().collection, from, to)),
    openMenu,
    rename(title) {
      const { collection } = queues.now()
      const queue = collection.queues.find(({ id }) => id === renaming)
      endRename()
      if (queue && queueName(collection, queue) !== title) changeQueue(queue.id, { title })
    },
    endRename,
    selectStep(stepId) {
      queues.chooseStep(stepId)
      drawing.ask()
    },
    runStep: onceSaved(() => {
      const { collection, step } = queues.now()
      if (step) void runner.runOne(collection.selectedQueueId, step.id)
    }),
    moveStep: onceSaved((from, to) => changeSteps((steps) => withMoved(steps, from, to))),
    canMove: () => canEdit() && !drawing.isWaiting(),
    removeStep: onceSaved(removeStep),
    addStep: onceSaved(addStep),
    changeStep: onceSaved((patch) => {
      const { step } = queues.now()
      changeSteps((steps) => steps.map((one) => (one.id === step?.id ? { ...one, ...patch } : one)))
    }),
    follow: onceSaved((nextQueueId) => changeQueue(queues.now().collection.selectedQueueId, { nextQueueId })),
  })
  const drawing = createPatientDrawing(view.pane, draw, ended.signal)

  function draw(): void {
    if (ended.signal.aborted) return
    const run = runner.snapshot()
    const { collection, materials, queue, step, isRestoring, canSave, trouble } = queues.now()
    if (run.busy || run.state === 'running' || isRestoring) renaming = undefined
    // Controllers press its buttons whichever pane is open.
    const drawShown = view.pane.hidden ? view.drawToolbar : view.draw
    drawShown({
      collection,
      materials,
      queue,
      step,
      run,
      overlays: overlays?.slots() ?? [],
      canSelect: canSave,
      canEdit: canEdit(),
      renaming: collection.queues.find(({ id }) => id === renaming),
      status: trouble || run.message || STATUS[run.state] || bookmark.interruption(),
    })
  }

  /* ------------------------------------------------------------ events */

  function followProject({ projectId, workspace }: ProjectDocument, { isOther, before }: ProjectChange): void {
    const { generation, collection, materials, isRestoring } = queues.now()
    if (isOther || before.selectedQueueId !== collection.selectedQueueId) renaming = undefined
    if (isOther) {
      drawing.forgetTyped()
      program = workspace.scene.programMaterialId
      void runner.reset(collection.queues)
      bookmark.openProject(projectId)
    } else if (JSON.stringify(before.queues) !== JSON.stringify(collection.queues)) runner.setQueues(collection.queues)
    const shown = [...materials.values()].map(({ id, kind, name, settings }) => [
      id,
      kind,
      name,
      settings['loop'],
      settings['pingPong'],
    ])
    const next = JSON.stringify([projectId, generation, collection, shown, isRestoring])
    if (next === look) return
    look = next
    drawing.ask()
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
    const next = JSON.stringify(
      overlays?.slots().map((one) => one && ['title', 'text', 'sourceAvailable'].map((name) => ownField(one, name))),
    )
    if (next === shownOverlays) return
    shownOverlays = next
    drawing.ask()
  }

  pageElement(document, '#lowerWorkspace').append(view.pane)
  const endings = [
    navigation.register('queue', {
      pane: view.pane,
      button: document.querySelector<HTMLButtonElement>('#showQueueModeBtn'),
      onEnter: drawing.now,
      onLeave: () => (renaming = undefined),
    }),
    bridge.projectEvents.subscribe(queues.follow),
    bridge.sceneEvents.subscribe(followScene),
    bridge.videoEvents.subscribe(followEnd),
    bridge.audioMaterialEvents.subscribe(followEnd),
    ...(overlays ? [overlays.subscribe(followOverlays)] : []),
  ]

  return Object.freeze({
    /** A save of the project takes the last edit along. */
    async flush(): Promise<void> {
      while (queues.saving()) await queues.saving()
    },
    async dispose(): Promise<void> {
      for (const end of endings) end()
      ended.abort()
      view.endDrag()
      bookmark.dispose()
      await runner.dispose()
      bookmark.clear()
      view.pane.remove()
    },
  })
}

export type ShowQueueWorkspace = ReturnType<typeof createShowQueueWorkspace>
