import type { CompositionLayout } from '#contracts/composition/composition.ts'
import type { Material } from '#contracts/project/project-document.ts'
import type { EditableLayer } from '#domain/composition/layer-edits.ts'
import { compositionDragPosition, compositionResizeWindow, type CompositionDragMode } from '#domain/composition/layer-geometry.ts'
import { createThumbnailWatchers } from '../project/thumbnail-watchers.ts'
import { arrangeChildren, element, setControlActive } from '../toolkit/element.ts'
import { placeLayerPicture } from './place-layer-picture.ts'

export interface LayoutDiagramOptions {
  readonly document: Document
  /** The present state of a layer, also while it is dragged. */
  readonly findLayer: (layerId: string) => EditableLayer | undefined
  readonly moveLayer: (layerId: string, layout: Partial<CompositionLayout>) => void
}

interface Tile {
  readonly root: HTMLButtonElement
  readonly picture: HTMLImageElement
  readonly message: HTMLElement | null
  readonly label: HTMLElement
  layer: EditableLayer
  material: Material | undefined
}

interface Drag {
  readonly pointerId: number
  readonly mode: CompositionDragMode | 'resize'
  readonly bounds: DOMRect
  readonly start: { readonly x: number; readonly y: number }
  readonly origin: CompositionLayout
  readonly tile: Tile
}

const MODES = {
  window: {
    label: 'Перемещать окно',
    about: 'Перетащите окно на схеме или потяните за угол, чтобы изменить размер.',
  },
  frame: {
    label: 'Перемещать кадр',
    about: 'Перетащите кадр внутри окна или сдвиньте его стрелками. Границы окна сохранятся.',
  },
} as const satisfies Record<CompositionDragMode, object>

const ARROWS: Readonly<Record<string, readonly [x: number, y: number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
}
const PERCENT = { width: 100, height: 100 }

/** The composed picture in small: its layers are moved and sized here by mouse and by arrow keys. */
export function createLayoutDiagram({ document, findLayer, moveLayer }: LayoutDiagramOptions) {
  const thumbnails = createThumbnailWatchers(document)
  let tiles = new Map<string, Tile>()
  let mode: CompositionDragMode = 'window'
  let selected: string | undefined
  let isLocked = false
  let drag: Drag | undefined

  const about = element(document, 'p', { id: 'compositionDiagramAbout', class: 'field-note' })
  const canvas = element(document, 'div', {
    class: 'layout-diagram',
    role: 'group',
    'aria-label': 'Схема расположения слоёв',
    'aria-describedby': about.id,
  })
  const modes = Object.entries(MODES).map(([key, { label }]) => {
    const own = key as CompositionDragMode
    const button = element(document, 'button', { type: 'button' }, label)
    button.addEventListener('click', () => chooseMode(own))
    return { own, button }
  })
  const tools = element(
    document,
    'div',
    { class: 'segments', role: 'group', 'aria-label': 'Перетаскивание на схеме' },
    ...modes.map(({ button }) => button),
  )

  function chooseMode(next: CompositionDragMode): void {
    endDrag()
    mode = next
    canvas.dataset['mode'] = mode
    about.textContent = MODES[mode].about
    for (const { own, button } of modes) setControlActive(button, own === mode)
  }

  function select(layerId: string): void {
    selected = layerId
    for (const [id, { root }] of tiles) root.classList.toggle('selected', id === selected)
  }

  /* ------------------------------------------------------------ tiles */

  function layOutPicture({ picture, layer, material }: Tile): void {
    if (material && picture.naturalWidth > 0) placeLayerPicture(picture, { role: layer.role, ...layer.layout }, material)
  }

  function showPicture({ picture, message }: Tile, isShown: boolean): void {
    picture.hidden = !isShown
    if (message) message.hidden = isShown
  }

  function createTile(layer: EditableLayer): Tile {
    const { id, role } = layer
    const isWindow = role === 'window'
    const picture = element(document, 'img', { alt: '', draggable: 'false', hidden: true })
    const message = isWindow ? element(document, 'span', { class: 'tile-message' }) : null
    const label = element(document, 'span', { class: 'tile-label' })
    const corner = element(document, 'span', { class: 'tile-corner', title: 'Изменить размер слоя', 'aria-hidden': 'true' })
    const root = element(
      document,
      'button',
      { type: 'button', class: isWindow ? 'layout-tile' : 'layout-tile canvas-tile' },
      picture,
      message,
      label,
      corner,
    )
    const tile: Tile = { root, picture, message, label, layer, material: undefined }
    picture.addEventListener('load', () => {
      layOutPicture(tile)
      showPicture(tile, true)
    })
    picture.addEventListener('error', () => showPicture(tile, false))
    root.addEventListener('focus', () => select(id))
    root.addEventListener('keydown', (event) => step(event, tile))
    root.addEventListener('pointerdown', (event) => startDrag(event, tile, event.target === corner))
    root.addEventListener('pointermove', (event) => continueDrag(event))
    root.addEventListener('pointerup', (event) => {
      continueDrag(event)
      endDrag()
    })
    for (const type of ['pointercancel', 'lostpointercapture'] as const) root.addEventListener(type, endDrag)
    return tile
  }

  function showThumbnail(tile: Tile, address: string): void {
    const { picture } = tile
    if (address === (picture.getAttribute('src') ?? '')) return
    if (address !== '') {
      picture.src = address
      return
    }
    picture.removeAttribute('src')
    showPicture(tile, false)
  }

  function place(layer: EditableLayer): void {
    const tile = tiles.get(layer.id)
    if (!tile) return
    tile.layer = layer
    const { x, y, width, height } = layer.layout
    Object.assign(tile.root.style, { left: `${x}%`, top: `${y}%`, width: `${width}%`, height: `${height}%` })
    layOutPicture(tile)
  }

  /**
   * Draws the layers anew. A sound has no place in the picture, but it keeps its number. A layer that is being dragged stays in
   * the operator's hand: materials may join the project all the while.
   */
  function paint(layers: readonly EditableLayer[], materials: ReadonlyMap<string, Material>): void {
    thumbnails.clear()
    const drawn = new Map<string, Tile>()
    for (const [index, layer] of layers.entries()) {
      const material = materials.get(layer.materialId ?? '')
      if (material?.kind === 'audio') continue
      const tile = tiles.get(layer.id) ?? createTile(layer)
      drawn.set(layer.id, tile)
      tile.material = material
      tile.label.textContent = `Слой ${index + 1}${material ? ` · ${material.name}` : ''}`
      tile.root.setAttribute('aria-label', tile.label.textContent)
      if (tile.message) tile.message.textContent = material ? 'Кадр появится в предпросмотре' : 'Нет материала'
      if (material) thumbnails.watch(material.id, (address) => showThumbnail(tile, address))
      else showThumbnail(tile, '')
    }
    if (drag && !drawn.has(drag.tile.layer.id)) endDrag()
    tiles = drawn
    for (const layer of layers) place(layer)
    arrangeChildren(
      canvas,
      [...tiles.values()].map(({ root }) => root),
    )
    if (selected !== undefined) select(selected)
    lock(isLocked)
  }

  /** Nothing moves while the pane is waiting for a removal or a source. */
  function lock(nowLocked: boolean): void {
    isLocked = nowLocked
    for (const { button } of modes) button.disabled = isLocked || tiles.size === 0
  }

  /* ------------------------------------------------------------ moving */

  function startDrag(event: PointerEvent, tile: Tile, isCorner: boolean): void {
    const layer = findLayer(tile.layer.id)
    if (event.button !== 0 || drag || isLocked || !layer) return
    const wanted = isCorner ? 'resize' : mode
    event.preventDefault()
    tile.root.focus({ preventScroll: true })
    select(layer.id)
    if (wanted === 'frame' && layer.materialId === null) return
    drag = {
      pointerId: event.pointerId,
      mode: wanted,
      bounds: (wanted === 'frame' ? tile.root : canvas).getBoundingClientRect(),
      start: { x: event.clientX, y: event.clientY },
      origin: layer.layout,
      tile,
    }
    tile.root.setPointerCapture(event.pointerId)
    canvas.dataset['dragged'] = wanted
  }

  function continueDrag({ pointerId, clientX, clientY }: PointerEvent): void {
    if (!drag || drag.pointerId !== pointerId) return
    const { bounds, start, origin, tile } = drag
    const delta = { x: clientX - start.x, y: clientY - start.y }
    const moved =
      drag.mode === 'resize'
        ? compositionResizeWindow(origin, delta, bounds)
        : compositionDragPosition(drag.mode, origin, delta, bounds)
    moveLayer(tile.layer.id, moved)
  }

  function endDrag(): void {
    if (!drag) return
    const { tile, pointerId } = drag
    drag = undefined
    delete canvas.dataset['dragged']
    if (tile.root.hasPointerCapture(pointerId)) tile.root.releasePointerCapture(pointerId)
  }

  function step(event: KeyboardEvent, { layer: { id } }: Tile): void {
    const [x, y] = ARROWS[event.key] ?? []
    if (x === undefined || y === undefined) return
    // Also where nothing can be moved now: elsewhere the key would turn the pages on air.
    event.preventDefault()
    const layer = findLayer(id)
    if (!layer || isLocked || drag || (mode === 'frame' && layer.materialId === null)) return
    const far = event.shiftKey ? 5 : 1
    moveLayer(id, compositionDragPosition(mode, layer.layout, { x: x * far, y: y * far }, PERCENT))
  }

  chooseMode(mode)

  return {
    tools,
    canvas,
    about,
    paint,
    lock,
    place,
    select,
    /** Nobody looks: pictures are followed again from the next drawing on. */
    rest(): void {
      endDrag()
      thumbnails.clear()
    },
    dispose(): void {
      endDrag()
      thumbnails.dispose()
    },
  }
}
