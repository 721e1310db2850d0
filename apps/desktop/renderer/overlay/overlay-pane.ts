import { element, setControlTitle } from '../toolkit/element.ts'

type Child = Node | string

/** The markup of the overlay module: its pane beside the materials, and the cards that can lie over them. */
export function createOverlayPane(document: Document) {
  const button = (id: string, label: string, className?: string) =>
    element(document, 'button', { type: 'button', id, class: className }, label)
  const part = (id: string | null, className: string, ...children: Child[]) =>
    element(document, 'div', { id, class: className }, ...children)

  const expandButton = button('overlayExpandBtn', '⤢', 'icon-button')
  setControlTitle(expandButton, 'Развернуть рабочую область')
  const title = part(
    null,
    'module-title',
    element(document, 'strong', {}, 'Оверлеи'),
    element(document, 'span', {}, 'Независимые слои поверх программы'),
  )
  const adding = part(
    'overlayHeaderControls',
    'overlay-head-controls',
    button('overlayAddTextBtn', '＋ Текст'),
    button('overlayAddImageBtn', '＋ Изображение'),
    button('overlayAddLowerThirdBtn', '＋ Нижняя треть'),
  )
  const together = part(
    null,
    'to-end overlay-head-controls',
    button('overlayHideAllBtn', 'Скрыть всё'),
    button('overlayRestartVisibleBtn', 'Перезапустить эффекты'),
  )
  const gallerySwitch = button('overlayGalleryToggleBtn', '▦', 'icon-button')
  const head = element(document, 'header', { class: 'module-head' }, expandButton, gallerySwitch, title, together, adding)
  const workspace = part(
    'overlayWorkspace',
    'overlay-workspace',
    part('overlayLayerList', 'slot-line'),
    part('overlayEditor', 'overlay-editor'),
  )
  const pane = element(
    document,
    'section',
    { id: 'overlayWorkspacePane', class: 'module', 'aria-label': 'Оверлеи', hidden: true },
    head,
    workspace,
  )

  const gallery = element(
    document,
    'section',
    {
      id: 'overlayGalleryPanel',
      class: 'overlay-gallery',
      'aria-label': 'Оверлеи 1–8',
      'data-native-card-occlusion': true,
      hidden: true,
    },
    element(
      document,
      'header',
      { class: 'module-title' },
      element(document, 'strong', {}, 'Оверлеи 1–8'),
      element(document, 'span', {}, 'Выберите карточку для настройки справа'),
    ),
    part('overlayGalleryList', 'overlay-gallery-list'),
  )
  return { pane, gallery, expandButton }
}
