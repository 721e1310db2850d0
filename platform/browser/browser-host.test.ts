import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createBrowserHost } from './browser-host.ts'

test('the browser keeps which certificates the operator accepted, beside the rules it gets at every start', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'host-'))
  const file = join(folder, 'profile/Default/Preferences')
  await mkdir(join(file, '..'), { recursive: true })
  await writeFile(file, JSON.stringify({ profile: { content_settings: 'accepted', default_content_setting_values: 'old' } }))
  const host = createBrowserHost({
    name: 'test',
    executable: '/bin/false',
    profileFolder: join(folder, 'profile'),
    temporaryFolder: join(folder, 'temporary'),
    headless: true,
    switches: [],
    preferences: { profile: { default_content_setting_values: 'new' } },
  })
  await expect(host.openWindow({ title: '', bounds: { x: 0, y: 0, width: 1, height: 1 } })).rejects.toThrow()
  const { profile } = JSON.parse(await readFile(file, 'utf8'))
  expect(profile).toEqual({ content_settings: 'accepted', default_content_setting_values: 'new' })
  await rm(folder, { recursive: true })
})
