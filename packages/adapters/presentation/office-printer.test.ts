import { execFileSync } from 'node:child_process'
import { mkdtemp, rm, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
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

test('nobody waits for a deck that was given up', async () => {
  const [stuck, next] = [await deck('stuck'), await deck('next')]
  await printer.print(next)
  process.kill(office(), 'SIGSTOP')
  const given = new AbortController()
  const givenUp = expect(printer.print(stuck, given.signal)).rejects.toThrow('silence')
  setTimeout(() => given.abort(new Error('silence')), 100)
  await printer.print(next)
  await givenUp
})
