import { access, chmod, copyFile, link, mkdir, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { errorCode } from '#contracts/core/coded-error.ts'
import { flushFile, flushFolder, hiddenSibling, writeNewFile } from '../files/private-files.ts'
import { desktopPreferenceDirectory } from '../preferences/preference-store.ts'
import { digestOf, PERSONAL_DOCUMENTS, readPersonalProfile, withMediaInPlace, type PersonalDocument } from './personal-profile.ts'

export interface PersonalProfileOptions {
  readonly resourcesPath: string
  readonly userData: string
  readonly packaged?: boolean
}

export interface ImportedProfile {
  /** Names of the documents that the user did not have yet. */
  readonly imported: readonly PersonalDocument[]
  readonly media?: number
}

/**
 * Gives a user who has none yet the MIDI, sampler and player settings that a build brings, with copies of their media.
 * Nothing is written before everything has been checked, and nothing of the user's is ever replaced.
 */
export async function importPersonalProfile({
  resourcesPath,
  userData,
  packaged = false,
}: PersonalProfileOptions): Promise<ImportedProfile> {
  const folder = join(resourcesPath, 'personal-profile')
  const profile = packaged ? await readPersonalProfile(folder) : undefined
  if (!profile) return { imported: [] }
  const { documents, media } = profile

  const targets = desktopPreferenceDirectory(userData)
  const copies = join(userData, 'personal-media')
  for (const path of [targets, copies]) await mkdir(path, { recursive: true })
  async function placeMedia(file: string): Promise<string> {
    const copy = join(copies, file)
    const isNew = await publish(copy, (temporary) => copyPrivately(join(folder, 'media', file), temporary))
    if (!isNew && (await digestOf(copy)) !== media.get(file)) throw new Error('PERSONAL_EXISTING_MEDIA_MISMATCH')
    return copy
  }

  const imported: PersonalDocument[] = []
  for (const name of PERSONAL_DOCUMENTS) {
    const target = join(targets, `${name}.v1.json`)
    if (!Object.hasOwn(documents, name) || (await exists(target))) continue
    const text = `${JSON.stringify(await withMediaInPlace(name, documents[name], placeMedia))}\n`
    if (await publish(target, (temporary) => writeNewFile(temporary, text))) imported.push(name)
  }
  return { imported, media: media.size }
}

async function exists(path: string): Promise<boolean> {
  try {
    await access(path)
    return true
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return false
    throw error
  }
}

async function copyPrivately(from: string, to: string): Promise<void> {
  await copyFile(from, to)
  await chmod(to, 0o600)
  await flushFile(to)
}

/** Gives a finished file its name, unless somebody had it first: then theirs stays and the answer is false. */
async function publish(target: string, write: (temporary: string) => Promise<void>): Promise<boolean> {
  const temporary = hiddenSibling(target)
  try {
    await write(temporary)
    await link(temporary, target)
  } catch (error) {
    if (errorCode(error) === 'EEXIST') return false
    throw error
  } finally {
    await rm(temporary, { force: true })
  }
  await flushFolder(dirname(target))
  return true
}
