import { createWorkspaceStage } from '../stream/workspace-stage.ts'
import { element } from '../toolkit/element.ts'

const ACTIONS = { restart: 'Сначала', previous: 'Назад', play: 'Воспроизвести', pause: 'Пауза', next: 'Вперёд' }

/** The workspace of a further output: the same desk again, below the head. */
export function createDirectionWorkspacePanel(document: Document) {
  const button = (label: string, attributes: Readonly<Record<string, string | boolean>>) =>
    element(document, 'button', { type: 'button', ...attributes }, label)
  const title = element(document, 'h2', { id: 'directionTitle' }, 'Физический выход')
  const status = element(document, 'p', { id: 'directionStatus', role: 'status' })
  const settings = button('⚙', {
    id: 'directionSettingsBtn',
    class: 'icon-button',
    title: 'Настройки физического выхода',
    'aria-label': 'Настройки физического выхода',
  })
  const closeTitle = 'Закрыть область физического выхода'
  const close = button('×', { id: 'directionCloseBtn', class: 'icon-button', title: closeTitle, 'aria-label': closeTitle })

  const preview = createWorkspaceStage(
    document,
    'direction',
    'preview',
    { title: 'Предпросмотр', position: 'Позиция предпросмотра', actions: ACTIONS },
    'directionWorkspacePreviewMedia',
  )
  const program = createWorkspaceStage(
    document,
    'direction',
    'live',
    { title: 'Основной экран', position: 'Позиция основного экрана', actions: ACTIONS },
    'directionWorkspaceProgramMedia',
  )
  const air = button('ЭФИР', { id: 'directionAirBtn', class: 'air-button' })
  const take = button('TAKE →', {
    id: 'directionTakeBtn',
    class: 'workspace-take-button main-button',
    'aria-label': 'TAKE физического выхода',
    disabled: true,
  })

  const tab = (label: string, section: string) => button(label, { class: 'tab', 'data-stream-workspace-tab': section })
  const tabs = {
    materials: tab('Материалы', 'materials'),
    capture: tab('Источники', 'capture'),
    library: tab('Из общего каталога', 'library'),
  }
  const add = button('＋ Добавить', { id: 'directionMaterialAdd', 'aria-label': 'Добавить материал' })
  const choosePage = button('Выбрать или создать страницу', { id: 'directionPageBtn', hidden: true })
  const grid = element(document, 'div', { id: 'directionMaterialGrid', class: 'workspace-grid' })
  const refreshSources = button('Обновить источники', { id: 'directionCaptureRefreshBtn' })
  const sourceList = element(document, 'div', { id: 'directionCaptureList', class: 'source-grid' })
  const sources = element(document, 'div', { class: 'workspace-sources', hidden: true }, refreshSources, sourceList)
  const materials = element(
    document,
    'section',
    { id: 'directionMaterials', class: 'workspace-lower', 'aria-label': 'Материалы' },
    element(
      document,
      'nav',
      { class: 'workspace-tabs', 'aria-label': 'Разделы материалов' },
      ...Object.values(tabs),
      element(document, 'span', { class: 'gap' }),
      choosePage,
      add,
    ),
    grid,
    sources,
  )

  const root = element(
    document,
    'section',
    {
      id: 'directionWorkspacePanel',
      class: 'direction-workspace-panel workspace-panel hidden',
      'aria-labelledby': title.id,
      tabindex: -1,
    },
    element(document, 'header', { class: 'workspace-head' }, title, status, settings, close),
    element(
      document,
      'div',
      { class: 'workspace-stages' },
      preview.root,
      element(document, 'div', { class: 'workspace-take', role: 'group', 'aria-label': 'Управление выходом' }, air, take),
      program.root,
    ),
    materials,
  )
  document.body.append(root)
  return {
    root,
    title,
    status,
    settings,
    close,
    preview,
    program,
    air,
    take,
    tabs,
    add,
    choosePage,
    grid,
    refreshSources,
    sourceList,
    sources,
    materials,
  }
}

export type DirectionWorkspacePanel = ReturnType<typeof createDirectionWorkspacePanel>
