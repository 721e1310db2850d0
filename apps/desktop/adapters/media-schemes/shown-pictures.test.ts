import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { lookAt } from '#adapters/files/media-files.ts'
import { withTemporaryFolder } from '#adapters/files/temporary-folder.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import { FILE_SILENCE } from '#contracts/material/file-silence.ts'
import { createShownPictures } from './shown-pictures.ts'

test('a picture is drawn once for all who ask for it meanwhile', async () => {
  await withTemporaryFolder('shown-pictures-', async (folder) => {
    const path = join(folder, 'photo.jpg')
    await writeFile(path, 'photo')
    let finish: (copy: Uint8Array) => void = () => {}
    const draw = vi.fn(() => new Promise<Uint8Array>((resolve) => (finish = resolve)))
    const show = createShownPictures(draw)
    const asked = [show(path), show(path), show(path)]
    // Files are looked at in turn: by then all three have been.
    await lookAt(path)
    await setImmediate()
    expect(draw).toHaveBeenCalledOnce()
    const copy = Buffer.from('copy')
    finish(copy)
    expect(await Promise.all(asked)).toEqual([copy, copy, copy])
  })
})

test('a picture that nobody has seen yet comes as soon as its share has woken up', async () => {
  await withTemporaryFolder('shown-pictures-', async (folder) => {
    const path = join(folder, 'photo.jpg')
    await writeFile(path, 'photo')
    const silence = Object.assign(codedError(FILE_SILENCE, 'Silent'), { heard: setImmediate(), since: performance.now() })
    const read = vi.fn(async () => Buffer.from('photo')).mockRejectedValueOnce(silence)
    expect(await createShownPictures(read)(path)).toEqual(Buffer.from('photo'))
  })
})
