import { rm } from 'node:fs/promises'
import { createWorkFolder } from './work-folder.ts'

/** A private folder for as long as the work lasts. */
export async function withTemporaryFolder<Result>(prefix: string, work: (folder: string) => Promise<Result>): Promise<Result> {
  const folder = await createWorkFolder(prefix)
  try {
    return await work(folder)
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}
