import { INTERFACE_LANGUAGES, DEFAULT_LANGUAGE, type InterfaceLanguage } from './interface-languages.ts'
import { createTranslator, sourceTranslator, type Catalogue, type Translator } from './translator.ts'

/** Anything but the code of a language is the language in which the interface is written. */
export const normalizeInterfaceLanguage = (value: unknown): InterfaceLanguage =>
  INTERFACE_LANGUAGES.find(({ code }) => code === value)?.code ?? DEFAULT_LANGUAGE

/** The translators of one process: each language is read when it is first asked for, and once. */
export function createInterfaceTranslators(readCatalogue: (language: InterfaceLanguage) => Promise<Catalogue>) {
  const loads = new Map<InterfaceLanguage, Promise<Translator>>([[DEFAULT_LANGUAGE, Promise.resolve(sourceTranslator)]])

  return function loadInterfaceTranslator(code: unknown): Promise<Translator> {
    const language = normalizeInterfaceLanguage(code)
    const known = loads.get(language)
    if (known) return known
    const load = readCatalogue(language).then((catalogue) => createTranslator(language, catalogue))
    loads.set(language, load)
    load.catch(() => loads.delete(language))
    return load
  }
}

export type LoadInterfaceTranslator = ReturnType<typeof createInterfaceTranslators>
