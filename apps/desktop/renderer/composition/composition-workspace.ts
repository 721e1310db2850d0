import { createPacedTask } from '#application/core/paced-task.ts'
import { capturesEntry, type CaptureSourceEntry } from '#contracts/capture/capture-source.ts'
import {
  COMPOSITION_COPY,
  COMPOSITION_REMOVE,
  COMPOSITION_SAVE,
  type CompositionCommand,
} from '#contracts/composition/composition-command.ts'
import { normalizeComposition } from '#contracts/composition/composition.ts'
import { editableCompositionLayers } from '#contracts/composition/composition-layers.ts'
import { errorMessage } from '#contracts/core/coded-error.ts'
import type { DomainEvent } from '#contracts/core/envelopes.ts'
import { isFilledText, isRecord, ownField } from '#contracts/core/shape.ts'
import { createCaptureAddCommand } from '#contracts/material/capture-command.ts'
import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import { isEmptyCrop, readVisualCrop } from '#domain/presentation/visual-crop.ts'
import type { StudioBridge } from '../../preload/studio-bridge.ts'
import { closeContextMenu, openContextMenu } from '../toolkit/context-menu.ts'
import { element } from '../toolkit/element.ts'
import { pageElement } from '../toolkit/page-element.ts'
import { confirmStudioAction } from '../toolkit/studio-dialog.ts'
import type { StudioWorkspaceNavigation } from '../toolkit/studio-workspace-navigation.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'
import { openColorMenu } from '../toolkit/workspace-color-palette.ts'
import {
  compositionDraftPayload,
  createCompositionDraft,
  hasLayerSound,
  isEmptyDraft,
  type CompositionDraft,
  type UnsavedDraft,
} from './composition-draft.ts'
import { createCompositionEditor } from './composition-editor.ts'
import { createCompositionLibrary, type CompositionKey } from './composition-library.ts'
import { invalidFieldMessage } from '../toolkit/invalid-field-message.ts'

export interface CompositionWorkspaceOptions {
  readonly document: Document
  readonly bridge: Pick<StudioBridge, 'projectEvents' | 'compositionCommands' | 'captureCommands'>
  readonly navigation: StudioWorkspaceNavigation
  /** Absent, only materials of the project can be chosen for a layer. */
  readonly captures?: { listWorkspaceSources(): Promise<readonly CaptureSourceEntry[]> } | undefined
  /** Hears of every change of the drafts that would be lost with the page; null for none. */
  readonly keepDrafts?: (drafts: readonly UnsavedDraft[] | null) => void
  readonly idFactory: () => string
  readonly now: () => string
}

interface ProjectNews extends DomainEvent {
  readonly project?: ProjectDocument
}

const UNSAVED = 'Есть несохранённые изменения.'
const COPIED = { name: 'Композиция скопирована.', failed: 'Композиция не скопирована.' }

const isComposition = (material: Material | undefined): material is Material => material?.kind === 'composition'
const contentOf = ({ name, composition }: CompositionDraft): string => JSON.stringify([name, composition])

/** What of the materials the layers of a composition show or offer. */
const signatureOf = ({ workspace }: ProjectDocument): string =>
  JSON.stringify(
    workspace.materials.map((material) => {
      const { id, kind, name, composition } = material
      const shown = composition && editableCompositionLayers(composition).map(({ materialId }) => materialId)
      return [id, kind, name, hasLayerSound(material), shown]
    }),
  )

/**
 * The pane in which pictures are composed of several materials. What the operator changes stays a draft until he saves it, the
 * project or everything; only then does the program follow.
 */
export function createCompositionWorkspace(options: CompositionWorkspaceOptions) {
  const { document, bridge, navigation, captures, keepDrafts = () => {}, idFactory, now } = options
  const drafts = new Map<CompositionKey, CompositionDraft>()
  const ended = new AbortController()
  let current: CompositionKey | undefined
  let project: ProjectDocument | undefined
  let materials: ReadonlyMap<string, Material> = new Map()
  let signature = ''
  /** One save or copy at a time. */
  let pending: Promise<string | null> | undefined
  let isLocked = false
  /** Rises with every project that opens: what was asked for in one must not reach the next. */
  let epoch = 0
  let sources: readonly CaptureSourceEntry[] = []
  let refreshes = 0
  let isRefreshing = false

  const isBusy = () => pending !== undefined || isLocked
  const currentDraft = () => (current === undefined ? undefined : drafts.get(current))
  const compositionOf = (key: CompositionKey) => {
    const material = materials.get(key ?? '')
    return isComposition(material) ? material : undefined
  }

  /** Answers a question for later: whether this is still the same project, and the pane still there. */
  function stillHere(): () => boolean {
    const own = epoch
    return () => own === epoch && !ended.signal.aborted
  }

  /* ------------------------------------------------------------ status */

  const status = element(document, 'p', { class: 'composition-status', role: 'status' })

  function tell(text: string, isError = false): void {
    status.textContent = text
    status.classList.toggle('is-error', isError)
  }

  const fail = (error: unknown) => tell(userFacingError(error), true)

  /** For what the operator starts himself: a failure is told in the pane. */
  function started<Values extends unknown[]>(act: (...values: Values) => Promise<unknown>): (...values: Values) => void {
    return (...values) => {
      const isHere = stillHere()
      act(...values).catch((error: unknown) => {
        if (isHere()) fail(error)
      })
    }
  }

  /* ------------------------------------------------------------ drafts */

  const unsavedDrafts = () => [...drafts.values()].filter((draft) => draft.dirty && !(draft.id === null && isEmptyDraft(draft)))

  let keptDrafts = 'null'
  const keeping = createPacedTask(() => {
    const unsaved = unsavedDrafts().map(({ id, name, composition }): UnsavedDraft => ({ id, name, composition }))
    const kept = unsaved.length > 0 ? unsaved : null
    const content = JSON.stringify(kept)
    if (content === keptDrafts) return
    keptDrafts = content
    keepDrafts(kept)
  }, 500)

  function draftOf(key: CompositionKey): CompositionDraft | undefined {
    const present = drafts.get(key)
    const material = compositionOf(key)
    if (present || !material) return present
    const draft = createCompositionDraft(material)
    drafts.set(key, draft)
    return draft
  }

  /** The first edit is told, and the one that may have mended what was wrong. */
  function markEdited(draft: CompositionDraft, says?: string): void {
    if (says !== undefined || !draft.dirty || status.classList.contains('is-error')) tell(says ?? UNSAVED)
    draft.dirty = true
    keeping.ask()
  }

  function edit(key: CompositionKey): void {
    if (isBusy() || !project) return
    closeContextMenu(document)
    library.endRename()
    const count = [...materials.values()].filter(isComposition).length
    const draft = draftOf(key) ?? (key === null ? createCompositionDraft(null, `Композиция ${count + 1}`) : undefined)
    if (!draft) return
    drafts.set(key, draft)
    show(key)
    tell('')
  }

  /** Opens a composition, or none. */
  function show(key: CompositionKey | undefined): void {
    const isOther = key !== current
    current = key
    drawPane()
    if (isOther) editor.reset()
    else editor.draw()
  }

  /* ------------------------------------------------------------ commands */

  /** The result of a command, which has what it must have. */
  async function send(command: Pick<CompositionCommand, 'type' | 'payload'>, needed: readonly string[], otherwise: string) {
    const result: unknown = await bridge.compositionCommands.handle({ ...command, commandId: idFactory(), createdAt: now() })
    const isDone = ownField(result, 'ok') === true && needed.every((field) => Boolean(ownField(result, field)))
    if (isDone && isRecord(result)) return result
    const message = ownField(ownField(result, 'error'), 'message')
    throw new Error(isFilledText(message) ? message : otherwise)
  }

  function checkFields(draft: CompositionDraft): void {
    const invalid = draft === currentDraft() ? editor.invalidField() : undefined
    if (invalid) throw new Error(invalidFieldMessage(invalid))
  }

  function checkContent({ name, composition }: CompositionDraft): void {
    if (name.trim() === '') throw new Error('Введите название композиции.')
    const hidden = editableCompositionLayers(composition).findIndex(({ crop }) => isEmptyCrop(readVisualCrop({ crop })))
    if (hidden !== -1) throw new Error(`Обрезка слоя ${hidden + 1} должна оставлять часть изображения.`)
  }

  function run(work: () => Promise<string | null>): Promise<string | null> {
    const own = work().finally(() => {
      pending = undefined
      drawAvailability()
    })
    pending = own
    drawAvailability()
    return own
  }

  /** A draft that was stored goes on under its id. It stays unsaved only when it was edited meanwhile. */
  function settle(key: CompositionKey, draft: CompositionDraft, id: string, content: string): void {
    draft.id = id
    draft.dirty = contentOf(draft) !== content
    drafts.delete(key)
    drafts.set(id, draft)
    if (current === key) current = id
  }

  async function save(draft: CompositionDraft | undefined): Promise<string | null> {
    if (!draft || !project) return null
    if (pending) return pending
    checkFields(draft)
    if (!draft.dirty && draft.id !== null) return draft.id
    const { projectId } = project
    const isHere = stillHere()
    return run(async () => {
      checkContent(draft)
      const payload = compositionDraftPayload(draft, projectId, materials)
      const [key, content] = [draft.id, contentOf(draft)]
      const result = await send({ type: COMPOSITION_SAVE, payload }, ['materialId'], 'Композиция не сохранена.')
      if (!isHere()) return null
      const id = String(result['materialId'])
      settle(key, draft, id, content)
      drawPane()
      const isOnAir = project?.workspace.scene.programMaterialId === id
      tell(draft.dirty ? UNSAVED : isOnAir ? 'Изменения применены в Program.' : 'Композиция сохранена.')
      return id
    })
  }

  async function duplicate(key: CompositionKey): Promise<void> {
    const material = compositionOf(key)
    const source = drafts.get(key) ?? (material && createCompositionDraft(material))
    if (isBusy() || !project || !source) return
    checkFields(source)
    const { projectId } = project
    const isHere = stillHere()
    await run(async () => {
      checkContent(source)
      const payload = compositionDraftPayload(source, projectId, materials)
      const content = contentOf(source)
      const needed = key === null ? ['material', 'originalMaterialId'] : ['material']
      const result = await send({ type: COMPOSITION_COPY, payload }, needed, COPIED.failed)
      if (!isHere()) return null
      if (key === null) settle(key, source, String(result['originalMaterialId']), content)
      const copy = createCompositionDraft(result['material'] as Material)
      drafts.set(copy.id, copy)
      show(copy.id)
      tell(COPIED.name)
      return copy.id
    })
    if (isHere() && current !== undefined) library.focus(current)
  }

  /** Nothing else can be begun until it has ended. */
  async function locked<Result>(work: () => Promise<Result>): Promise<Result> {
    isLocked = true
    drawAvailability()
    try {
      return await work()
    } finally {
      isLocked = false
      drawAvailability()
    }
  }

  async function remove(key: CompositionKey): Promise<void> {
    const name = drafts.get(key)?.name ?? compositionOf(key)?.name
    if (isBusy() || !project || name === undefined) return
    const { projectId } = project
    const isHere = stillHere()
    await locked(async () => {
      const accepted = await confirmStudioAction(document, `Удалить композицию «${name}»?`, {
        title: 'Удаление композиции',
        acceptLabel: 'Удалить',
        danger: true,
      })
      if (accepted !== true || !isHere()) return
      if (key === null) {
        drafts.delete(key)
        show(current === key ? undefined : current)
      } else {
        if (!compositionOf(key)) return
        await send({ type: COMPOSITION_REMOVE, payload: { materialId: key, projectId } }, [], 'Композиция не удалена.')
        if (!isHere()) return
      }
      tell('Композиция удалена.')
    })
  }

  /* ------------------------------------------------------------ library */

  function setColor(key: CompositionKey, color: string | null): void {
    const draft = isBusy() ? undefined : draftOf(key)
    if (!draft || (draft.composition.color ?? null) === color) return
    const { color: _, ...uncoloured } = draft.composition
    draft.composition = color === null ? uncoloured : { ...uncoloured, color }
    markEdited(draft, UNSAVED)
    drawPane()
  }

  function rename(key: CompositionKey, name: string): void {
    if (isBusy()) return
    const draft = draftOf(key)
    if (draft && draft.name !== name) {
      draft.name = name
      markEdited(draft, UNSAVED)
      drawPane()
    }
    library.endRename()
  }

  const library = createCompositionLibrary(document, {
    open: edit,
    rename,
    refuse: (reason) => tell(reason, true),
    openMenu(key, at) {
      if (isBusy()) return
      const present = drafts.get(key) ?? compositionOf(key)
      if (!present) return
      openContextMenu(document, {
        at,
        items: [
          {
            label: 'Присвоить цвет',
            act: () =>
              openColorMenu(document, {
                selected: present.composition?.color ?? null,
                dataKey: 'compositionColor',
                at,
                onChoose: (color) => setColor(key, color),
                onClose: () => library.focus(key),
              }),
          },
          { label: 'Переименовать композицию', act: () => library.startRename(key, present.name) },
          { label: 'Копировать композицию', act: () => started(duplicate)(key) },
          { label: 'Удалить композицию', danger: true, act: () => started(remove)(key) },
        ],
      })
    },
  })

  /* ------------------------------------------------------------ live sources */

  async function refreshSources(): Promise<void> {
    if (!captures) return
    const own = (refreshes += 1)
    const isLatest = () => own === refreshes && !ended.signal.aborted
    isRefreshing = true
    drawAvailability()
    try {
      const found = await captures.listWorkspaceSources()
      if (isLatest()) sources = [...new Map(found.filter(({ id }) => id).map((source) => [source.id, source])).values()]
    } catch (error) {
      if (isLatest()) fail(error)
    } finally {
      if (isLatest()) {
        isRefreshing = false
        drawAvailability()
      }
    }
  }

  async function toMaterial(sourceId: string): Promise<string | undefined> {
    const source = sources.find(({ id }) => id === sourceId)
    if (!source) throw new Error('Источник недоступен. Обновите список.')
    const known = [...materials.values()].find((one) => one.kind === 'capture' && capturesEntry(one, source))
    if (known) return known.id
    const isHere = stillHere()
    return locked(async () => {
      const command = createCaptureAddCommand({ commandId: idFactory(), createdAt: now(), source })
      const result: unknown = await bridge.captureCommands.handle(command)
      if (!isHere()) return undefined
      const materialId = ownField(result, 'materialId')
      if (isFilledText(materialId)) return materialId
      throw new Error(errorMessage(ownField(result, 'error')) || 'Источник не добавлен.')
    })
  }

  /* ------------------------------------------------------------ drawing */

  const editor = createCompositionEditor({
    document,
    idFactory,
    draft: currentDraft,
    materials: () => materials,
    onEdit(composition, says) {
      const draft = currentDraft()
      if (!draft) return
      draft.composition = composition
      markEdited(draft, says)
    },
    onSave: started(() => save(currentDraft())),
    isBusy,
    isLocked: () => isLocked,
    hasProject: () => project !== undefined,
    tell,
    fail,
    ...(captures && {
      sources: {
        list: () => sources.map(({ id, name }) => ({ value: id, name })),
        isRefreshing: () => isRefreshing,
        refresh: () => void refreshSources(),
        toMaterial,
      },
    }),
  })

  const note = element(document, 'p', { class: 'empty-place' }, 'Создайте композицию или выберите её в списке.')
  const pane = element(
    document,
    'section',
    { id: 'compositionWorkspacePane', class: 'module composition-pane', 'aria-label': 'Композиции', hidden: true },
    library.root,
    note,
    editor.root,
    status,
  )

  function drawPane(): void {
    const saved = [...materials.values()].filter(isComposition).map(({ id }) => id)
    const entries = [...saved, ...(drafts.has(null) ? [null] : [])].map((key) => {
      const { name = '', composition } = drafts.get(key) ?? compositionOf(key) ?? {}
      return { key, name, color: composition?.color }
    })
    library.paint(entries, current, project !== undefined && !isBusy())
    keeping.ask()
    const isOpen = currentDraft() !== undefined
    editor.root.hidden = !isOpen
    note.hidden = isOpen
  }

  function drawAvailability(): void {
    if (ended.signal.aborted) return
    editor.drawStack()
    drawPane()
  }

  /* ------------------------------------------------------------ events */

  function follow({ type, project: next }: ProjectNews): void {
    if (!next) return
    const isOther = type === 'project-shell.activated.v1' || next.projectId !== project?.projectId
    project = next
    materials = new Map(next.workspace.materials.map((material) => [material.id, material]))
    const look = signatureOf(next)
    const isChanged = look !== signature
    signature = look
    if (isOther) {
      epoch += 1
      drafts.clear()
      closeContextMenu(document)
      library.endRename()
      tell('')
      show(undefined)
    } else if (isChanged) {
      for (const key of drafts.keys()) if (key !== null && !compositionOf(key)) drafts.delete(key)
      if (current !== undefined && !drafts.has(current)) show(undefined)
      else editor.draw()
    }
    drawAvailability()
  }

  /** Shows the pane, then does what was asked for, if the project is still the same. */
  async function inPane(act: () => unknown): Promise<void> {
    const isHere = stillHere()
    await navigation.show('composition')
    if (isHere()) await act()
  }

  const { signal } = ended
  const onCard = (name: string, act: (materialId: string) => unknown) =>
    document.addEventListener(
      name,
      (event) => {
        const materialId = ownField((event as CustomEvent<unknown>).detail, 'materialId')
        if (isFilledText(materialId) && compositionOf(materialId)) started(inPane)(() => act(materialId))
      },
      { signal },
    )
  onCard('lyr-composition-edit', edit)
  onCard('lyr-composition-copy', duplicate)
  pageElement(document, '#compositionAdd').addEventListener('click', () => started(inPane)(() => edit(null)), { signal })
  pageElement(document, '#lowerWorkspace').append(pane)
  const endings = [
    navigation.register('composition', {
      pane,
      button: document.querySelector<HTMLButtonElement>('#compositionModeBtn'),
      onEnter() {
        editor.draw()
        if (sources.length === 0) void refreshSources()
      },
      onLeave() {
        closeContextMenu(document)
        library.endRename()
        editor.rest()
      },
    }),
    bridge.projectEvents.subscribe(follow),
  ]
  drawAvailability()

  return Object.freeze({
    /** Saves every composition that would lose something, and fails with those that can't be saved. */
    async flush(): Promise<void> {
      await pending?.catch(() => {})
      const refused: Error[] = []
      for (const draft of unsavedDrafts())
        await save(draft).catch((error: unknown) =>
          refused.push(new Error(`Композиция «${draft.name}» не сохранена. ${userFacingError(error)}`)),
        )
      if (refused.length > 0) throw new AggregateError(refused)
    },
    /** Takes drafts up that an earlier page had to leave. Those of compositions that are gone are dropped. */
    resumeDrafts(left: readonly UnsavedDraft[]): void {
      for (const { id, name, composition } of left)
        if (id === null || compositionOf(id))
          drafts.set(id, { id, name, dirty: true, composition: normalizeComposition(composition) })
      // Also when none is left: whoever kept them hears of that.
      keptDrafts = ''
      drawAvailability()
    },
    dispose(): void {
      keeping.dispose()
      ended.abort()
      for (const end of endings) end()
      editor.dispose()
      pane.remove()
    },
  })
}

export type CompositionWorkspace = ReturnType<typeof createCompositionWorkspace>
