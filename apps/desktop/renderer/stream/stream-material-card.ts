import type { MaterialFileKind } from '#contracts/material/material-selection.ts'
import { isLiveSlideShow } from '#contracts/project/normalize-catalog.ts'
import { isStudioMadeName } from '../../localization/studio-made-name.ts'
import { describeMaterialImportFailure } from '../material/describe-material-import-failure.ts'
import { paintMaterialThumbnail } from '../material/paint-material-thumbnail.ts'
import { element, setControlActive, setControlTitle } from '../toolkit/element.ts'
import type { StageRole, StreamCatalogItem } from './stream-catalog-read-model.ts'
import type { MaterialPatch } from './stream-material-actions.ts'

export type CardAction = 'prepare' | 'control' | 'settings' | 'mute' | 'volume' | 'loop' | 'pingpong'

export interface ShownCard extends StreamCatalogItem {
  /** Its place in the list, from 1. */
  readonly order: number
  readonly stages: readonly StageRole[]
  /** What the operator has set and the owner does not know yet keeps its place. */
  readonly unsettled: MaterialPatch | undefined
}

const TITLES: Readonly<Record<CardAction, string>> = {
  prepare: 'Открыть и подготовить презентацию',
  control: 'Перейти в управление презентацией',
  settings: 'Настройки материала',
  mute: 'Звук материала',
  volume: 'Уровень материала',
  loop: 'Зациклить материал',
  pingpong: 'Бесконечный реверсивный цикл',
}
const SIGNS: Readonly<Record<Exclude<CardAction, 'prepare' | 'mute'>, string>> = {
  control: '↪',
  settings: '⚙',
  volume: '▥',
  loop: '↻',
  pingpong: '∞',
}
const FOOTAGE_IS_SILENT = 'В режиме футажа звук отключается автоматически.'
const PLACES: Readonly<Record<StageRole, string>> = { preview: 'Предпросмотр', live: 'Эфир' }

type Material = StreamCatalogItem['material']

export const isAudible = ({ kind, metadata }: Material): boolean =>
  kind === 'audio' || kind === 'capture' || (kind === 'video' && metadata?.['hasAudio'] === true)

export const canLoop = (material: Material): boolean =>
  ['video', 'pdf', 'image-folder', 'audio'].includes(material.kind) ||
  (material.kind === 'presentation' && !isLiveSlideShow(material))

const isOn = ({ settings }: Material, name: string): boolean => settings[name] === true

/** Footage that runs forth and back has no sound. */
export const isFootage = (material: Material): boolean => material.kind === 'video' && isOn(material, 'pingPong')
export const isSilent = (material: Material): boolean => isFootage(material) || isOn(material, 'muted')
export const volumeOf = ({ settings }: Material): number => Number(settings['volume'] ?? 100)

function actionsOf({ material, status }: StreamCatalogItem): readonly CardAction[] {
  if (isLiveSlideShow(material)) return status === 'ready' ? ['prepare', 'control'] : ['prepare']
  // A composition has an editor instead, which only the main desk has.
  if (material.kind === 'composition') return []
  return [
    'settings',
    ...(isAudible(material) ? (['mute', 'volume'] as const) : []),
    ...(canLoop(material) ? (['loop'] as const) : []),
    ...(material.kind === 'video' ? (['pingpong'] as const) : []),
  ]
}

/** A material of a workspace: its picture, its name, and what can be done with it during the show. */
export function createStreamMaterialCard(document: Document, materialId: string) {
  const area = element(document, 'div', { class: 'media-preview' })
  const name = element(document, 'span', { class: 'media-title-name', dir: 'auto' })
  const footer = element(document, 'div', { class: 'media-footer' })
  const level = element(document, 'input', {
    type: 'range',
    class: 'stream-card-level',
    min: 0,
    max: 100,
    step: 1,
    'aria-label': 'Громкость материала',
    'data-stream-card-level': true,
    hidden: true,
  })
  const remove = element(document, 'button', { type: 'button', class: 'icon-button', 'data-stream-card-remove': true }, '×')
  setControlTitle(remove, 'Удалить материал')
  const root = element(
    document,
    'div',
    { class: 'stream-material-card', role: 'group', tabindex: 0, 'data-stream-material': materialId },
    area,
    element(document, 'div', { class: 'media-title' }, name),
    level,
    footer,
    remove,
  )
  let buttons: readonly (readonly [CardAction, HTMLButtonElement])[] = []
  let offered = ''
  let shown: ShownCard | undefined

  function offer(item: StreamCatalogItem): void {
    const actions = actionsOf(item)
    const key = [...actions, item.status].join()
    if (key === offered) return
    offered = key
    buttons = actions.map((action) => {
      const text = action === 'prepare' ? 'Подготовить' : action === 'mute' ? '🔊' : SIGNS[action]
      const button = element(document, 'button', { type: 'button', 'data-stream-card-action': action }, text)
      setControlTitle(button, TITLES[action])
      if (action === 'prepare') {
        button.className = 'prepare-button'
        button.disabled = item.status === 'preparing' || item.status === 'ready'
        if (item.status === 'preparing') button.textContent = 'Подготовка…'
      }
      return [action, button] as const
    })
    footer.replaceChildren(...buttons.map(([, button]) => button))
  }

  function paintButtons({ material, unsettled }: ShownCard): void {
    const active: Readonly<Partial<Record<CardAction, boolean>>> = {
      mute: isSilent(material),
      loop: isOn(material, 'loop'),
      // As it was asked for: it can be taken back long before there is footage.
      pingpong: (unsettled?.['pingPong'] ?? material.settings['pingPong']) === true,
      volume: !level.hidden,
    }
    for (const [action, button] of buttons) {
      const isActive = active[action]
      if (isActive !== undefined) setControlActive(button, isActive)
      if (action !== 'mute') continue
      button.disabled = isFootage(material)
      button.textContent = isActive ? '🔇' : '🔊'
      setControlTitle(button, button.disabled ? FOOTAGE_IS_SILENT : TITLES.mute)
    }
  }

  function nameCard({ material, error }: StreamCatalogItem): void {
    const failure =
      error &&
      describeMaterialImportFailure({
        ok: false,
        kind: material.kind as MaterialFileKind,
        error: { code: error.code ?? '', message: error.message },
      })
    const isTranslated = failure !== null || isStudioMadeName(material.name)
    name.toggleAttribute('data-localize-display-name', isTranslated)
    root.toggleAttribute('data-material-name-title', !isTranslated)
    name.textContent = failure ? failure.heading : material.name
    root.title = failure ? `${failure.heading}. ${failure.reason}` : material.name
    root.setAttribute('aria-label', name.textContent)
  }

  return {
    root,
    area,
    show(card: ShownCard): void {
      const { material, status, stages, order, unsettled } = card
      shown = card
      root.className = `stream-material-card ${status}`
      root.classList.toggle('preview-active', stages.includes('preview'))
      root.classList.toggle('program-active', stages.includes('live'))
      root.dataset['materialOrder'] = String(order)
      // The frames say it to the eye.
      if (stages.length > 0) root.setAttribute('aria-description', stages.map((stage) => PLACES[stage]).join('; '))
      else root.removeAttribute('aria-description')
      nameCard(card)
      paintMaterialThumbnail(area, card)
      offer(card)
      if (!isAudible(material)) level.hidden = true
      paintButtons(card)
      if (document.activeElement !== level && !unsettled) level.value = String(volumeOf(material))
    },
    repaint(): void {
      if (shown) paintMaterialThumbnail(area, shown)
    },
    toggleLevel(): void {
      level.hidden = !level.hidden
      if (shown) paintButtons(shown)
    },
    dispose(): void {
      for (const video of area.querySelectorAll('video')) video.pause()
      root.remove()
    },
  }
}

export type StreamMaterialCard = ReturnType<typeof createStreamMaterialCard>
