import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createHeldFiles } from './held-files.ts'
import { playerScheme } from './media-file-scheme.ts'

test('a file that is deleted while it plays is there to its end, and then gone', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'lyr-held-'))
  const song = join(folder, 'Песня.aiff')
  const copy = join(folder, 'copy.wav')
  await writeFile(copy, 'la la la')
  const held = createHeldFiles({ playable: async () => copy })
  const scheme = playerScheme({ heldFile: held.of })
  const ask = async () => {
    const url = `lyr-player://media/${Buffer.from(song).toString('base64url')}`
    const answer = await scheme({
      url,
      method: 'GET',
      headers: new Headers({ Range: 'bytes=3-' }),
      signal: AbortSignal.timeout(9999),
    })
    return answer.status === 206 ? `${answer.headers.get('Content-Type')}: ${await answer.text()}` : answer.status
  }
  held.hold(song)
  held.hold(song)
  expect(await ask()).toBe('audio/wav: la la')
  await rm(copy)
  held.letGo(song)
  expect([await ask(), await ask()]).toEqual(['audio/wav: la la', 'audio/wav: la la'])
  held.letGo(song)
  expect(await ask()).toBe(400)
  await rm(folder, { recursive: true })
})
