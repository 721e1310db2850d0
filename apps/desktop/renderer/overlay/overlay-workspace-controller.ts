import { isKeyOf } from '#contracts/core/command-table.ts'
import { ownField, type PlainRecord } from '#contracts/core/shape.ts'
import { toNumber } from '#contracts/core/to-number.ts'
import { isVisualOverlay, normalizeOverlayDefinition, OVERLAY_SLOT_COUNT } from '#contracts/overlay/overlay-definition.ts'
import { overlayFrameScalePatch } from '#contracts/overlay/overlay-frame-scale.ts'
import { subscribeMaterialThumbnail } from '../material/material-thumbnails.ts'
import { applyMidiRange } from '../midi/apply-midi-range.ts'
import { MIDI_OVERLAY_FIELDS } from '../midi/midi-setting-fields.ts'
import { element, setControlActive, setControlTitle } from '../toolkit/element.ts'
import { OVERLAY_SETTINGS_TABS, type OverlayField, type OverlaySettingsTab } from './overlay-controls.ts'
import { bindOverlayDrag } from './overlay-drag.ts'
import type { OverlayEditorSlot, OverlayStore } from './overlay-editor-model.ts'
import { createOverlayEditorView, type OverlayEditorAction } from './overlay-editor-view.ts'
import { createOverlaySlotList } from './overlay-slot-list.ts'
import { scrollEditorByWheel } from './scroll-editor-by-wheel.ts'

const NODES = [
  'overlayLayerList',
  'overlayEditor',
  'overlayWorkspace',
  'overlayGalleryToggleBtn',
  'overlayGalleryPanel',
  'overlayGalleryList',
  'overlayAddTextBtn',
  'overlayAddImageBtn',
  'overlayAddLowerThirdBtn',
  'overlayHideAllBtn',
  'overlayRestartVisibleBtn',
] as const

export interface OverlayAsset {
  readonly path: string
  readonly name: string
}

export interface OverlayWorkspaceOptions {
  readonly document: Document
  readonly store: OverlayStore
  readonly slotCount?: number
  /** First part of the studio commands that show, hide and restart a slot. */
  readonly commandNamespace?: string
  /** Width of the stage as a part of the preview's. */
  readonly stageWidthRatio?: number
  readonly previewPane?: HTMLElement | null
  /** Elements in place of those that the page has under these ids. */
  readonly nodes?: Partial<Record<(typeof NODES)[number], HTMLElement | null>>
  readonly openAsset?: (kind: 'image' | 'video') => Promise<OverlayAsset | null | undefined>
  readonly chooseCaptureSource?: (slot: number) => unknown
  readonly onError?: (error: unknown) => void
  readonly onSelectedSlotChange?: (slot: number, overlay: OverlayEditorSlot | null) => void
  /** Hears of every step of a change before it is stored. */
  readonly onTransientPatch?: (slot: number, patch: PlainRecord) => void
  readonly prepareGallery?: () => void
  /** False leaves the opening of the gallery to its owner. */
  readonly manageGallery?: boolean
  readonly galleryCardClass?: string
}

/** A row of quick changes is stored once, this long after the last of them. */
const QUIET_MS = 180
const MOST_LINES = 50
const PLACED: readonly string[] = ['x', 'y', 'width', 'height', 'scale']
/** Scaling goes on from where it began, unless one of these was changed in between. */
const ENDS_SCALING: readonly string[] = ['width', 'height', 'x', 'y', 'imageFit']
const CROPPED: readonly string[] = ['cropTop', 'cropRight', 'cropBottom', 'cropLeft']
const MIDI_FIELDS: readonly string[] = MIDI_OVERLAY_FIELDS.map(([field]) => field)

const clamp = (value: number, most: number): number => Math.min(most, Math.max(0, value))

/** What the text of a control means for its field; nothing while a number is still being typed. */
function readControl(control: HTMLElement, field: string): unknown {
  if (control instanceof HTMLInputElement && ['range', 'number'].includes(control.type))
    return Number.isNaN(control.valueAsNumber) ? undefined : control.valueAsNumber
  const { value } = control as HTMLSelectElement | HTMLTextAreaElement
  return field === 'loop' ? value === 'true' : value
}

/**
 * The editor of one set of overlays. It owns none of them: every change shows here at once, is told to the other pages while
 * it lasts, and goes to the store when the operator pauses.
 */
export function createOverlayWorkspaceController({
  document,
  store,
  slotCount = OVERLAY_SLOT_COUNT,
  commandNamespace = 'overlay',
  stageWidthRatio = 0.5,
  previewPane = document.getElementById('preview'),
  nodes: givenNodes = {},
  openAsset,
  chooseCaptureSource,
  onError = () => {},
  onSelectedSlotChange = () => {},
  onTransientPatch = () => {},
  prepareGallery = () => {},
  manageGallery = true,
  galleryCardClass = 'overlay-gallery-card',
}: OverlayWorkspaceOptions) {
  const window = document.defaultView
  // Null says that there is none: the page's own one belongs to the studio's overlays.
  const nodes = Object.fromEntries(
    NODES.map((id) => [id, givenNodes[id] === undefined ? document.getElementById(id) : givenNodes[id]]),
  )
  const { overlayLayerList: strip, overlayEditor: panel, overlayWorkspace: workspace, overlayGalleryPanel: gallery } = nodes
  if (!window || !strip || !panel) throw new Error('Overlay workspace markup is incomplete.')

  const view = createOverlayEditorView({ document, panel, commandNamespace, hasSources: chooseCaptureSource !== undefined })
  const list = createOverlaySlotList({ document, strip, gallery: nodes['overlayGalleryList'], galleryCardClass, slotCount })
  const bindings = new AbortController()
  const { signal } = bindings

  let selected = 1
  /** What the operator is changing, until he pauses. */
  let pending: { readonly slot: number; patch: PlainRecord; timer: ReturnType<typeof setTimeout> } | undefined
  /** The overlay as it was when a row of scale steps began: each step is worked out from it, so none adds up. */
  let scaleBase: OverlayEditorSlot | undefined
  let isChoosing = false
  let disposed = false

  const definitionAt = (slot: number): OverlayEditorSlot | null => store.getState().slots[slot - 1] ?? null

  /** The chosen overlay with what is being changed on it. */
  function draft(patch: PlainRecord = {}): OverlayEditorSlot | null {
    const stored = definitionAt(selected)
    if (!stored) return null
    const edits = { ...(pending?.slot === selected && pending.patch), ...patch }
    if (Object.keys(edits).length === 0) return stored
    return { ...stored, ...normalizeOverlayDefinition({ ...stored, ...edits }, selected) }
  }

  function paint(patch?: PlainRecord): void {
    const overlay = draft(patch)
    const { slots } = store.getState()
    list.paint(overlay ? slots.with(selected - 1, overlay) : slots, selected)
    view.paint(selected, overlay)
  }

  /* ------------------------------------------------------------ changing */

  function flushControlCommit(): void {
    if (!pending) return
    const { slot, patch, timer } = pending
    clearTimeout(timer)
    pending = undefined
    scaleBase = undefined
    store.update(slot, patch)
  }

  /** Shows a step of a change everywhere, and stores the change when no other step follows. */
  function scheduleControlCommit(patch: PlainRecord): void {
    if (pending && pending.slot !== selected) flushControlCommit()
    clearTimeout(pending?.timer)
    const timer = setTimeout(flushControlCommit, QUIET_MS)
    pending = { slot: selected, patch: { ...pending?.patch, ...patch }, timer }
    paint()
    onTransientPatch(selected, patch)
  }

  /** What else is being changed is on air already, and stays there. */
  function commit(patch: PlainRecord): void {
    scaleBase = undefined
    store.update(selected, { ...(pending?.slot === selected && pending.patch), ...patch })
  }

  function controlPatch(field: string, value: unknown): PlainRecord {
    if (ENDS_SCALING.includes(field)) scaleBase = undefined
    if (field === 'scale' && isVisualOverlay(definitionAt(selected))) {
      scaleBase ??= draft() ?? undefined
      return scaleBase ? { ...overlayFrameScalePatch(scaleBase, toNumber(value)) } : {}
    }
    if (CROPPED.includes(field)) return { [field]: clamp(toNumber(value), 100) }
    if (field === 'rotate') return { rotate: clamp(toNumber(value), 360) }
    return { [field]: value }
  }

  const isHeld = (field: string): boolean => PLACED.includes(field) && definitionAt(selected)?.locked === true

  function onInput({ target }: Event): void {
    const control = target instanceof HTMLElement ? target.closest<HTMLElement>('[data-overlay-field]') : null
    const field = control?.dataset['overlayField']
    if (!control || field === undefined || !definitionAt(selected)) return
    if (isHeld(field)) return paint()
    if (control instanceof HTMLTextAreaElement) {
      const lines = control.value.split('\n')
      if (lines.length > MOST_LINES) control.value = lines.slice(0, MOST_LINES).join('\n')
    }
    const typed = readControl(control, field)
    if (typed === undefined) return
    // Words that are taken away on air leave nothing there: an empty text would get the words that a new one has.
    const value = field === 'text' && typed === '' && definitionAt(selected)?.kind === 'text' ? ' ' : typed
    const patch = controlPatch(field, value)
    if (control instanceof HTMLInputElement && ['range', 'number'].includes(control.type)) scheduleControlCommit(patch)
    else commit(patch)
  }

  function toggleField(field: OverlayField, value: string | undefined): void {
    const overlay = draft()
    if (!overlay) return
    if (field === 'fontWeight') return commit({ fontWeight: overlay.fontWeight === 'bold' ? 'normal' : 'bold' })
    if (field === 'italic' || field === 'underline') return commit({ [field]: !overlay[field] })
    flushControlCommit()
    commit({ [field]: value === undefined ? overlay[field] !== true : Number(value) })
  }

  function fillFrame(): void {
    flushControlCommit()
    const overlay = definitionAt(selected)
    if (!overlay || overlay.locked) return
    const patch = { ...overlayFrameScalePatch(overlay, 100) }
    onTransientPatch(selected, patch)
    commit(patch)
  }

  /* ------------------------------------------------------------ choosing */

  function selectSlot(slot: unknown): void {
    drag.end()
    flushControlCommit()
    const wanted = Math.trunc(toNumber(slot))
    selected = Number.isFinite(wanted) ? Math.min(slotCount, Math.max(1, wanted)) : 1
    paint()
    onSelectedSlotChange(selected, definitionAt(selected))
  }

  function selectNew(overlay: OverlayEditorSlot | null): void {
    if (overlay) selectSlot(overlay.slot)
  }

  /** Its words are what the operator types next. */
  function addWords(kind: 'text' | 'lower-third'): void {
    const added = store.add(kind, selected)
    selectNew(added)
    if (!added) return
    const words = panel?.querySelector<HTMLTextAreaElement>('textarea[data-overlay-field="text"]')
    words?.focus()
    words?.select()
  }

  /** One file at a time. What was chosen for an overlay that changed meanwhile is dropped. */
  async function selectAsset(kind: 'image' | 'video', adds: boolean): Promise<void> {
    if (isChoosing || disposed || !openAsset) return
    isChoosing = true
    const slot = selected
    const before = definitionAt(slot)
    try {
      const asset = await openAsset(kind)
      if (!asset || disposed) return
      if (adds) return selectNew(store.add(kind, slot, asset))
      const now = definitionAt(slot)
      if (now && now.kind === kind && now.path === before?.path) store.update(slot, asset)
    } catch (error) {
      if (!disposed) onError(error)
    } finally {
      isChoosing = false
    }
  }

  async function selectSource(): Promise<void> {
    flushControlCommit()
    try {
      await chooseCaptureSource?.(selected)
    } catch (error) {
      if (!disposed) onError(error)
    }
  }

  const ACTIONS: Readonly<Record<OverlayEditorAction, () => unknown>> = {
    'full-frame': fillFrame,
    lock: () => commit({ locked: !definitionAt(selected)?.locked }),
    duplicate: () => selectNew(store.duplicate(selected)),
    remove: () => store.remove(selected),
    pick: () => selectAsset(definitionAt(selected)?.kind === 'video' ? 'video' : 'image', false),
    source: selectSource,
    show: () => store.show(selected),
    hide: () => store.hide(selected),
    restart: () => store.restartEffect(selected),
    toggle: () => store.toggle(selected),
  }
  const isAction = isKeyOf(ACTIONS)

  function onPanelClick({ target }: Event): void {
    const button = target instanceof Element ? target.closest('button') : null
    if (!button) return
    const { overlayAction, overlayField, overlayValue, overlayTab } = button.dataset
    if (isAction(overlayAction)) void ACTIONS[overlayAction]()
    else if (overlayField !== undefined) toggleField(overlayField as OverlayField, overlayValue)
    else if (overlayTab !== undefined) chooseTab(overlayTab as OverlaySettingsTab)
  }

  function chooseTab(tab: OverlaySettingsTab): void {
    flushControlCommit()
    view.chooseTab(tab)
  }

  function onTabKey(event: KeyboardEvent): void {
    const { target, key } = event
    const current = target instanceof HTMLElement ? target.dataset['overlayTab'] : undefined
    if (current === undefined) return
    const keys = OVERLAY_SETTINGS_TABS.map(([name]) => name)
    const place = keys.findIndex((name) => name === current)
    const steps: Readonly<Record<string, number>> = {
      ArrowLeft: place - 1 + keys.length,
      ArrowRight: place + 1,
      Home: 0,
      End: keys.length - 1,
    }
    const next = Object.hasOwn(steps, key) ? keys[(steps[key] ?? 0) % keys.length] : undefined
    if (!next) return
    event.preventDefault()
    chooseTab(next)
    panel?.querySelector<HTMLElement>(`[data-overlay-tab="${next}"]`)?.focus()
  }

  const drag = bindOverlayDrag({
    window,
    box: view.stage.box,
    surface: view.stage.surface,
    start() {
      flushControlCommit()
      const overlay = definitionAt(selected)
      return overlay && !overlay.locked ? { x: overlay.x, y: overlay.y } : undefined
    },
    onMove({ x, y }) {
      paint({ x, y })
      onTransientPatch(selected, { x, y })
    },
    onEnd({ x, y }) {
      onTransientPatch(selected, { x, y })
      commit({ x, y })
    },
  })

  /* ------------------------------------------------------------ gallery, commands, size */

  let isGalleryOpen = false
  const galleryButton = nodes['overlayGalleryToggleBtn']

  function showGallery(isOpen: boolean): void {
    if (!manageGallery || !galleryButton || !gallery) return
    if (isOpen) prepareGallery()
    isGalleryOpen = isOpen
    gallery.hidden = !isOpen
    galleryButton.textContent = isOpen ? '▣' : '▦'
    setControlActive(galleryButton, isOpen)
    setControlTitle(
      galleryButton,
      isOpen ? 'Закрыть карточки оверлеев и показать материалы' : 'Открыть карточки оверлеев поверх материалов',
    )
    if (isOpen) paint()
  }

  /** Lets a controller find and press the commands of every slot, not only of the one that is open. */
  function listCommands(): HTMLElement {
    const commands = [
      ['show', 'показать', store.show],
      ['hide', 'скрыть', store.hide],
      ['restart', 'перезапустить эффект', store.restartEffect],
    ] as const
    const buttons = Array.from({ length: slotCount }, (_, index) => index + 1).flatMap((slot) =>
      commands.map(([name, label, run]) => {
        const attributes = { type: 'button', 'data-studio-command': `${commandNamespace}.${name}.${slot}` }
        const button = element(document, 'button', attributes, `Оверлей ${slot} — ${label}`)
        button.addEventListener('click', () => void run(slot), { signal })
        return button
      }),
    )
    return element(document, 'div', { hidden: true }, ...buttons)
  }

  const commandList = listCommands()
  workspace?.prepend(commandList)

  function fitStage(): void {
    const width = Math.round((previewPane?.clientWidth ?? 0) * stageWidthRatio)
    if (width > 0) workspace?.style.setProperty('--overlay-stage-width', `${width}px`)
  }
  const sizes = new ResizeObserver(fitStage)
  if (previewPane) sizes.observe(previewPane)
  window.addEventListener('resize', fitStage, { signal })

  const onClick = (id: (typeof NODES)[number], run: () => unknown) =>
    nodes[id]?.addEventListener('click', () => void run(), { signal })
  onClick('overlayAddTextBtn', () => addWords('text'))
  onClick('overlayAddLowerThirdBtn', () => addWords('lower-third'))
  onClick('overlayAddImageBtn', () => selectAsset('image', true))
  onClick('overlayHideAllBtn', store.hideAll)
  onClick('overlayRestartVisibleBtn', store.restartVisible)
  if (manageGallery) onClick('overlayGalleryToggleBtn', () => showGallery(!isGalleryOpen))

  const onSlotClick = ({ target }: Event): void => {
    const button =
      target instanceof Element ? target.closest<HTMLElement>('[data-overlay-slot], [data-overlay-gallery-slot]') : null
    const slot = button?.dataset['overlaySlot'] ?? button?.dataset['overlayGallerySlot']
    if (slot !== undefined) selectSlot(slot)
  }
  strip.addEventListener('click', onSlotClick, { signal })
  nodes['overlayGalleryList']?.addEventListener('click', onSlotClick, { signal })
  panel.addEventListener('input', onInput, { signal })
  panel.addEventListener('click', onPanelClick, { signal })
  panel.addEventListener('keydown', onTabKey, { signal })
  // A field that was left says again what is stored.
  panel.addEventListener('focusout', () => queueMicrotask(() => !disposed && paint()), { signal })
  panel.addEventListener('wheel', scrollEditorByWheel, { signal, passive: false })

  const unsubscribe = store.subscribe(() => paint())
  const unwatchThumbnails = subscribeMaterialThumbnail(document, (materialId) => {
    const shown = store.getState().slots.filter((overlay) => ownField(overlay?.source, 'materialId') === materialId)
    if (shown.length === 0) return
    list.refreshCaptures()
    if (shown.some((overlay) => overlay?.slot === selected)) view.stage.refreshCapture()
    paint()
  })
  showGallery(false)

  return Object.freeze({
    selectSlot,
    getSelectedSlot: () => selected,
    assignMaterial(slot: number, material: object): OverlayEditorSlot | null {
      drag.end()
      flushControlCommit()
      const overlay = store.assignMaterial(slot, material)
      selectNew(overlay)
      return overlay
    },
    /** Moves a slider of the chosen overlay from a controller. False when it has no such slider, or may not be moved. */
    applyMidiSetting(field: string, value: unknown): boolean {
      if (!MIDI_FIELDS.includes(field) || !definitionAt(selected) || isHeld(field)) return false
      return applyMidiRange(document, panel, `input[type="range"][data-overlay-field="${field}"]`, value)
    },
    flush: flushControlCommit,
    closeGallery: () => showGallery(false),
    dispose(): void {
      if (disposed) return
      disposed = true
      drag.dispose()
      flushControlCommit()
      bindings.abort()
      unsubscribe()
      unwatchThumbnails()
      sizes.disconnect()
      commandList.remove()
      view.dispose()
    },
  })
}

export type OverlayWorkspaceController = ReturnType<typeof createOverlayWorkspaceController>
