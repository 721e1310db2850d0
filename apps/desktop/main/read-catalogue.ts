import { readFile } from 'node:fs/promises'
import type { Catalogue } from '../localization/translator.ts'

/** The translations into one language, from beside the running script. */
export async function readCatalogue(language: string): Promise<Catalogue> {
  const text = await readFile(new URL(`./locales/${language}.json`, import.meta.url), 'utf8')
  return JSON.parse(text) as Catalogue
}
