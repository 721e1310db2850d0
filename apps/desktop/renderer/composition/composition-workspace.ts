import { capturesEntry, type CaptureSourceEntry } from '#contracts/capture/capture-source.ts'
import { normalizeComposition } from '#contracts/composition/composition.ts'
import { errorMessage } from '#contracts/core/coded-error.ts'
import type { DomainEvent } from '#contracts/core/envelopes.ts'
import { isFilledText, ownField } from '#contracts/core/shape.ts'
import { createCaptureAddCommand } from '#contracts/material/capture-command.ts'
import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import type { StudioBridge } from '../../preload/studio-bridge.ts'
import { closeContextMenu, openContextMenu } from '../toolkit/context-menu.ts'
import { element } from '../toolkit/element.ts'
import { invalidFieldMessage } from '../toolkit/invalid-field-message.ts'
import { pageElement } from '../toolkit/page-element.ts'
import { confirmStudioAction } from '../toolkit/studio-dialog.ts'
import type { StudioWorkspaceNavigation } from '../toolkit/studio-workspace-navigation.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'
import { openColorMenu } from '../toolkit/workspace-color-palette.ts'
import { createCompositionCommands } from './composition-commands.ts'
import {
  compositionDraftPayload,
  createCompositionDraft,
  isEmptyDraft,
  type CompositionDraft,
  type UnsavedDraft,
} from './composition-draft.ts'
import { createCompositionEditor } from './composition-editor.ts'
import { createCompositionLibrary, type CompositionKey } from './composition-library.ts'
import { createKeptDrafts } from './kept-drafts.ts'
import { createLiveSources } from './live-sources.ts'
import { createProjectCompositions } from './project-compositions.ts'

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

const contentOf = ({ name, composition }: CompositionDraft): string => JSON.stringify([name, composition])

/**
 * The pane in which pictures are composed of several materials. What the operator changes stays a draft until he saves it, the
 * project or everything; only then does the program follow.
 */
export function createCompositionWorkspace(options: CompositionWorkspaceOptions) {
  const { document, bridge, navigation, captures, keepDrafts = () => {}, idFactory, now } = options
  const drafts = new Map<CompositionKey, CompositionDraft>()
  const ended = new AbortController()
  const opened = createProjectCompositions(ended.signal)
  const commands = createCompositionCommands({ port: bridge.compositionCommands, idFactory, now })
  let current: CompositionKey | undefined
  /** One save or copy at a time. */
  let pending: Promise<string | null> | undefined
  let isLocked = false

  const isBusy = () => pending !== undefined || isLocked
  const currentDraft = () => (current === undefined ? undefined : drafts.get(current))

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
      const isHere = opened.stillHere()
      act(...values).catch((error: unknown) => {
        if (isHere()) fail(error)
      })
    }
  }

  /* ------------------------------------------------------------ drafts */

  const unsavedDrafts = () => [...drafts.values()].filter((draft) => draft.dirty && !(draft.id === null && isEmptyDraft(draft)))
  const kept = createKeptDrafts(unsavedDrafts, keepDrafts)

  function draftOf(key: CompositionKey): CompositionDraft | undefined {
    const present = drafts.get(key)
    const material = opened.find(key)
    if (present || !material) return present
    const draft = createCompositionDraft(material)
    drafts.set(key, draft)
    return draft
  }

  /** The first edit is told, and the one that may have mended what was wrong. */
  function markEdited(draft: CompositionDraft, says?: string): void {
    if (says !== undefined || !draft.dirty || status.classList.contains('is-error')) tell(says ?? UNSAVED)
    draft.dirty = true
    kept.look()
  }

  function edit(key: CompositionKey): void {
    if (isBusy() || !opened.project()) return
    closeContextMenu(document)
    library.endRename()
    const number = opened.compositions().length + 1
    const draft = draftOf(key) ?? (key === null ? createCompositionDraft(null, `Композиция ${number}`) : undefined)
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

  function checkFields(draft: CompositionDraft): void {
    const invalid = draft === currentDraft() ? editor.invalidField() : undefined
    if (invalid) throw new Error(invalidFieldMessage(invalid))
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
    const project = opened.project()
    if (!draft || !project) return null
    if (pending) return pending
    checkFields(draft)
    if (!draft.dirty && draft.id !== null) return draft.id
    const isHere = opened.stillHere()
    return run(async () => {
      const payload = compositionDraftPayload(draft, project.projectId, opened.materials())
      const [key, content] = [draft.id, contentOf(draft)]
      const result = await commands.save(payload)
      if (!isHere()) return null
      const id = String(result['materialId'])
      settle(key, draft, id, content)
      drawPane()
      const isOnAir = opened.project()?.workspace.scene.programMaterialId === id
      tell(draft.dirty ? UNSAVED : isOnAir ? 'Изменения применены в Program.' : 'Композиция сохранена.')
      return id
    })
  }

  async function duplicate(key: CompositionKey): Promise<void> {
    const material = opened.find(key)
    const source = drafts.get(key) ?? (material && createCompositionDraft(material))
    const project = opened.project()
    if (isBusy() || !project || !source) return
    checkFields(source)
    const isHere = opened.stillHere()
    await run(async () => {
      const payload = compositionDraftPayload(source, project.projectId, opened.materials())
      const content = contentOf(source)
      const result = await commands.copy(payload)
      if (!isHere()) return null
      if (key === null) settle(key, source, String(result['originalMaterialId']), content)
      const copy = createCompositionDraft(result['material'] as Material)
      drafts.set(copy.id, copy)
      show(copy.id)
      tell('Композиция скопирована.')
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
    const name = drafts.get(key)?.name ?? opened.find(key)?.name
    const project = opened.project()
    if (isBusy() || !project || name === undefined) return
    const isHere = opened.stillHere()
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
        if (!opened.find(key)) return
        await commands.remove(key, project.projectId)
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
      const present = drafts.get(key) ?? opened.find(key)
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

  const sources =
    captures &&
    createLiveSources({
      listSources: () => captures.listWorkspaceSources(),
      onChange: drawAvailability,
      onError: fail,
      signal: ended.signal,
    })

  async function toMaterial(sourceId: string): Promise<string | undefined> {
    const source = sources?.all().find(({ id }) => id === sourceId)
    if (!source) throw new Error('Источник недоступен. Обновите список.')
    const known = [...opened.materials().values()].find((one) => one.kind === 'capture' && capturesEntry(one, source))
    if (known) return known.id
    const isHere = opened.stillHere()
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
    materials: opened.materials,
    onEdit(composition, says) {
      const draft = currentDraft()
      if (!draft) return
      draft.composition = composition
      markEdited(draft, says)
    },
    onSave: started(() => save(currentDraft())),
    isBusy,
    isLocked: () => isLocked,
    hasProject: () => opened.project() !== undefined,
    tell,
    fail,
    ...(sources && {
      sources: {
        list: () => sources.all().map(({ id, name }) => ({ value: id, name })),
        isRefreshing: sources.isRefreshing,
        refresh: () => void sources.refresh(),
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
    const saved = opened.compositions().map(({ id }) => id)
    const entries = [...saved, ...(drafts.has(null) ? [null] : [])].map((key) => {
      const { name = '', composition } = drafts.get(key) ?? opened.find(key) ?? {}
      return { key, name, color: composition?.color }
    })
    library.paint(entries, current, opened.project() !== undefined && !isBusy())
    kept.look()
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

  function follow({ type, project }: ProjectNews): void {
    if (!project) return
    const changed = opened.take(type, project)
    if (changed === 'project') {
      drafts.clear()
      closeContextMenu(document)
      library.endRename()
      tell('')
      show(undefined)
    } else if (changed === 'materials') {
      for (const key of drafts.keys()) if (key !== null && !opened.find(key)) drafts.delete(key)
      if (current !== undefined && !drafts.has(current)) show(undefined)
      else editor.draw()
    }
    drawAvailability()
  }

  /** Shows the pane, then does what was asked for, if the project is still the same. */
  async function inPane(act: () => unknown): Promise<void> {
    const isHere = opened.stillHere()
    await navigation.show('composition')
    if (isHere()) await act()
  }

  const { signal } = ended
  const onCard = (name: string, act: (materialId: string) => unknown) =>
    document.addEventListener(
      name,
      (event) => {
        const materialId = ownField((event as CustomEvent<unknown>).detail, 'materialId')
        if (isFilledText(materialId) && opened.find(materialId)) started(inPane)(() => act(materialId))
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
        if (sources?.all().length === 0) void sources.refresh()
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
        if (id === null || opened.find(id))
          drafts.set(id, { id, name, dirty: true, composition: normalizeComposition(composition) })
      // Also when none is left: whoever kept them hears of that.
      kept.tellAgain()
      drawAvailability()
    },
    dispose(): void {
      kept.dispose()
      ended.abort()
      for (const end of endings) end()
      editor.dispose()
      pane.remove()
    },
  })
}

export type CompositionWorkspace = ReturnType<typeof createCompositionWorkspace>
