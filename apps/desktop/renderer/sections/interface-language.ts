import { ownField } from '#contracts/core/shape.ts'
import {
  createInterfaceLanguageController,
  type InterfaceLanguageController,
} from '../../localization/interface-language-controller.ts'
import { createInterfaceTranslators, normalizeInterfaceLanguage } from '../../localization/interface-translators.ts'
import type { Catalogue } from '../../localization/translator.ts'
import type { PageRoot, PageSection } from '../page-root.ts'
import type { LanguageSettings } from '../settings/general-section.ts'

declare module '../page-root.ts' {
  interface PageServices {
    interfaceLanguage: InterfaceLanguageController
    languageSettings: LanguageSettings
  }
}

function buildLanguage(root: PageRoot): void {
  const { document } = root
  const preferences = root.need('preferences')
  const loadTranslator = createInterfaceTranslators(async (language) => {
    const answer = await fetch(`locales/${language}.json`)
    if (!answer.ok) throw new Error(`LANGUAGE_${answer.status}`)
    return (await answer.json()) as Catalogue
  })
  const controller = root.provide('interfaceLanguage', createInterfaceLanguageController({ document, loadTranslator }))
  root.provide('languageSettings', {
    initial: normalizeInterfaceLanguage(ownField(preferences.get('interface'), 'language')),
    current: () => controller.language,
    async change(code) {
      root.need('tooltip').hide()
      const hasChanged = await controller.setLanguage(code)
      // Whoever was overtaken leaves the choice to the newer one.
      if (hasChanged || controller.language === code) await preferences.persist('interface', { language: controller.language })
    },
  })
  root.atShutdown('interface-language', 1, controller.dispose)
}

async function applyLanguage(root: PageRoot): Promise<void> {
  const { initial, current } = root.need('languageSettings')
  try {
    await root.need('interfaceLanguage').setLanguage(initial)
  } catch (error) {
    console.error('[LYR2 INTERFACE LANGUAGE LOAD FAILED]', error)
    const select = root.document.querySelector<HTMLSelectElement>('[data-interface-language]')
    const status = root.document.querySelector('[data-interface-language-status]')
    if (select) select.value = current()
    if (status) status.textContent = 'Не удалось применить или сохранить язык интерфейса.'
  }
}

export const interfaceLanguageSection: PageSection = {
  name: 'interface language',
  steps: { 7: buildLanguage, 83: applyLanguage },
}
