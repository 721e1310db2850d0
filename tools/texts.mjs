// The texts of the interface and their translations.
//   node tools/texts.mjs                  checks every catalogue; fails when one is not complete and sound
//   node tools/texts.mjs missing CODE             the texts that a language lacks, each behind its number
//   node tools/texts.mjs add CODE TEXTS FILE...   takes the translations of such a list: lines of number and translation
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { parseAst } from 'rolldown/parseAst'

const root = dirname(dirname(fileURLToPath(import.meta.url)))
const LOCALES = join(root, 'apps/desktop/localization/locales')
const LANGUAGES = ['en', 'de', 'es', 'it', 'zh-CN', 'ja', 'fr', 'pt', 'ko', 'tr', 'pl']
const CYRILLIC = /[А-Яа-яЁё]/
const PLACEHOLDER = /\{\d+\}/g
/** Names of languages, and texts that nobody sees. */
const SKIPPED =
  /\.test\.ts$|^apps\/desktop\/renderer\/gallery|localization\/interface-languages\.ts$|^packages\/adapters\/project\/asset-name/
/** Texts that only come together at run time: a language has a line for them where its words for the parts read wrongly. */
const JOINED = ['0,25 сек.', '0,5 сек.', '0,75 сек.', '1,5 сек.', 'Переход физического выхода']
const ATTRIBUTES = /\s(?:alt|aria-description|aria-label|aria-valuetext|data-app-tooltip|placeholder|title)="([^"]*)"/g

const normal = (text) => text.trim().replace(/\s+/g, ' ')
const literalLength = (key) => key.replace(PLACEHOLDER, '').length
const unescape = (text) =>
  text
    .replaceAll('&quot;', '"')
    .replaceAll('&nbsp;', ' ')
    .replaceAll('&lt;', '<')
    .replaceAll('&gt;', '>')
    .replaceAll('&amp;', '&')

function visit(node, act) {
  if (Array.isArray(node)) for (const child of node) visit(child, act)
  else if (node && typeof node === 'object') {
    if (typeof node.type === 'string') act(node)
    for (const value of Object.values(node)) if (value && typeof value === 'object') visit(value, act)
  }
}

function textsOfScript(source, file) {
  const texts = []
  visit(parseAst(source, { lang: 'ts' }, file), (node) => {
    if (node.type === 'Literal' && typeof node.value === 'string') texts.push(node.value)
    if (node.type === 'TemplateLiteral')
      texts.push(
        node.quasis.map(({ value }, index) => value.cooked + (index < node.expressions.length ? `{${index}}` : '')).join(''),
      )
  })
  return texts
}

const textsOfPage = (source) => {
  const html = source.replace(/<!--[\s\S]*?-->|<(script|style)[\s\S]*?<\/\1>/g, '')
  return [...[...html.matchAll(ATTRIBUTES)].map(([, value]) => value), ...html.split(/<[^>]*>/)].map(unescape)
}

/** Every text that the studio may show, in the order of its files. */
export function interfaceTexts() {
  const files = execFileSync('git', ['ls-files', '-co', '--exclude-standard', 'apps', 'packages', 'platform'], {
    cwd: root,
    encoding: 'utf8',
  })
  const texts = new Set()
  for (const file of files.split('\n')) {
    if (!/\.(?:ts|html)$/.test(file) || SKIPPED.test(file) || !existsSync(join(root, file))) continue
    const source = readFileSync(join(root, file), 'utf8')
    if (!CYRILLIC.test(source)) continue
    for (const text of file.endsWith('.ts') ? textsOfScript(source, file) : textsOfPage(source)) {
      const key = normal(text)
      if (CYRILLIC.test(key) && literalLength(key) >= (key.search(PLACEHOLDER) < 0 ? 1 : 3)) texts.add(key)
    }
  }
  return [...texts]
}

const pathOf = (language) => join(LOCALES, `${language}.json`)
const read = (language) => (existsSync(pathOf(language)) ? JSON.parse(readFileSync(pathOf(language), 'utf8')) : [])
const placeholders = (text) => (text.match(PLACEHOLDER) ?? []).toSorted().join()

function faultOf(key, value) {
  if (typeof value !== 'string' || value.trim() === '' || value !== value.trim() || value.includes('\n')) return 'is no text'
  if (placeholders(key) !== placeholders(value)) return 'loses a placeholder'
  if (CYRILLIC.test(value)) return 'is only copied'
  return undefined
}

function check(language, texts) {
  const known = new Map(read(language))
  const faults = texts.flatMap((key) => {
    const fault = known.has(key) ? faultOf(key, known.get(key)) : 'is missing'
    return fault ? [`${language}: "${key}" ${fault}`] : []
  })
  console.log(`${language}: ${texts.length - faults.length} of ${texts.length}`)
  return faults
}

const [command, language, list, ...files] = process.argv.slice(2)
const texts = interfaceTexts()
const missing = () => {
  const known = new Map(read(language))
  return texts.filter((key) => !known.has(key) || faultOf(key, known.get(key)))
}

const numbered = (file) =>
  readFileSync(file, 'utf8')
    .split('\n')
    .flatMap((line) => {
      const [, number, text] = /^(\d+)[\t ](.*)$/.exec(line) ?? []
      return number === undefined ? [] : [[number, text.trim()]]
    })

if (command === 'missing')
  console.log(
    missing()
      .map((key, index) => `${index + 1}\t${key}`)
      .join('\n'),
  )
else if (command === 'add') {
  const keys = new Map(numbered(list))
  const known = new Map(read(language))
  for (const [number, text] of files.flatMap(numbered)) if (keys.has(number)) known.set(keys.get(number), text)
  const entries = [...texts, ...JOINED].flatMap((key) => (known.has(key) ? [[key, known.get(key)]] : []))
  writeFileSync(pathOf(language), `[\n${entries.map((entry) => JSON.stringify(entry)).join(',\n')}\n]\n`)
  for (const fault of check(language, texts)) console.log(fault)
} else {
  const faults = LANGUAGES.flatMap((one) => check(one, texts))
  for (const fault of faults.slice(0, 40)) console.error(fault)
  if (faults.length > 0) process.exitCode = 1
}
