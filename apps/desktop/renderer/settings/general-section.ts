import { DEFAULT_LANGUAGE, INTERFACE_LANGUAGES } from '../../localization/interface-languages.ts'
import { element } from '../toolkit/element.ts'
import { settingNote, settingRow } from '../toolkit/setting-row.ts'
import type { SettingsControl, SettingsSection } from './settings-section.ts'

export interface LanguageSettings {
  /** The language at the start of the page. */
  readonly initial: string
  readonly current: () => string
  /** Shows the page in this language and keeps it. Fails when either does not work. */
  readonly change: (code: string) => Promise<unknown>
}

const NOT_CHANGED = 'Не удалось применить или сохранить язык интерфейса.'

/** Language and looks of the studio. */
export function createGeneralSection(document: Document, languageSettings: LanguageSettings | undefined): SettingsSection {
  const language = element(
    document,
    'select',
    { 'data-interface-language': true, disabled: !languageSettings },
    ...INTERFACE_LANGUAGES.map(({ code, label }) =>
      element(document, 'option', { value: code, lang: code, translate: 'no' }, label),
    ),
  )
  language.value = languageSettings?.initial ?? DEFAULT_LANGUAGE
  const looks = element(document, 'select', { disabled: true }, element(document, 'option', {}, 'ЛИРDarave'))
  const status = element(document, 'output', { role: 'status', class: 'section-status', 'data-interface-language-status': true })
  let changes = 0

  async function changeLanguage({ value }: SettingsControl, isCommitted: boolean): Promise<void> {
    if (!languageSettings || !isCommitted) return
    const own = (changes += 1)
    status.textContent = ''
    try {
      await languageSettings.change(value)
    } catch {
      if (own !== changes) return
      language.value = languageSettings.current()
      status.textContent = NOT_CHANGED
    }
  }

  const group = element(
    document,
    'div',
    { class: 'settings-group' },
    settingRow(document, 'Язык интерфейса', language, settingNote(document, 'Все окна и элементы управления')),
    settingRow(document, 'Оформление', looks, settingNote(document, 'Единый утверждённый интерфейс программы')),
  )
  return {
    page: [group, status],
    changes: { 'data-interface-language': (control, isCommitted) => void changeLanguage(control, isCommitted) },
  }
}
