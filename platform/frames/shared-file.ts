/*
 * Files of a page's own storage, which lie in shared memory and which native code opens too. Only workers may open them. The
 * browser gives them names of its own, so the page writes a mark into each by which the other side finds it.
 */

export interface SharedFile {
  read(target: AllowSharedBufferSource, options: { readonly at: number }): number
  write(source: AllowSharedBufferSource, options: { readonly at: number }): number
  truncate(size: number): void
  close(): void
}

interface ShareableFileHandle {
  createSyncAccessHandle(options: { readonly mode: 'readwrite-unsafe' }): Promise<SharedFile>
}

export const MARK_PLACE = 64

/** Makes the file as long as it shall be, all zeros but for the mark: thirty-two letters that nobody can guess. */
export async function openSharedFile(name: string, mark: string, size: number): Promise<SharedFile> {
  const folder = await navigator.storage.getDirectory()
  const handle = (await folder.getFileHandle(name, { create: true })) as unknown as ShareableFileHandle
  const file = await handle.createSyncAccessHandle({ mode: 'readwrite-unsafe' })
  file.truncate(0)
  // Where there is no room for this, none is taken.
  file.write(new TextEncoder().encode(mark), { at: MARK_PLACE })
  file.truncate(size)
  return file
}
