import { spawnSync } from 'node:child_process'
import { closeSync } from 'node:fs'
import { mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { patiently } from '#application/core/patiently.ts'
import { isFileSilence } from '#contracts/material/file-silence.ts'
import { expect, test } from 'vitest'
import { mountSilentShare } from './test-silent-share.ts'
import { lookAt, readMedia } from './media-files.ts'
import { shareOf, withinReach } from './within-reach.ts'

test('a silent share is asked once, refuses all others meanwhile, and is heard again', async ({ skip }) => {
  const share = await mkdtemp(join(tmpdir(), 'silent-'))
  const beside = join(await mkdtemp(join(tmpdir(), 'beside-')), 'film')
  await writeFile(beside, 'film')
  const server = mountSilentShare(share)
  try {
    if (server === undefined) return skip()
    // More than there are threads for files.
    const looks = Array.from({ length: 12 }, (_, index) => lookAt(join(share, `${index}`, 'film')).catch(isFileSilence))
    expect((await readMedia(beside)).toString()).toBe('film')
    expect(await Promise.all(looks)).toEqual(looks.map(() => true))
    let asked = 0
    const ask = () => withinReach(share, () => stat(share).finally(() => asked++))
    await expect(ask()).rejects.toMatchObject({ code: 'FILE_PLACE_SILENT' })
    expect(asked).toBe(0)
    const answer = patiently(ask, 60_000)
    closeSync(server)
    // Its server is gone, and the system says so: that is not the answer that everybody waits for.
    await expect(ask()).rejects.toMatchObject({ code: 'FILE_PLACE_SILENT' })
    spawnSync('umount', ['-l', share])
    expect((await answer).isDirectory()).toBe(true)
    expect(await readFile(beside, 'utf8')).toBe('film')
  } finally {
    spawnSync('umount', ['-l', share])
    await Promise.all([rm(share, { recursive: true }), rm(join(beside, '..'), { recursive: true })])
  }
})

test('what lies where a silent share was mounted can be read once that is gone', async ({ skip }) => {
  const folder = await mkdtemp(join(tmpdir(), 'silent-'))
  const film = join(folder, 'film')
  await writeFile(film, 'film')
  const server = mountSilentShare(folder)
  try {
    if (server === undefined) return skip()
    // Another mount is noticed a moment later.
    await expect.poll(() => shareOf(film)).toBe(folder)
    await expect(withinReach(film, () => new Promise(() => {}))).rejects.toMatchObject({ code: 'FILE_PLACE_SILENT' })
    closeSync(server)
    spawnSync('umount', ['-l', folder])
    await expect.poll(() => readMedia(film).then(String, isFileSilence)).toBe('film')
  } finally {
    spawnSync('umount', ['-l', folder])
    await rm(folder, { recursive: true })
  }
})
