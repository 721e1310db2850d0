/** The languages of the interface, each by its own name, in the order of the menu. */
export const INTERFACE_LANGUAGES = Object.freeze([
  { code: 'ru', label: 'Русский' },
  { code: 'en', label: 'English' },
  { code: 'de', label: 'Deutsch' },
  { code: 'es', label: 'Español' },
  { code: 'it', label: 'Italiano' },
  { code: 'zh-CN', label: '简体中文' },
  { code: 'ja', label: '日本語' },
  { code: 'fr', label: 'Français' },
  { code: 'pt', label: 'Português' },
  { code: 'ko', label: '한국어' },
  { code: 'tr', label: 'Türkçe' },
  { code: 'pl', label: 'Polski' },
] as const)

export type InterfaceLanguage = (typeof INTERFACE_LANGUAGES)[number]['code']

/** Every text of the interface is written in it. */
export const DEFAULT_LANGUAGE: InterfaceLanguage = 'ru'
