/*
 * Builds the form in which the open composition is edited, joining a layout diagram with a stack
 * of layers and their settings. The composition itself lives outside: each action reads the
 * current draft, computes a new composition with the domain functions and hands it to the owner
 * through onEdit, then redraws from the draft. That order matters, because the redraw shows
 * whatever the draft holds after onEdit returns. The editor's own state is just the expanded layer
 * and the copied settings. Submitting the form checks the layer fields before a save is requested.
 */
import { canUseCompositionMaterial, compositionReferencesMaterial } from '#contracts/composition/composition-references.ts'
import {
  normalizeComposition,
  windowLayerId,
  type Composition,
  type CompositionLayout,
} from '#contracts/composition/composition.ts'
import type { Material } from '#contracts/project/project-document.ts'
import {
  addWindow,
  changeLayer,
  copyCompositionLayerSettings,
  createCompositionWindowDraft,
  editableLayers,
  layerGainDb,
  pasteCompositionLayerSettings,
  removeWindow,
  reorderCompositionLayers,
  type CopiedLayerSettings,
  type EditableLayer,
} from '#domain/composition/layer-edits.ts'
import { compositionWindowDimensions } from '#domain/composition/layer-geometry.ts'
import { element } from '../toolkit/element.ts'
import { hasLayerSound, type CompositionDraft } from './composition-draft.ts'
import { invalidFieldMessage } from '../toolkit/invalid-field-message.ts'
import type { MaterialChoice, ShownSettings } from './layer-settings.ts'
import { createLayerStack } from './layer-stack.ts'
import { createLayoutDiagram } from './layout-diagram.ts'

/** What the editor shows and what it hands on. */
export interface CompositionEditorOptions {
  readonly document: Document
  readonly idFactory: () => string
  /**
   * Called anew for each action and each drawing; undefined means no composition is open, and the
   * layer list is then empty.
   */
  readonly draft: () => CompositionDraft | undefined
  readonly materials: () => ReadonlyMap<string, Material>
  /** Takes a new state of the composition. `says` is told in place of the usual word about unsaved edits. */
  readonly onEdit: (composition: Composition, says?: string) => void
  /**
   * Called on submit only after no invalid field was found in the layer stack.
   */
  readonly onSave: () => void
  /** A save or a copy runs, or the pane is locked. */
  readonly isBusy: () => boolean
  /** A composition is being removed, or a source joins the materials. */
  readonly isLocked: () => boolean
  /**
   * Without a project saving is disabled, while layers can still be added and edited.
   */
  readonly hasProject: () => boolean
  readonly tell: (text: string) => void
  readonly fail: (error: unknown) => void
  /** Live sources that are connected; absent where the studio has none to offer. */
  readonly sources?: {
    readonly list: () => readonly MaterialChoice[]
    /**
     * While this is true the refresh button is disabled.
     */
    readonly isRefreshing: () => boolean
    readonly refresh: () => void
    /** The material that shows a source, made if there is none; nothing when the project is another by then. */
    readonly toMaterial: (sourceId: string) => Promise<string | undefined>
  }
}

/**
 * Marks a choice as a live source rather than a material id, since both come back through the same
 * callback as plain strings. settingsOf puts the prefix on and chooseMaterial cuts it off.
 */
const SOURCE = 'capture-source:'
const EMPTY = normalizeComposition({ windows: [] })

/** Diagram, layers and settings of the composition that is open. */
export function createCompositionEditor(options: CompositionEditorOptions) {
  const { document, draft, materials, onEdit, isBusy, isLocked, tell, sources } = options
  // Id of the layer whose settings are open. drawStack drops it when no such layer exists any
  // more.
  let expanded: string | undefined
  /** Outlives compositions and projects. */
  let clipboard: CopiedLayerSettings | undefined

  const layers = (): readonly EditableLayer[] => editableLayers(draft()?.composition ?? EMPTY)
  const findLayer = (layerId: string) => layers().find(({ id }) => id === layerId)
  // A layer without material looks up the empty string, so the result may be undefined, as it is
  // for a material that is gone.
  const materialOf = ({ materialId }: Pick<EditableLayer, 'materialId'>) => materials().get(materialId ?? '')

  /** For what the operator asks of a layer: it may be gone, or the pane may be waiting. */
  function onLayer(act: (composition: Composition, layer: EditableLayer) => void): (layerId: string) => void {
    return (layerId) => {
      const [composition, layer] = [draft()?.composition, findLayer(layerId)]
      if (composition && layer && !isLocked()) act(composition, layer)
    }
  }

  // The full path for an edit: the owner takes the composition first, then the stack and the
  // diagram are drawn again from the draft. Frequent changes such as moving a layer go round this
  // and update less.
  function edit(composition: Composition, says?: string): void {
    onEdit(composition, says)
    draw()
  }

  /* ------------------------------------------------------------ place and size */

  function moveLayer(layerId: string, layout: Partial<CompositionLayout>): void {
    const [composition, layer] = [draft()?.composition, findLayer(layerId)]
    // A layout that repeats the present values is dropped here, so it does not reach onEdit as an
    // edit.
    const isMoved = Object.entries(layout).some(([name, value]) => layer?.layout[name as keyof CompositionLayout] !== value)
    if (!composition || !isMoved) return
    onEdit(changeLayer(composition, layerId, { layout }))
    // The layer is read again because the earlier object belongs to the composition before the
    // edit. Only its place in the settings and in the diagram is updated; the stack is not
    // repainted.
    const moved = findLayer(layerId)
    if (!moved) return
    stack.settings(layerId)?.place(moved)
    diagram.place(moved)
  }

  // The diagram gets moveLayer, which in turn uses the stack and the diagram. This works because
  // those constants are read when a layer moves, by which time both exist.
  const diagram = createLayoutDiagram({ document, findLayer, moveLayer })

  /* ------------------------------------------------------------ materials */

  function useMaterial(layerId: string, materialId: string | null): void {
    const [composition, layer] = [draft()?.composition, findLayer(layerId)]
    // Choosing the material the layer already has changes nothing and causes no edit.
    if (!composition || !layer || layer.materialId === materialId) return
    const before = materialOf(layer)
    // The layer keeps the level it showed, whatever the new material would begin with.
    const keepsLevel = layer.role === 'window' && layer.gainDb === null && before !== undefined && hasLayerSound(before)
    edit(changeLayer(composition, layerId, { materialId, ...(keepsLevel && { gainDb: layerGainDb(layer, before.kind) }) }))
  }

  async function chooseMaterial(layerId: string, value: string): Promise<void> {
    // An empty value means no material and is passed on as null.
    if (!value.startsWith(SOURCE)) return useMaterial(layerId, value || null)
    try {
      // The composition may change during this wait. useMaterial therefore looks the layer up
      // afresh, and does nothing if it is gone; an undefined answer leaves the layer as it was.
      const materialId = await sources?.toMaterial(value.slice(SOURCE.length))
      if (materialId !== undefined) useMaterial(layerId, materialId)
    } catch (error) {
      options.fail(error)
    } finally {
      // useMaterial draws only when it changes something, so this draws for the other outcomes
      // too, including a failure.
      draw()
    }
  }

  /** All that can be a layer here: nothing that leads back to this composition. */
  function offeredMaterials(): readonly MaterialChoice[] {
    const [all, own] = [materials(), draft()?.id ?? null]
    // A draft that was never saved has no id, so no material can refer to it and the search is
    // skipped.
    const leadsBack = (id: string) => own !== null && compositionReferencesMaterial(id, own, (one) => all.get(one))
    return [...all.values()]
      .filter((material) => canUseCompositionMaterial(material) && !leadsBack(material.id))
      .map(({ id, name }) => ({ value: id, name }))
  }

  function settingsOf(layer: EditableLayer): ShownSettings {
    return {
      layer,
      material: materialOf(layer),
      materials: offeredMaterials(),
      sources: (sources?.list() ?? []).map(({ value, name }) => ({ value: `${SOURCE}${value}`, name })),
      isBusy: isBusy(),
      isLocked: isLocked(),
      clipboard: clipboard ? (clipboard.gainDb === undefined ? 'without gain' : 'with gain') : 'empty',
    }
  }

  /* ------------------------------------------------------------ layers */

  function expand(layerId: string | undefined): void {
    expanded = layerId
    // Closing a layer passes undefined, which leaves the selection in the diagram alone.
    if (layerId !== undefined) diagram.select(layerId)
    drawStack()
  }

  const stack = createLayerStack(document, {
    toggle: onLayer((_, { id }) => {
      expand(id === expanded ? undefined : id)
      // Focus is set after expand, since expand repaints the stack.
      stack.focusName(id)
    }),
    collapse: onLayer((_, { id }) => {
      expand(undefined)
      stack.focusName(id)
    }),
    moveLayer(layerId, targetId, above) {
      const composition = draft()?.composition
      if (!composition || isLocked()) return
      const order = layers().map(({ id }) => id)
      const layerOrder = reorderCompositionLayers(order, layerId, targetId, above)
      // The comparison is by identity: getting the very same array back means the order did not
      // change, and then nothing is edited or told.
      if (layerOrder !== order) edit({ ...composition, layerOrder: [...layerOrder] }, 'Порядок слоёв изменён.')
    },
    changeLayer(layerId, change) {
      const composition = draft()?.composition
      // A change that carries a layout is handled as a move, which updates the layer in place.
      // Other changes repaint the stack but not the diagram.
      if (change.layout) moveLayer(layerId, change.layout)
      else if (composition) {
        onEdit(changeLayer(composition, layerId, change))
        drawStack()
      }
    },
    chooseMaterial: (layerId, value) => void chooseMaterial(layerId, value),
    chooseFormat(layerId, format) {
      const layer = findLayer(layerId)
      if (!layer || isLocked()) return
      diagram.select(layerId)
      // The new dimensions are derived from the layer's present layout and then take the same path
      // as a move, so a format that alters nothing makes no edit.
      moveLayer(layerId, compositionWindowDimensions(layer.layout, format))
    },
    copySettings: onLayer((_, layer) => {
      const material = materialOf(layer)
      // The level is copied only from a layer whose material has sound. Otherwise it stays
      // undefined, and settingsOf then reports the clipboard as "without gain".
      const gainDb = material && hasLayerSound(material) ? layerGainDb(layer, material.kind) : undefined
      clipboard = copyCompositionLayerSettings(layer.layout, gainDb)
      stack.forgetWithGain()
      drawStack()
      tell('Настройки слоя скопированы.')
    }),
    pasteSettings(layerId, withGain) {
      const composition = draft()?.composition
      if (!composition || !clipboard || isLocked()) return
      edit(pasteCompositionLayerSettings(composition, layerId, clipboard, withGain), 'Настройки слоя вставлены.')
    },
    removeLayer: onLayer((composition, { id }) => {
      // The order is taken before the removal, because afterwards the removed id has no place in
      // it.
      const order = layers().map((layer) => layer.id)
      const place = order.indexOf(id)
      edit(removeWindow(composition, id))
      // Focus goes to the next layer in order, or to the one before it. With [a, b, c], removing b
      // focuses c and removing c focuses b; removing a sole layer leaves the add button.
      const neighbour = order[place + 1] ?? order[place - 1]
      if (neighbour === undefined) add.focus()
      else stack.focusName(neighbour)
    }),
  })

  function addLayer(): void {
    const composition = draft()?.composition
    if (!composition || isBusy()) return
    const window = createCompositionWindowDraft(options.idFactory(), composition.windows)
    // Set before the edit so that the drawing inside it already opens the new layer. The last step
    // here relies on that, as it looks for the layer's settings to focus the material field.
    expanded = windowLayerId(window.id)
    edit(addWindow(composition, window))
    diagram.select(expanded)
    stack.settings(expanded)?.focusMaterial()
  }

  /* ------------------------------------------------------------ drawing */

  const add = element(document, 'button', { type: 'button' }, '＋ Добавить слой')
  add.addEventListener('click', addLayer)
  // Where no sources were given the button is hidden, and drawAvailability keeps it disabled as
  // well.
  const refresh = element(document, 'button', { type: 'button', hidden: !sources }, 'Обновить источники')
  refresh.addEventListener('click', () => sources?.refresh())
  const save = element(document, 'button', { type: 'submit', class: 'main-button' }, 'Сохранить композицию')
  const root = element(
    document,
    'form',
    { class: 'composition-editor', novalidate: true },
    element(
      document,
      'div',
      { class: 'composition-diagram-column' },
      element(document, 'div', { class: 'column-head' }, diagram.tools),
      diagram.canvas,
      diagram.about,
    ),
    element(
      document,
      'div',
      { class: 'composition-layer-column' },
      element(
        document,
        'div',
        { class: 'column-head' },
        element(
          document,
          'h3',
          { class: 'layer-stack-title' },
          'Порядок слоёв',
          element(document, 'small', {}, '1 — нижний слой'),
        ),
        add,
        refresh,
      ),
      stack.list,
    ),
    save,
  )
  root.addEventListener('submit', (event) => {
    event.preventDefault()
    // The form has novalidate, so the browser does not check it on submit and this has to. The
    // layer is expanded before its field gets focus, and the save is not requested.
    const invalid = stack.invalidField()
    if (!invalid) return options.onSave()
    expand(invalid.layerId)
    invalid.input.focus()
    options.fail(new Error(invalidFieldMessage(invalid.input)))
  })

  function drawAvailability(): void {
    // Adding and saving wait for the busy state, while the diagram follows the lock.
    add.disabled = isBusy()
    save.disabled = isBusy() || !options.hasProject()
    refresh.disabled = sources?.isRefreshing() ?? true
    diagram.lock(isLocked())
  }

  /** Nobody sees it: it is drawn when it opens. */
  const isHidden = () => root.closest('[hidden]') !== null

  function drawStack(): void {
    // Leaving here also skips the availability of the buttons, so a hidden editor has to be drawn
    // again once it is visible.
    if (isHidden()) return
    const all = layers()
    if (!all.some(({ id }) => id === expanded)) expanded = undefined
    stack.paint({
      layers: all,
      expanded,
      isBusy: isBusy(),
      // Null tells the stack that the layer has no material; a material that cannot be found gets
      // a general word instead.
      nameOf: (layer) => (layer.materialId === null ? null : (materialOf(layer)?.name ?? 'Материал')),
      settingsOf,
    })
    drawAvailability()
  }

  function draw(): void {
    drawStack()
    if (!isHidden()) diagram.paint(layers(), materials())
  }

  return {
    root,
    draw,
    /** What may be pressed has changed, or what can be chosen; the picture has not. */
    drawStack,
    /** Another composition is open. */
    reset(): void {
      // The expanded layer and the stack's own state are cleared before drawing, so nothing of the
      // former composition is carried over. The copied settings stay.
      expanded = undefined
      stack.clear()
      diagram.rest()
      draw()
    },
    invalidField: () => stack.invalidField()?.input,
    rest(): void {
      stack.endDrag()
      diagram.rest()
    },
    dispose: diagram.dispose,
  }
}
