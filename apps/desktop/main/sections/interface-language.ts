import { ownField } from '#contracts/core/shape.ts'
import { createInterfaceTranslators } from '../../localization/interface-translators.ts'
import { sourceTranslator, type Translator } from '../../localization/translator.ts'
import { readCatalogue } from '../read-catalogue.ts'
import type { MainSection, Root } from '../root.ts'

declare module '../root.ts' {
  interface Services {
    /** The operator's language, as the dialogs of the main process speak it. */
    interfaceLanguage: {
      /** Keeps the choice and speaks so from now on. Fails, and changes nothing, when either does not work. */
      readonly store: (value: unknown) => Promise<unknown>
      /** Its code. */
      readonly current: () => string
    }
  }
}

async function buildLanguage(root: Root): Promise<void> {
  const preferences = root.need('preferences')
  const load = createInterfaceTranslators(readCatalogue)
  let spoken = sourceTranslator
  function use(translator: Translator): void {
    spoken = translator
    root.texts.use(translator)
  }
  try {
    use(await load(ownField(await preferences.read('interface'), 'language')))
  } catch (error) {
    console.error('[LYR2 INTERFACE PREFERENCE READ FAILED]', error)
    use(sourceTranslator)
  }
  root.provide('interfaceLanguage', {
    current: () => spoken.language,
    async store(value) {
      const translator = await load(ownField(value, 'language'))
      const answer = await preferences.write('interface', { language: translator.language })
      use(translator)
      const browsers = root.find('managedBrowsers')
      for (const slot of browsers?.openSlots() ?? [])
        browsers?.tell(slot, { type: 'interface-language', language: translator.language })
      return answer
    },
  })
}

export const interfaceLanguageSection: MainSection = { name: 'interface language', steps: { 28: buildLanguage } }
