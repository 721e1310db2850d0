import { createReadStream, createWriteStream, type ReadStream } from 'node:fs'
import type { PassThrough } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { ZipFile } from 'yazl'
import { MANIFEST_ENTRY, MAX_ENTRIES } from './archive-names.ts'
import { CHUNK_BYTES } from './bundle-limits.ts'
import type { BundleContents } from './bundle-contents.ts'

/** Writes a new zip archive and returns when it is safe on the disk. */
export async function packArchive(
  target: string,
  manifest: Buffer,
  { files, folders }: BundleContents,
  signal: AbortSignal,
): Promise<void> {
  if (files.length + folders.length >= MAX_ENTRIES) throw new Error('В наборе слишком много файлов.')
  const archive = new ZipFile()
  const output = archive.outputStream as PassThrough
  const fail = (error: Error) => void output.destroy(error)
  let reading: ReadStream | undefined
  archive.on('error', fail)

  archive.addBuffer(manifest, MANIFEST_ENTRY, { mode: 0o100600 })
  for (const folder of folders) archive.addEmptyDirectory(folder, { mode: 0o040700 })
  for (const { path, entry, size } of files) {
    // Media are compressed already: trying once more takes twenty times as long and saves nothing.
    archive.addReadStreamLazy(entry, { size, mode: 0o100600, compress: false }, (give) => {
      reading = createReadStream(path, { highWaterMark: CHUNK_BYTES }).on('error', fail)
      give(null, reading)
    })
  }
  archive.end()
  try {
    await pipeline(output, createWriteStream(target, { flags: 'wx', mode: 0o600, flush: true }), { signal })
  } finally {
    reading?.destroy()
  }
}
