/*
 * Reads and edits the layers of a composition without changing the object passed in: an edit
 * answers a new composition. Windows keep their values in their own entries, while background and
 * frame keep theirs in separate fields of the composition, so reading and changing take one path
 * for each kind and share a table of field names. Layouts that are shown, copied or pasted go
 * through one helper that fills gaps with defaults. Pasting is an ordinary change that carries a
 * full layout.
 */
import { editableCompositionLayers, type CompositionLayer } from '#contracts/composition/composition-layers.ts'
import {
  COMPOSITION_LAYER_GAIN_DB,
  COMPOSITION_WINDOW_SCALE,
  WHOLE_CANVAS,
  windowLayerId,
  type Composition,
  type CompositionLayout,
  type CompositionWindow,
} from '#contracts/composition/composition.ts'
import { compositionWindowGainDb } from './composition-edits.ts'

/** A layer as the editor shows it: every number of its place is there, whether it is stored or not. */
export interface EditableLayer {
  readonly id: string
  readonly role: CompositionLayer['role']
  readonly materialId: string | null
  readonly layout: CompositionLayout
  /**
   * Null when the composition stores no gain, which `layerGainDb` then turns into a number.
   */
  readonly gainDb: number | null
  /** Absent, the material's own setting counts. */
  readonly loop: boolean | undefined
}

/** What an edit puts in place of the present values; the rest stays. */
export interface LayerChange {
  /**
   * Null takes the material away; leaving the field out keeps the present one.
   */
  readonly materialId?: string | null
  readonly gainDb?: number
  readonly loop?: boolean
  /**
   * A crop counts as one value here: when given, it replaces the stored crop with all its sides.
   */
  readonly layout?: Partial<CompositionLayout>
}

export interface CopiedLayerSettings {
  readonly layout: CompositionLayout
  readonly gainDb?: number
}

const UNMOVED: CompositionLayout = {
  ...WHOLE_CANVAS,
  scale: COMPOSITION_WINDOW_SCALE.initial,
  panX: 0,
  panY: 0,
  rotationDeg: 0,
  crop: { top: 0, right: 0, bottom: 0, left: 0 },
}

/** Under which names a composition keeps the two layers that are no windows. */
const CANVAS_FIELDS = {
  background: {
    materialId: 'backgroundId',
    gainDb: 'backgroundGainDb',
    loop: 'loopBackground',
    layout: 'backgroundLayout',
  },
  frame: { materialId: 'frameId', gainDb: 'frameGainDb', loop: 'loopFrame', layout: 'frameLayout' },
} as const

/**
 * Picks out the layout fields alone, so a whole layer can be passed without its id or role leaking
 * through. The crop is merged separately, since a plain spread would lose the zero sides of a
 * partial crop.
 */
function layoutOf(layer: Partial<CompositionLayout>): CompositionLayout {
  const { x, y, width, height, scale, panX, panY, rotationDeg, crop } = { ...UNMOVED, ...layer }
  return { x, y, width, height, scale, panX, panY, rotationDeg, crop: { ...UNMOVED.crop, ...crop } }
}

/** The layers of the editor's stack, the lowest first. */
export function editableLayers(composition: Composition): EditableLayer[] {
  return editableCompositionLayers(composition).map((layer) => {
    const { id, role, materialId } = layer
    const layout = layoutOf(layer)
    if (role === 'window') return { id, role, materialId, layout, gainDb: layer.gainDb ?? null, loop: layer.loop }
    const { gainDb, loop } = CANVAS_FIELDS[role]
    return { id, role, materialId, layout, gainDb: composition[gainDb] ?? null, loop: composition[loop] }
  })
}

/** In decibels. */
export function layerGainDb({ role, gainDb }: Pick<EditableLayer, 'role' | 'gainDb'>, materialKind: string): number {
  return role === 'window' ? compositionWindowGainDb({ gainDb }, materialKind) : (gainDb ?? COMPOSITION_LAYER_GAIN_DB.min)
}

/**
 * An id other than the two fixed names is looked up among the windows; if none has it, the windows
 * keep their values.
 */
export function changeLayer(composition: Composition, layerId: string, { layout, ...change }: LayerChange): Composition {
  if (layerId !== 'background' && layerId !== 'frame') {
    const windows = composition.windows.map((window) =>
      windowLayerId(window.id) === layerId ? { ...window, ...change, ...layout } : window,
    )
    return { ...composition, windows }
  }
  const names = CANVAS_FIELDS[layerId]
  // Fields are compared with undefined because null, 0 and false are real values to store. A
  // changed layout is laid over the stored one and written out in full.
  return {
    ...composition,
    ...(change.materialId !== undefined && { [names.materialId]: change.materialId }),
    ...(change.gainDb !== undefined && { [names.gainDb]: change.gainDb }),
    ...(change.loop !== undefined && { [names.loop]: change.loop }),
    ...(layout && { [names.layout]: layoutOf({ ...composition[names.layout], ...layout }) }),
  }
}

const CORNERS = [
  { x: 4, y: 8 },
  { x: 52, y: 8 },
  { x: 4, y: 52 },
  { x: 52, y: 52 },
]
/**
 * At this size the four corners leave gaps between them: the left column ends at 4 + 44 = 48 and
 * the right one starts at 52.
 */
const NEW_SIZE = { width: 44, height: 40 }

/** A new window, where it covers the others least; from the fifth on they lie like fanned cards. */
export function createCompositionWindowDraft(id: string, windows: readonly CompositionWindow[]): CompositionWindow {
  const count = windows.length
  const covered = ({ x, y }: (typeof CORNERS)[number]) =>
    windows.reduce((area, other) => {
      // Negative when the two lie apart. Both sides are therefore held at 0 before multiplying, or
      // two negative lengths would count as covered area.
      const across = Math.min(x + NEW_SIZE.width, other.x + other.width) - Math.max(x, other.x)
      const down = Math.min(y + NEW_SIZE.height, other.y + other.height) - Math.max(y, other.y)
      return area + Math.max(0, across) * Math.max(0, down)
    }, 0)
  // The sort is stable, so the earlier corner wins a tie. With one window already in the first
  // corner, that corner has 44 × 40 = 1760 covered and the next, at 52 and 8, has 0.
  const [freest = CORNERS[0]] = CORNERS.toSorted((one, other) => covered(one) - covered(other))
  // The fifth window (count 4) lies at 24 and 28. The differing cycles of 9 and 8 put the tenth at
  // 4 and 13 instead of back on the first corner.
  const place = count < CORNERS.length ? freest : { x: 4 + (count % 9) * 5, y: 8 + (count % 8) * 5 }
  const { rotationDeg: _, ...layout } = layoutOf({ ...place, ...NEW_SIZE })
  return { id, materialId: null, gainDb: null, ...layout }
}

/** On top of all others, and from now on the order is written out. */
export function addWindow(composition: Composition, window: CompositionWindow): Composition {
  // The present order is read before the window is added, so the new id stands once, at the end.
  const layerOrder = [...editableLayers(composition).map(({ id }) => id), windowLayerId(window.id)]
  return { ...composition, windows: [...composition.windows, window], layerOrder }
}

export function removeWindow(composition: Composition, layerId: string): Composition {
  return { ...composition, windows: composition.windows.filter(({ id }) => windowLayerId(id) !== layerId) }
}

/** Moves a layer just before or just after another. Answers the same list when nothing changes. */
export function reorderCompositionLayers(
  order: readonly string[],
  movedId: string,
  targetId: string,
  after: boolean,
): readonly string[] {
  if (movedId === targetId || !order.includes(movedId) || !order.includes(targetId)) return order
  // The target's index is taken after the moved id is out, so it needs no shift. Moving a after c
  // in a, b, c leaves b, c; inserting at 1 + 1 gives b, c, a.
  const others = order.filter((id) => id !== movedId)
  const next = others.toSpliced(others.indexOf(targetId) + Number(after), 0, movedId)
  return next.every((id, index) => id === order[index]) ? order : next
}

export function copyCompositionLayerSettings(layout: Partial<CompositionLayout>, gainDb?: number): CopiedLayerSettings {
  return { layout: layoutOf(layout), ...(gainDb !== undefined && { gainDb }) }
}

/**
 * Place and size are pasted along with the rest of the layout. The gain goes over only if asked
 * for and if one was copied.
 */
export function pasteCompositionLayerSettings(
  composition: Composition,
  layerId: string,
  { layout, gainDb }: CopiedLayerSettings,
  withGain: boolean,
): Composition {
  return changeLayer(composition, layerId, { layout: layoutOf(layout), ...(withGain && gainDb !== undefined && { gainDb }) })
}
