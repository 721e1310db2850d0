import { execFileSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { mkdtemp, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createOfficePrinter, type OfficePrinter } from './office-printer.ts'
import { writeTestDeck } from './test-deck.ts'

let folder: string
let printer: OfficePrinter
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'printer-'))
  printer = createOfficePrinter()
})
afterAll(async () => {
  await printer.dispose()
  await rm(folder, { recursive: true, force: true })
})

async function deck(name: string) {
  const path = join(folder, `${name}.pptx`)
  await writeTestDeck(path, { slides: [{ text: name }] })
  return { path, pdf: join(folder, `${name}.pdf`) }
}

const fontCalled = (name: string) => readFileSync(execFileSync('fc-match', ['-f', '%{file}', name], { encoding: 'utf8' }))

const childOf = (id: number, name: string) =>
  Number(execFileSync('pgrep', ['-n', '-P', String(id), '-f', name], { encoding: 'utf8' }))

const office = () => childOf(childOf(process.pid, 'office.py'), 'soffice')

test('a deck is printed although the office that has worked so far ends meanwhile', async () => {
  const wish = await deck('crash')
  await printer.print(wish)
  await rm(wish.pdf)
  const worker = office()
  process.kill(worker, 'SIGSTOP')
  const printing = printer.print(wish)
  setTimeout(() => process.kill(worker, 'SIGKILL'), 100)
  await printing
  expect((await stat(wish.pdf)).size).toBeGreaterThan(0)
})

test('no deck goes to an office that has refused one: that may have been too much for it', async () => {
  await printer.print(await deck('next'))
  const broken = join(folder, 'broken.pptx')
  await writeFile(broken, 'broken')
  await expect(printer.print({ path: broken, pdf: join(folder, 'broken.pdf') })).rejects.toThrow('Повреждённый')
  expect(office).toThrow()
})

test('nobody waits for a deck that was given up', async () => {
  const [stuck, next] = [await deck('stuck'), await deck('next')]
  await printer.print(next)
  process.kill(office(), 'SIGSTOP')
  const given = new AbortController()
  const givenUp = expect(printer.print(stuck, given.signal)).rejects.toThrow('silence')
  // By then the office has it, also on a busy machine.
  await pause(1000)
  given.abort(new Error('silence'))
  await printer.print(next)
  await givenUp
})

test.each([[], ['Liberation Sans']])(
  'nobody who closes the studio waits for a deck whose office only starts',
  async (...names) => {
    const wish = { path: join(folder, 'late.pptx'), pdf: join(folder, 'late.pdf') }
    await writeTestDeck(wish.path, {
      slides: [{ text: 'Late' }],
      fonts: Object.fromEntries(names.map((name) => [name, [fontCalled(name)]])),
    })
    const closing = createOfficePrinter()
    const printing = expect(closing.print(wish)).rejects.toThrow()
    await pause(50)
    await closing.dispose()
    await printing
  },
)

test('each deck is printed in the letters that it brings, also under the name of others, and in others where those are damaged', async () => {
  const [even, narrow] = [fontCalled('Liberation Mono'), fontCalled('Liberation Sans')]
  const damaged = Buffer.from(even).fill(0, 20_000, 21_000)
  const lettersOf = async (faces: readonly Buffer[], language = 'en') => {
    const text = `</a:t></a:r><a:r><a:rPr lang="${language}"><a:latin typeface="Our Black"/></a:rPr><a:t>Wi`
    const wish = { path: join(folder, 'own.pptx'), pdf: join(folder, 'own.pdf') }
    await writeTestDeck(wish.path, { slides: [{ text }], fonts: { 'Our Black': faces } })
    await printer.print(wish)
    const pdf = readFileSync(wish.pdf, 'latin1')
    return [/\/BaseFont\/\w+\+([\w-]+)/.exec(pdf)?.[1], /\/Widths\[([^\]]*)\]/.exec(pdf)?.[1]]
  }
  expect(await lettersOf([even])).toEqual(['Brought-1', '0 600 600 '])
  const slantedOfAllLanguages = fontCalled('DejaVu Sans')
  expect(await lettersOf([narrow, slantedOfAllLanguages], 'ka')).toEqual(['Brought-1', '0 943 222 '])
  expect(await lettersOf([damaged])).toEqual(['LiberationSans-Bold', '0 943 277 '])
})
