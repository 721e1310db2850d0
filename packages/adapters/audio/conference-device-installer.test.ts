import { createHash } from 'node:crypto'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { CONFERENCE_DEVICE_UID } from '#domain/audio/output-devices.ts'
import { createConferenceDeviceInstaller } from './conference-device-installer.ts'

const CONTENT = 'load-module module-null-sink'
const sha256 = createHash('sha256').update(CONTENT).digest('hex')
const whole = { format: 1, uid: CONFERENCE_DEVICE_UID, sha256, developmentOnly: false }

let root: string
beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'installer-'))
})
afterEach(() => rm(root, { recursive: true }))

async function installer(manifest: unknown, open = vi.fn(async () => '')) {
  const folder = join(root, 'native/conference-device/build')
  await mkdir(folder, { recursive: true })
  await writeFile(join(folder, 'LYRStudioAudio.pkg'), CONTENT)
  await writeFile(join(folder, 'package-manifest.json'), JSON.stringify(manifest) ?? '')
  return { open, install: createConferenceDeviceInstaller({ root, open, development: false, restartRequired: false }) }
}

test.each([
  [{ ...whole, sha256: sha256.toUpperCase() }, 'Повреждён установщик'],
  [{ ...whole, uid: 'another' }, 'Повреждён установщик'],
  [{ ...whole, developmentOnly: true }, 'нужна подписанная сборка'],
  [undefined, 'отсутствует в этой сборке'],
])('%j is never opened', async (manifest, message) => {
  const { install, open } = await installer(manifest)
  await expect(install()).rejects.toThrow(message)
  expect(open).not.toHaveBeenCalled()
})

test('two requests at once open one installer, a later one opens it again', async () => {
  const { install, open } = await installer(whole)
  await Promise.all([install(), install()])
  expect(open).toHaveBeenCalledTimes(1)
  await expect(install()).resolves.toMatchObject({ opened: true, name: 'ЛИР Darave' })
  expect(open).toHaveBeenCalledTimes(2)
})

test('what the system has against it is the operator’s answer', async () => {
  const { install } = await installer(
    whole,
    vi.fn(async () => 'Нет места.'),
  )
  await expect(install()).rejects.toThrow('Нет места.')
})
