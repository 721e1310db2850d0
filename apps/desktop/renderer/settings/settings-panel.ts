import { codedError } from '#contracts/core/coded-error.ts'
import { element, setControlActive } from '../toolkit/element.ts'
import {
  SECTIONS,
  type SectionPlace,
  type SettingsControl,
  type SettingsSection,
  type SettingsSectionId,
} from './settings-section.ts'

export interface SettingsPanelOptions {
  readonly document: Document
  /** Whether this system keeps permissions that the operator can look through. */
  readonly hasPermissions: () => Promise<boolean>
}

/** Sent on the document by every panel of settings that opens: only one is open at a time. */
const PANEL_OPENED = 'lyr-settings-panel-open'
const EMBEDDED = 'stream-settings-embedded'
/** Between the panel and the button that opens it, in pixels. */
const GAP = 4

const isKnown = (id: string): id is SettingsSectionId => SECTIONS.some(([own]) => own === id)

const isControl = (target: EventTarget | null): target is SettingsControl =>
  target instanceof HTMLInputElement || target instanceof HTMLSelectElement || target instanceof HTMLTextAreaElement

/** The first row whose attribute stands on the element or around it. */
function findRow<Act>(table: Readonly<Record<string, Act>> | undefined, target: Element) {
  for (const [mark, act] of Object.entries(table ?? {})) {
    const marked = target.closest<HTMLElement>(`[${mark}]`)
    if (marked) return { marked, act }
  }
  return undefined
}

/**
 * The frame of all settings: it opens under its button, leads from section to section, and passes clicks and changes on to them.
 * The workspace of the stream can borrow it, with two of its sections.
 */
export function createSettingsPanel({ document, hasPermissions }: SettingsPanelOptions) {
  const window = document.defaultView ?? globalThis.window
  const openButton = document.querySelector<HTMLButtonElement>('.lyr-settings .settings-glass-btn')
  if (!openButton) throw codedError('APP_SETTINGS_BUTTON_UNAVAILABLE', 'APP_SETTINGS_BUTTON_UNAVAILABLE')
  openButton.id = 'appSettingsBtn'
  openButton.disabled = false

  const ending = new AbortController()
  const { signal } = ending
  const sections = new Map<SettingsSectionId, { readonly section: SettingsSection; readonly page: HTMLElement }>()
  let active: SettingsSectionId = 'general'
  /** Where the panel is on loan, what waits for it at home, and where the operator was before. */
  let loan: { readonly target: Element; readonly home: Comment; readonly before: SettingsSectionId } | undefined

  /* ------------------------------------------------------------ the panel */

  const tab = (id: SettingsSectionId, title: string, kind: string) =>
    element(document, 'button', { type: 'button', class: kind, 'data-app-settings-tab': id }, title)
  const permissions = element(
    document,
    'button',
    { type: 'button', class: 'row', 'data-open-permissions': true, hidden: true },
    'Разрешения macOS',
  )
  const navigation = element(
    document,
    'nav',
    { 'aria-label': 'Разделы настроек' },
    permissions,
    element(document, 'button', { type: 'button', class: 'row', 'data-app-settings-close': true }, 'Закрыть настройки'),
  )
  const caption = element(document, 'h2', { 'data-app-settings-caption': true }, 'Общие')
  const outputTabs = element(document, 'nav', {
    class: 'app-settings-output-tabs-v2 tab-line',
    'aria-label': 'Разделы настроек',
    hidden: true,
  })
  const pages = element(
    document,
    'div',
    { class: 'settings-pages' },
    element(document, 'header', {}, element(document, 'p', {}, 'Настройки ЛИР Студии'), caption),
    outputTabs,
  )
  const panel = element(
    document,
    'aside',
    { id: 'appSettingsPanel', class: 'app-settings-panel-v2 hidden', 'aria-label': 'Настройки', 'aria-hidden': 'true' },
    navigation,
    pages,
  )
  document.body.append(panel)

  const isOpen = () => !panel.classList.contains('hidden')

  function appear(isShown: boolean): void {
    panel.classList.toggle('hidden', !isShown)
    panel.setAttribute('aria-hidden', String(!isShown))
    openButton?.setAttribute('aria-expanded', String(isShown && !loan))
  }

  /** Room for names that the operator can read: the panel begins below its button, wherever that is. */
  function align(): void {
    if (!loan && openButton) panel.style.top = `${Math.ceil(openButton.getBoundingClientRect().bottom + GAP)}px`
  }

  /* ------------------------------------------------------------ sections */

  /** Puts a section in its place. What the studio can't do here is not offered. */
  function add(id: SettingsSectionId, section: SettingsSection): void {
    const place = SECTIONS.findIndex(([own]) => own === id)
    const title = SECTIONS[place]?.[1] ?? ''
    const page = element(
      document,
      'section',
      { 'data-app-settings-page': id, 'aria-label': title, class: id === active ? null : 'hidden' },
      ...section.page,
    )
    sections.set(id, { section, page })
    pages.append(page)
    const next = SECTIONS.slice(place + 1).find(([later]) => sections.has(later))
    const button = tab(id, title, 'row')
    navigation.insertBefore(button, next ? navigation.querySelector(`[data-app-settings-tab="${next[0]}"]`) : permissions)
    setControlActive(button, id === active)
    if (id === 'stream' || id === 'record') outputTabs.append(tab(id, title, 'tab'))
  }

  function activate(id: string): void {
    const chosen = isKnown(id) ? sections.get(id) : undefined
    if (!isKnown(id) || !chosen) return
    if (id !== active) sections.get(active)?.section.deactivate?.()
    active = id
    for (const button of panel.querySelectorAll<HTMLElement>('[data-app-settings-tab]'))
      setControlActive(button, button.dataset['appSettingsTab'] === id)
    for (const { page } of sections.values()) page.classList.toggle('hidden', page !== chosen.page)
    // The title as the code knows it: what the page shows is in the language of the moment.
    caption.textContent = SECTIONS.find(([own]) => own === id)?.[1] ?? ''
    for (const wide of ['midi', 'screens']) panel.classList.toggle(`${wide}-page-active`, id === wide)
    if (!signal.aborted) chosen.section.activate?.()
  }

  function report(error: unknown): void {
    if (signal.aborted) return
    const show = sections.get(active)?.section.showFailure
    if (show) show(error)
    else console.error('[STUDIO SETTINGS ACTION]', error)
  }

  const placeOf = (id: SettingsSectionId): SectionPlace => ({
    isActive: () => active === id,
    isShown: () => active === id && isOpen(),
    isDisposed: () => signal.aborted,
    async run(action, onError = report) {
      if (signal.aborted) return
      try {
        await action()
      } catch (error) {
        onError(error)
      }
    },
  })

  /* ------------------------------------------------------------ opening and closing */

  function close(): void {
    const hadFocus = panel.contains(document.activeElement)
    sections.get(active)?.section.deactivate?.()
    appear(false)
    if (hadFocus && !loan) openButton?.focus({ preventScroll: true })
  }

  function open(): void {
    restoreMount()
    document.dispatchEvent(new CustomEvent(PANEL_OPENED, { detail: { panel: 'app' } }))
    align()
    appear(true)
    activate(active)
    navigation.querySelector<HTMLElement>('.active')?.focus({ preventScroll: true })
  }

  function mountStream(target: Element | null | undefined): void {
    if (!target) throw new TypeError('STREAM_SETTINGS_MOUNT_REQUIRED')
    if (loan?.target === target) return appear(true)
    restoreMount()
    const home = document.createComment('app-settings-home')
    panel.before(home)
    loan = { target, home, before: active }
    target.append(panel)
    panel.classList.add(EMBEDDED)
    panel.style.top = ''
    outputTabs.hidden = false
    appear(true)
    activate('stream')
  }

  function restoreMount(): void {
    if (!loan) return
    const { home, before } = loan
    loan = undefined
    home.replaceWith(panel)
    panel.classList.remove(EMBEDDED)
    outputTabs.hidden = true
    close()
    activate(before)
  }

  /* ------------------------------------------------------------ what the operator does */

  openButton.addEventListener('click', () => (isOpen() ? close() : open()), { signal })
  window.addEventListener('resize', align, { signal })
  document.addEventListener(
    PANEL_OPENED,
    (event) => {
      if ((event as CustomEvent<{ readonly panel: string }>).detail.panel !== 'app') close()
    },
    { signal },
  )
  panel.addEventListener(
    'click',
    ({ target }) => {
      if (!(target instanceof Element)) return
      const wanted = target.closest<HTMLElement>('[data-app-settings-tab]')
      if (wanted) return activate(wanted.dataset['appSettingsTab'] ?? '')
      if (target.closest('[data-app-settings-close]')) return close()
      for (const { section } of sections.values()) {
        const row = findRow(section.clicks, target)
        if (row) return row.act(row.marked)
      }
    },
    { signal },
  )
  function follow({ target, type }: Event): void {
    if (!isControl(target)) return
    for (const { section } of sections.values()) {
      const row = findRow(section.changes, target)
      if (row) return row.act(target, type === 'change')
    }
  }
  for (const type of ['input', 'change']) panel.addEventListener(type, follow, { signal })
  panel.addEventListener(
    'keydown',
    (event) => {
      // An open list or menu takes the key for itself; the workspace that borrowed the panel closes its own sheet.
      const isOthers = panel.querySelector('select:open') ?? document.querySelector(":popover-open:not([role='tooltip'])")
      if (event.key !== 'Escape' || event.defaultPrevented || loan || isOthers) return
      event.stopPropagation()
      close()
    },
    { signal },
  )
  hasPermissions().then(
    (isThere) => (permissions.hidden = !isThere),
    () => undefined,
  )

  return Object.freeze({
    add,
    placeOf,
    open,
    close,
    activate,
    getActiveSection: () => active,
    mountStream,
    restoreMount,
    dispose(): void {
      if (signal.aborted) return
      ending.abort()
      sections.get(active)?.section.deactivate?.()
      restoreMount()
      for (const { section } of sections.values()) section.dispose?.()
      panel.remove()
    },
  })
}

export type SettingsPanel = ReturnType<typeof createSettingsPanel>
