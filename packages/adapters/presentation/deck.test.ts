import { execFileSync } from 'node:child_process'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writeTestDeck } from './test-deck.ts'

const READ = `
import json, sys
sys.path.insert(0, sys.argv[1])
from deck import Deck
from films import has_films, seconds
deck = Deck(sys.argv[2])
outline = b'<a:pathLst>' + b'<a:close/>' * 200 + b'</a:pathLst>'
sizes = [part.count(b'sz="3200"') for part in deck.changed.values()]
print(json.dumps([[slide[seconds] for slide in deck.slides], deck.may(has_films), sizes, [outline in part for part in deck.changed.values()]]))
`

test('what cannot be read of a slide costs the others nothing, and a map among smaller texts stays as it is', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'deck-'))
  try {
    const path = join(folder, 'deck.pptx')
    const passes = (time: string) => ({ extra: `<p:transition advTm="${time}"/>` })
    const style = '<p:defaultTextStyle><a:lvl1pPr><a:defRPr sz="3600"/></a:lvl1pPr></p:defaultTextStyle>'
    const map = `</a:t></a:r></a:p></p:txBody></p:sp><p:sp><p:spPr><a:custGeom><a:pathLst>${'<a:close/>'.repeat(200)}</a:pathLst></a:custGeom></p:spPr>
      <p:txBody><a:bodyPr/><a:p><a:r><a:t>`
    const slides = [passes('2000'), passes('soon'), passes('1000'), { ...passes('3000'), text: map, isTitle: true }]
    await writeTestDeck(path, { slides, style, entries: { 'ppt/slides/slide3.xml': '<p:sld><broken' } })
    const answer = execFileSync('/usr/bin/python3', ['-B', '-c', READ, import.meta.dirname, path], { encoding: 'utf8' })
    expect(JSON.parse(answer)).toEqual([[2, null, null, 3], true, [1], [true]])
  } finally {
    await rm(folder, { recursive: true })
  }
})
