import { codedError } from '#contracts/core/coded-error.ts'
import { ADDITIONAL_DIRECTION_IDS } from '#contracts/output/directions.ts'
import { element, setControlTitle, type ElementAttributes } from '../toolkit/element.ts'
import { createWorkspaceStage } from './workspace-stage.ts'

type Child = Node | string | null

const ACTIONS = { restart: 'С начала', previous: 'Назад', play: 'Воспроизведение', pause: 'Пауза', next: 'Вперёд' }
const SOUND = [
  ['Звук эфира', 'Air', 'air'],
  ['Звук собственной сцены', 'Custom', 'custom'],
  ['Мастер трансляции', 'Master', 'master'],
] as const

/** The markup of the stream's workspace: the same desk again, below the head. */
export function createStreamWorkspacePanel(document: Document) {
  if (document.getElementById('streamWorkspacePanel'))
    throw codedError('STREAM_WORKSPACE_ALREADY_EXISTS', 'STREAM_WORKSPACE_ALREADY_EXISTS')

  const button = (label: string, attributes: ElementAttributes = {}) =>
    element(document, 'button', { type: 'button', ...attributes }, label)
  const icon = (sign: string, title: string, attributes: ElementAttributes = {}) => {
    const created = button(sign, { class: 'icon-button', ...attributes })
    setControlTitle(created, title)
    return created
  }
  const part = (attributes: ElementAttributes, ...children: Child[]) => element(document, 'div', attributes, ...children)
  const output = (id: string, sign: string, label: string) =>
    element(
      document,
      'button',
      { type: 'button', id, class: 'air-button', 'data-sign': sign, hidden: true },
      element(document, 'b', {}, label),
    )

  /* ------------------------------------------------------------ head and stages */

  const modeLine = element(document, 'p', { id: 'streamModeLine', role: 'status' }, 'В эфире: зеркало студии')
  const settingsButton = button('⚙ Настройки', { 'data-stream-command': 'settings' })
  const close = icon('×', 'Закрыть', { 'data-stream-command': 'close' })
  const head = element(
    document,
    'header',
    { class: 'stream-header' },
    modeLine,
    part(
      { role: 'group', 'aria-label': 'Независимое управление трансляцией и записью' },
      output('streamWorkspaceStatus', 'waves', 'Начать трансляцию'),
      output('streamWorkspaceRecordBtn', 'rec', 'Начать запись'),
    ),
    settingsButton,
    close,
  )

  const preview = createWorkspaceStage(
    document,
    'stream',
    'preview',
    { title: 'Предпросмотр трансляции', position: 'Позиция предпросмотра', actions: ACTIONS },
    'streamWorkspacePreviewMedia',
  )
  const live = createWorkspaceStage(
    document,
    'stream',
    'live',
    { title: 'Трансляция', position: 'Позиция трансляции', actions: ACTIONS },
    'streamWorkspaceLiveMedia',
  )
  preview.head.append(element(document, 'span', { class: 'stage-mark' }, 'Предпросмотр'))
  live.head.append(element(document, 'span', { class: 'stage-mark' }, 'Эфир'))

  const take = button('TAKE →', { class: 'workspace-take-button main-button', 'data-stream-command': 'take', disabled: true })
  const mirror = button('↶ Зеркало эфира', { 'data-stream-command': 'mirror' })
  const slots = [1, 2, 3, 4].map((slot) => button(String(slot), { 'data-stream-command': `overlay-${slot}` }))
  const middle = part(
    { class: 'workspace-take', role: 'group', 'aria-label': 'Управление сценой трансляции' },
    take,
    mirror,
    part({ class: 'workspace-slots', role: 'group', 'aria-label': 'Слоты оверлеев трансляции' }, ...slots),
  )

  /* ------------------------------------------------------------ lower half */

  const tab = (label: string, name: string) => button(label, { class: 'tab', 'data-stream-workspace-tab': name })
  const tabs = {
    materials: tab('Материалы', 'materials'),
    capture: tab('Источники', 'capture'),
    player: tab('Плеер', 'player'),
    sampler: tab('Сэмплер', 'sampler'),
    overlays: tab('Оверлеи', 'overlays'),
    audio: tab('Звук', 'audio'),
  }
  const mixes = ADDITIONAL_DIRECTION_IDS.map((mixId, index) => {
    const title = `Микс физического выхода ${index + 1} в предпросмотр`
    return { mixId, button: button(String(index + 1), { title, 'aria-label': title, 'data-stream-command': `mix-${index + 1}` }) }
  })
  const mixSelector = part(
    { class: 'direction-selector', role: 'group', 'aria-label': 'Микс в предпросмотр трансляции' },
    element(document, 'span', { class: 'field-label' }, 'Микс'),
    ...mixes.map((mix) => mix.button),
  )
  const { materials, capture, ...moduleTabs } = tabs
  const bar = element(
    document,
    'nav',
    { id: 'streamTabs', class: 'workspace-tabs', 'aria-label': 'Рабочая область трансляции' },
    materials,
    capture,
    mixSelector,
    element(document, 'span', { class: 'gap' }),
    ...Object.values(moduleTabs),
  )

  const add = button('＋ Добавить', { id: 'streamMaterialAdd', 'aria-label': 'Добавить материал' })
  const grid = part({ id: 'streamMaterialGrid', class: 'workspace-grid' })
  const refreshSources = button('↻ Обновить', { id: 'streamCaptureRefreshBtn' })
  const sourceList = part(
    { id: 'streamCaptureList', class: 'source-grid' },
    element(document, 'p', { class: 'empty-place' }, 'Нажмите «Обновить», затем выберите окно или экран'),
  )
  const section = (attributes: ElementAttributes, title: string, tool: HTMLElement, ...children: Child[]) =>
    part(
      { class: 'stream-left-view', ...attributes },
      element(document, 'header', { class: 'section-title' }, element(document, 'h3', {}, title), tool),
      ...children,
    )
  const galleryList = part({ id: 'streamOverlayGalleryList', class: 'overlay-gallery-list' })
  const gallery = part(
    { id: 'streamOverlayGallery', class: 'stream-left-view', hidden: true },
    element(
      document,
      'header',
      { class: 'module-title' },
      element(document, 'strong', {}, 'Оверлеи 1–4'),
      element(document, 'span', {}, 'Выберите карточку для настройки справа'),
    ),
    galleryList,
  )

  const overlayEditor = part({ id: 'streamOverlayEditor', class: 'overlay-editor' })
  const sound = part(
    { id: 'streamAudioView', class: 'stream-sound' },
    element(document, 'p', { class: 'field-note' }, 'Плеер и сэмплер используют общие регуляторы громкости.'),
    ...SOUND.map(([label, name, key]) =>
      element(
        document,
        'label',
        { class: 'setting-line' },
        element(document, 'span', {}, label),
        element(document, 'input', {
          id: `streamAudio${name}`,
          type: 'range',
          min: 0,
          max: 100,
          value: 100,
          'aria-label': label,
          'data-stream-audio': key,
        }),
        element(document, 'strong', {}, '100%'),
      ),
    ),
  )
  const views = {
    materials: section({ id: 'streamMaterialsView' }, 'Материалы трансляции', add, grid),
    capture: section({ id: 'streamCaptureView' }, 'Источники трансляции', refreshSources, sourceList),
    player: part({ id: 'streamPlayerView' }),
    sampler: part({ id: 'streamSamplerView' }),
    overlays: part({ id: 'streamOverlayView' }, overlayEditor),
    audio: sound,
  }

  const addText = button('＋ Текст', { id: 'streamOverlayAddText' })
  const addImage = button('＋ Изображение', { id: 'streamOverlayAddImage' })
  const addLowerThird = button('＋ Нижняя треть', { id: 'streamOverlayAddLowerThird' })
  const overlayTools = part({ id: 'streamOverlayHeader', class: 'overlay-head-controls' }, addText, addImage, addLowerThird)
  const galleryButton = icon('▦', 'Показать карточки оверлеев слева', { id: 'streamGalleryBtn', hidden: true })
  const expandButton = icon('⤢', 'Развернуть рабочую область', { id: 'streamExpandBtn' })
  const sideTitle = element(document, 'strong', { id: 'streamSideTitle' })
  const sideHead = element(
    document,
    'header',
    { id: 'streamSideHeader', class: 'module-head' },
    expandButton,
    galleryButton,
    sideTitle,
    overlayTools,
  )
  const materialsPane = part({ id: 'streamMaterialsPane' }, views.materials, views.capture, gallery)
  const side = part({ id: 'streamSidePane', hidden: true }, sideHead, views.player, views.sampler, views.overlays, views.audio)
  const panes = part({ class: 'stream-panes' }, materialsPane, side)
  const lower = element(document, 'section', { id: 'streamLowerWorkspace', class: 'workspace-lower' }, bar, panes)

  /* ------------------------------------------------------------ settings */

  const sheetClose = icon('×', 'Закрыть настройки')
  const sheetMount = part({ id: 'streamSettingsMount' })
  const sheet = part(
    { id: 'streamSettingsSheet', class: 'stream-settings-sheet', hidden: true },
    element(document, 'header', { class: 'section-title' }, element(document, 'h2', {}, 'Настройки трансляции'), sheetClose),
    sheetMount,
  )

  const root = element(
    document,
    'section',
    {
      id: 'streamWorkspacePanel',
      class: 'workspace-panel',
      'aria-label': 'Рабочая область трансляции',
      // The pictures of the studio give way to it.
      'data-studio-overlay': true,
      tabindex: -1,
      hidden: true,
    },
    head,
    part({ class: 'workspace-stages' }, preview.root, middle, live.root),
    lower,
    sheet,
  )
  document.body.append(root)

  return {
    root,
    modeLine,
    settingsButton,
    close,
    preview,
    live,
    take,
    mirror,
    slots,
    tabs,
    mixes,
    add,
    grid,
    refreshSources,
    sourceList,
    gallery,
    galleryList,
    galleryButton,
    views,
    overlayEditor,
    overlayTools,
    addText,
    addImage,
    addLowerThird,
    expandButton,
    sideTitle,
    sideHead,
    side,
    materialsPane,
    lower,
    sheet,
    sheetClose,
    sheetMount,
  }
}

export type StreamWorkspacePanel = ReturnType<typeof createStreamWorkspacePanel>
