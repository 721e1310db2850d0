import { readFile } from 'node:fs/promises'
import { ownField } from '#contracts/core/shape.ts'
import { createInterfaceTranslators } from '../../localization/interface-translators.ts'
import { sourceTranslator, type Catalogue, type Translator } from '../../localization/translator.ts'
import type { MainSection, Root } from '../root.ts'

declare module '../root.ts' {
  interface Services {
    /** The operator's language, as the dialogs of the main process speak it. */
    interfaceLanguage: {
      /** Keeps the choice and speaks so from now on. Fails, and changes nothing, when either does not work. */
      readonly store: (value: unknown) => Promise<unknown>
    }
  }
}

async function buildLanguage(root: Root): Promise<void> {
  const preferences = root.need('preferences')
  const load = createInterfaceTranslators(async (language) => {
    const text = await readFile(new URL(`./locales/${language}.json`, import.meta.url), 'utf8')
    return JSON.parse(text) as Catalogue
  })
  const use = (translator: Translator) => root.texts.use(translator.text)
  try {
    use(await load(ownField(await preferences.read('interface'), 'language')))
  } catch (error) {
    console.error('[LYR2 INTERFACE PREFERENCE READ FAILED]', error)
    use(sourceTranslator)
  }
  root.provide('interfaceLanguage', {
    async store(value) {
      const translator = await load(ownField(value, 'language'))
      const answer = await preferences.write('interface', { language: translator.language })
      use(translator)
      return answer
    },
  })
}

export const interfaceLanguageSection: MainSection = { name: 'interface language', steps: { 28: buildLanguage } }
