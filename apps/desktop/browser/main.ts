import { createInterfaceLanguageController } from '../localization/interface-language-controller.ts'
import { createInterfaceTranslators } from '../localization/interface-translators.ts'
import type { Catalogue } from '../localization/translator.ts'
import { openLyrBrowser } from './lyr-browser.ts'
import { createStrip } from './strip.ts'

const loadTranslator = createInterfaceTranslators(async (language) => {
  const answer = await fetch(`locales/${language}.json`)
  return (await answer.json()) as Catalogue
})
const languages = createInterfaceLanguageController({ document, loadTranslator })

createStrip({
  document,
  browser: openLyrBrowser(),
  speak(language) {
    languages.setLanguage(language).catch((error: unknown) => console.error('[LYR2 BROWSER INTERFACE LANGUAGE FAILED]', error))
  },
})
