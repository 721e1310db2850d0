import { isStudioMadeName } from '../../../localization/studio-made-name.ts'
import { element } from '../../toolkit/element.ts'
import { SECTIONS, type MaterialSection, type SectionId } from './settings-section.ts'
import { createTabStrip } from './tab-strip.ts'

export interface PanelParts {
  readonly preview: readonly HTMLElement[]
  readonly sections: Readonly<Record<SectionId, MaterialSection>>
}

const isSection = (key: string): key is SectionId => SECTIONS.some(([own]) => own === key)

/** The frame around the settings of one material: what it is and looks like, the strip of sections, and the way back. */
export function createSettingsPanel(document: Document, { preview, sections }: PanelParts) {
  const name = element(document, 'strong', { class: 'one-line', dir: 'auto' })
  const pages = SECTIONS.map(([key, title]) => ({
    key,
    title,
    tab: element(
      document,
      'button',
      { type: 'button', class: 'tab', role: 'tab', 'data-settings-tab': key, 'aria-controls': `materialSettings-${key}` },
      title,
    ),
    page: element(
      document,
      'section',
      { id: `materialSettings-${key}`, role: 'tabpanel', 'data-settings-section': key, 'aria-label': title },
      ...sections[key].page,
    ),
  }))
  const strip = element(
    document,
    'div',
    { class: 'tab-line material-settings-tabs', role: 'tablist', 'aria-label': 'Разделы настроек' },
    ...pages.map(({ tab }) => tab),
  )
  const scroll = createTabStrip(strip)
  const reset = element(document, 'button', { type: 'button', 'data-settings-reset': true, disabled: true }, 'Сброс')
  const root = element(
    document,
    'aside',
    {
      class: 'settings-panel material-settings-panel material-settings-panel-v2 hidden',
      'aria-label': 'Настройки материала',
      'aria-hidden': 'true',
    },
    element(document, 'header', {}, element(document, 'p', { class: 'field-note' }, 'Настройки материала'), name, ...preview),
    strip,
    element(document, 'div', { class: 'material-settings-pages' }, ...pages.map(({ page }) => page)),
    element(
      document,
      'footer',
      {},
      reset,
      element(document, 'button', { type: 'button', 'data-settings-close': true }, 'Закрыть'),
    ),
  )
  document.body.append(root)
  strip.addEventListener('wheel', scroll.wheel, { passive: false })
  let active: SectionId = 'screen'

  function showSection(key: string, scrolling: 'instant' | 'smooth' = 'instant'): void {
    active = isSection(key) ? key : 'screen'
    for (const { key: own, title, tab, page } of pages) {
      const isActive = own === active
      tab.classList.toggle('active', isActive)
      tab.setAttribute('aria-selected', String(isActive))
      page.hidden = !isActive
      if (!isActive) continue
      scroll.centre(tab, scrolling)
      reset.title = `Сбросить только раздел «${title}»`
    }
  }
  showSection(active)

  return Object.freeze({
    root,
    showSection,
    activeSection: () => active,
    isOpen: () => !root.classList.contains('hidden'),
    showName(text: string): void {
      name.translate = isStudioMadeName(text)
      name.textContent = text
    },
    appear(isShown: boolean): void {
      root.classList.toggle('hidden', !isShown)
      root.setAttribute('aria-hidden', String(!isShown))
      reset.disabled = !isShown
      if (isShown) showSection(active)
    },
    focusTab: () => pages.find(({ key }) => key === active)?.tab.focus({ preventScroll: true }),
    dispose(): void {
      scroll.dispose()
      root.remove()
    },
  })
}

export type MaterialSettingsPanel = ReturnType<typeof createSettingsPanel>
