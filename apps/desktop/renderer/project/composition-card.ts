/*
 * Builds the card of a composition by taking an ordinary material card and replacing its preview
 * with a small canvas of layer boxes, followed by a list of layer names. Each editable layer
 * yields a row, and a box as well if it has a material or is a window. Pictures receive their
 * addresses later through the thumbnail watchers and stay hidden while they have none. Finally the
 * settings and mixer buttons of the ordinary card are adapted to compositions.
 */
import { editableCompositionLayers, type CompositionLayer } from '#contracts/composition/composition-layers.ts'
import type { Material } from '#contracts/project/project-document.ts'
import { compositionAudioParts } from '#domain/audio/composition-audio-parts.ts'
import { placeLayerPicture } from '../composition/place-layer-picture.ts'
import { element, setControlTitle } from '../toolkit/element.ts'
import { appendMaterialKindLabel, createMaterialCard } from './material-card.ts'
import { drawFooterControl } from './material-footer.ts'
import type { ThumbnailWatchers } from './thumbnail-watchers.ts'

type Materials = ReadonlyMap<string, Material>

/** Background and frame fill the canvas until the operator has moved them; then they carry a scale as windows do. */
const isPlaced = ({ role, scale }: CompositionLayer): boolean => role === 'window' || scale !== undefined

function createLayerPicture(document: Document, layer: CompositionLayer, material: Material, thumbnails: ThumbnailWatchers) {
  const picture = element(document, 'img', { alt: '', draggable: 'false', loading: 'lazy', hidden: true })
  // Placement waits for loading. A layer that fills the canvas is shown at once; a placed one
  // appears only if placeLayerPicture reports success, and otherwise stays hidden.
  picture.addEventListener('load', () => (picture.hidden = isPlaced(layer) && !placeLayerPicture(picture, layer, material)))
  picture.addEventListener('error', () => (picture.hidden = true))
  thumbnails.watch(material.id, (address) => {
    // A missing src counts as the empty address, so a new picture ignores an empty report, and a
    // repeated address does not start another load.
    if (address === (picture.getAttribute('src') ?? '')) return
    if (address !== '') {
      // A hidden picture would never load lazily.
      picture.hidden = false
      picture.src = address
      return
    }
    picture.hidden = true
    // With src gone, the same address counts as new when it comes back, and the comparison above
    // lets it load again.
    picture.removeAttribute('src')
  })
  return picture
}

function createLayerBox(document: Document, layer: CompositionLayer, number: number, picture: HTMLElement | null): HTMLElement {
  const isWindow = layer.role === 'window'
  const box = element(
    document,
    'div',
    { 'data-composition-card-layer': layer.id, class: isWindow ? 'composition-card-window' : null },
    picture,
    isWindow ? element(document, 'span', {}, String(number)) : null,
  )
  // Later layers lie above earlier ones: the third box gets 3 and covers the second where they
  // overlap.
  box.style.zIndex = String(number)
  if (isPlaced(layer)) {
    // Geometry is in percent of the canvas, so x 25 and width 50 give the middle half at any card
    // size. Layers that are not placed get no inline geometry.
    const { x, y, width, height } = layer
    Object.assign(box.style, { left: `${x}%`, top: `${y}%`, width: `${width}%`, height: `${height}%` })
  }
  return box
}

function createLayerRow(document: Document, number: number, material: Material | undefined): HTMLElement {
  return element(
    document,
    'li',
    { title: material ? `Слой ${number} ${material.name}` : `Слой ${number} · Нет материала` },
    `Слой ${number} `,
    element(document, 'span', { translate: material ? 'no' : null }, material?.name ?? 'Нет материала'),
  )
}

/** The card of a composition: its layers in small, each with the picture of its material, and their names. */
export function createCompositionCard(
  document: Document,
  material: Material,
  materials: Materials,
  thumbnails: ThumbnailWatchers,
): HTMLElement {
  const card = createMaterialCard(document, { material, status: 'ready' })
  card.classList.add('composition-material-card')
  appendMaterialKindLabel(card, 'composition')

  const canvas = element(document, 'div', {
    class: 'media-preview',
    'data-composition-card-thumbnail': true,
    'aria-hidden': 'true',
  })
  const rows = element(document, 'ul', { 'data-composition-card-details': true })
  const layers = material.composition ? editableCompositionLayers(material.composition) : []
  for (const [index, layer] of layers.entries()) {
    // Counted over all layers, including those without a box. If the second of three is a
    // background without material, the rows read 1, 2, 3 while the boxes are stacked as 1 and 3.
    const number = index + 1
    const shown = materials.get(layer.materialId ?? '')
    rows.append(createLayerRow(document, number, shown))
    // A window without material keeps an empty numbered box, so its place stays visible; any other
    // such layer appears in the list alone.
    if (!shown && layer.role !== 'window') continue
    const picture = shown ? createLayerPicture(document, layer, shown, thumbnails) : null
    canvas.append(createLayerBox(document, layer, number, picture))
  }
  card.querySelector('.media-preview')?.replaceWith(canvas)
  card.querySelector('.media-title')?.after(rows)

  const settings = card.querySelector<HTMLElement>('[data-material-control="settings"]')
  if (settings) {
    // The button keeps its data-material-control mark, but selectors that look for
    // data-material-settings no longer find it.
    settings.removeAttribute('data-material-settings')
    setControlTitle(settings, 'Редактировать композицию')
  }
  const mixer = card.querySelector<HTMLButtonElement>('[data-material-control="mixer"]')
  // A composition without audio parts keeps the mixer button as createMaterialCard drew it.
  if (mixer && compositionAudioParts(material, materials).length > 0) {
    const marks = { 'data-material-audio-strip': material.id }
    drawFooterControl(mixer, 'mixer', { available: true, title: 'Прослушать звук композиции', marks })
  }
  return card
}
