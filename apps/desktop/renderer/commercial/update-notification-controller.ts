/*
 * Shows a banner when a commercial snapshot reports a newer version, and marks the settings button
 * and the updates tab with a class. Snapshots arrive by subscription and from an explicit check,
 * and both go through the same render step. Dismissed versions are remembered in memory for the
 * life of the controller. Disposal stops the subscription and removes both the banner and the
 * marks.
 */
import type { CommercialSnapshot } from '#contracts/commercial/commercial-command.ts'
import type { CommercialPort } from '../settings/commercial-sections.ts'
import { element } from '../toolkit/element.ts'

export interface UpdateNotificationOptions {
  readonly document: Document
  readonly commercial: CommercialPort
  /** The first look waits for it, however it ends. */
  readonly startAfter: Promise<unknown>
}

const MOST_NOTES = 3
const MARK = 'update-available'

/** Tells once that there is a newer studio, without standing in anybody's way. */
export function createUpdateNotificationController({ document, commercial, startAfter }: UpdateNotificationOptions) {
  const dismissed = new Set<string>()
  // The version last rendered as available; this is what a dismissal records.
  let shownVersion = ''
  let isChecking = false
  let disposed = false

  const title = element(document, 'strong', {})
  const notes = element(document, 'ul', {})
  const button = (text: string, press: () => void, attributes: object = {}) => {
    const made = element(document, 'button', { type: 'button', ...attributes }, text)
    made.addEventListener('click', press)
    return made
  }
  const banner = element(
    document,
    'aside',
    { class: 'update-banner', role: 'status', hidden: true, 'data-native-occlusion': true },
    title,
    button('×', dismiss, { class: 'icon-button', 'aria-label': 'Закрыть' }),
    notes,
    element(document, 'p', {}, 'Обновление можно установить сейчас или позже из раздела «О программе и обновления».'),
    element(
      document,
      'div',
      { class: 'studio-dialog-actions' },
      button('Позже', dismiss),
      button('Посмотреть обновление', show, { class: 'main-button' }),
    ),
  )
  document.body.append(banner)

  const settingsButton = () => document.querySelector<HTMLElement>('#appSettingsBtn')
  const updatesTab = () => document.querySelector<HTMLElement>('[data-app-settings-tab="updates"]')

  function mark(isAvailable: boolean): void {
    // Both elements are looked up at each call, and one that is not in the page is skipped.
    for (const marked of [settingsButton(), updatesTab()]) marked?.classList.toggle(MARK, isAvailable)
  }

  function dismiss(): void {
    dismissed.add(shownVersion)
    banner.hidden = true
  }

  function show(): void {
    banner.hidden = true
    // The settings button is pressed only while the panel carries the hidden class; an open panel
    // goes straight to the tab.
    if (document.querySelector('#appSettingsPanel')?.classList.contains('hidden')) settingsButton()?.click()
    updatesTab()?.click()
  }

  function render({ update }: CommercialSnapshot): void {
    if (disposed) return
    const { state, version = '', releaseNotes = [] } = update
    // An available state without a version does not count, since there would be nothing to name or
    // to remember as dismissed.
    const isAvailable = state === 'available' && version !== ''
    mark(isAvailable)
    // Dismissal holds per version: after 2.0 is dismissed, 2.1 still brings the banner back, while
    // the marks stay on for both.
    banner.hidden = !isAvailable || dismissed.has(version)
    if (!isAvailable) return
    shownVersion = version
    title.textContent = `Доступна новая версия ${version}`
    notes.replaceChildren(...releaseNotes.slice(0, MOST_NOTES).map((note) => element(document, 'li', { translate: 'no' }, note)))
  }

  async function check(): Promise<void> {
    // Overlapping calls return at once instead of starting a second check.
    if (isChecking || disposed) return
    isChecking = true
    try {
      await commercial.command({ type: 'update.check.v1' })
      render(await commercial.command<CommercialSnapshot>({ type: 'commercial.snapshot.v1' }))
    } catch {
      // The settings and the journal tell it to whoever asks.
    } finally {
      isChecking = false
    }
  }

  const unsubscribe = commercial.subscribe(({ state }) => render(state))
  // Passing check for both outcomes starts the first look even if the awaited promise rejects.
  startAfter.then(check, check)

  return Object.freeze({
    check,
    render,
    dispose(): void {
      // Set first, because a check still in flight may call render later, which would put the
      // marks back.
      disposed = true
      unsubscribe()
      mark(false)
      banner.remove()
    },
  })
}
