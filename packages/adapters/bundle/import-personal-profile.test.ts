import { createHash } from 'node:crypto'
import { mkdir, mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { importPersonalProfile } from './import-personal-profile.ts'

const sha256 = createHash('sha256').update('song').digest('hex')
const file = `${sha256.toUpperCase()}.mp3`
const media = [{ file, sha256 }]
const documentOf = (name: string, value: unknown) => ({ [name]: { version: 1, name, value } })
const PROFILES = {
  ...documentOf('player', { tracks: [{ id: 't', mediaFile: file }] }),
  ...documentOf('sampler', { banks: [{ slots: { 36: { sampleFile: file }, 37: { name: 'own' } } }] }),
  ...documentOf('midi', { devices: [] }),
}

let folder = ''
beforeEach(async () => void (folder = await mkdtemp(join(tmpdir(), 'personal-'))))
afterEach(() => rm(folder, { recursive: true }))

const at = (name: string) => join(folder, 'data', name)
const valueOf = async (name: string) => JSON.parse(await readFile(at(`lyr-profiles/${name}.v1.json`), 'utf8')).value

async function start(manifest?: object) {
  const shipped = join(folder, 'resources/personal-profile')
  await mkdir(join(shipped, 'media'), { recursive: true })
  await writeFile(join(shipped, 'media', file), 'song')
  if (manifest)
    await writeFile(join(shipped, 'profile.json'), JSON.stringify({ version: 1, profiles: PROFILES, media, ...manifest }))
  return importPersonalProfile({ resourcesPath: join(folder, 'resources'), userData: join(folder, 'data'), packaged: true })
}

test('the first start brings the settings with their media; what the user has stays his', async () => {
  await mkdir(at('lyr-profiles'), { recursive: true })
  await writeFile(at('lyr-profiles/midi.v1.json'), 'mine')
  expect(await start({})).toEqual({ imported: ['sampler', 'player'], media: 1 })
  const location = at(`personal-media/${file}`)
  expect((await stat(location)).mode & 0o777).toBe(0o600)
  expect(await valueOf('player')).toEqual({ tracks: [{ id: 't', location, status: 'unloaded', available: true }] })
  expect((await valueOf('sampler')).banks[0].slots).toEqual({ 36: { location, status: 'ready' }, 37: { name: 'own' } })

  await rm(at('lyr-profiles/player.v1.json'))
  expect(await start({})).toEqual({ imported: ['player'], media: 1 })
  expect(await readFile(at('lyr-profiles/midi.v1.json'), 'utf8')).toBe('mine')
  expect(await readdir(at('lyr-profiles'))).toHaveLength(3)
  await writeFile(location, 'other')
  await rm(at('lyr-profiles/player.v1.json'))
  await expect(start({})).rejects.toThrow('PERSONAL_EXISTING_MEDIA_MISMATCH')
})

test.each([
  ['PERSONAL_PROFILE_INVALID', { version: 2 }],
  ['PERSONAL_PROFILE_INVALID', { profiles: documentOf('audio', {}) }],
  ['PERSONAL_PROFILE_INVALID', { profiles: documentOf('midi', null) }],
  ['PERSONAL_MEDIA_PATH_INVALID', { media: [...media, ...media] }],
  ['PERSONAL_MEDIA_PATH_INVALID', { media: [{ file: `../${file}`, sha256 }] }],
  ['PERSONAL_MEDIA_HASH_MISMATCH', { media: [{ file, sha256: sha256.toUpperCase() }] }],
  ['PERSONAL_PLAYER_MEDIA_MISSING', { profiles: documentOf('player', { tracks: [{}] }) }],
  ['PERSONAL_PLAYER_MEDIA_MISSING', { profiles: documentOf('player', { tracks: [{ mediaFile: file, location: '/a' }] }) }],
  [
    'PERSONAL_SAMPLE_MISSING',
    { media: [], profiles: documentOf('sampler', { banks: [{ slots: { 1: { sampleFile: file } } }] }) },
  ],
])('%s leaves no trace: %j', async (code, manifest) => {
  await expect(start(manifest)).rejects.toThrow(new Error(code))
  await expect(stat(at(''))).rejects.toThrow('ENOENT')
})

test('a build without a profile brings nothing', async () => {
  expect(await start()).toEqual({ imported: [] })
})
