import { existsSync, readFileSync } from 'node:fs'
import { readFile, rename, writeFile } from 'node:fs/promises'
import { codedError } from '#contracts/core/coded-error.ts'
import { hasComponent } from '#native/load-component.ts'
import { loadSoundOutputs, type MadeDevice } from '#native/sound-outputs/index.ts'
import type { SoundDevices } from '../shell.ts'

const LOOK_MS = 50
const MOST_LOOKS = 60

/** What the sound server has to load, in its own words: "load-module NAME ARGUMENTS", one a line. */
const devicesIn = (text: string): readonly MadeDevice[] =>
  [...text.matchAll(/^load-module (\S+) (.+)$/gm)].map(([, module = '', words = '']) => ({ module, arguments: words }))

const outputNames = (devices: readonly MadeDevice[]) =>
  devices.flatMap((device) => /\bsink_name=(\S+)/.exec(device.arguments)?.[1] ?? [])

/**
 * The sound server forgets such devices when it ends. `file` remembers which ones were installed: they are made again with the
 * studio and with the server. They outlast the studio, because the program of a video call may be listening.
 */
export function createSoundDevices(file: string): SoundDevices | undefined {
  if (!hasComponent('lyr_sound_outputs')) return undefined
  const server = loadSoundOutputs()
  if (existsSync(file)) server.keep(devicesIn(readFileSync(file, 'utf8')))

  async function areThere(devices: readonly MadeDevice[]): Promise<boolean> {
    for (let look = 0; look < MOST_LOOKS; ++look) {
      const there = server.list()
      if (outputNames(devices).every((name) => there.includes(name))) return true
      await new Promise((resolve) => setTimeout(resolve, LOOK_MS))
    }
    return false
  }

  return Object.freeze({
    async openSilent(title: string) {
      const name = await server.openSilent(title)
      return { name, close: () => server.closeSilent(name) }
    },
    async install(path: string) {
      const text = await readFile(path, 'utf8')
      const devices = devicesIn(text)
      server.keep(devices)
      if (!(await areThere(devices))) throw codedError('SOUND_DEVICE_MISSING', 'Звуковой сервер не принял виртуальный вход.')
      await writeFile(`${file}.new`, text)
      await rename(`${file}.new`, file)
    },
  })
}
