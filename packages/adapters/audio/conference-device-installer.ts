import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { ownField } from '#contracts/core/shape.ts'
import { CONFERENCE_DEVICE_UID } from '#domain/audio/output-devices.ts'

export interface ConferenceDeviceInstallerOptions {
  /** Of the application. */
  readonly root: string
  /** Hands the package to whoever installs it. Answers why that did not work; an empty text when it did. */
  readonly open: (path: string) => Promise<string>
  /** Packages for trying out may be installed. */
  readonly development: boolean
  /** Whether the system takes a new device over only when it starts again. */
  readonly restartRequired: boolean
}

const FOLDER = 'native/conference-device/build'
const MISSING = 'Компонент виртуального входа «ЛИР Darave» отсутствует в этой сборке.'
const DAMAGED = 'Повреждён установщик виртуального входа. Установка запрещена.'
const FOR_TRYING_OUT =
  'Для распространения виртуального входа нужна подписанная сборка. Этот установщик предназначен для локальной проверки.'

/** Whether a package that is not signed may be installed: on the machine of whoever built the studio himself. */
export const allowLocalConferenceInstaller = (build: { readonly packaged: boolean; readonly distributionChannel?: unknown }) =>
  !build.packaged || build.distributionChannel === 'private-local'

/** Installs the virtual device that video calls take for a microphone, from the package that came with the studio. */
export function createConferenceDeviceInstaller(options: ConferenceDeviceInstallerOptions) {
  const { root, open, development, restartRequired } = options
  const path = join(root, FOLDER, 'LYRStudioAudio.pkg')
  let running: ReturnType<typeof install> | undefined

  async function readPackage() {
    try {
      const [manifest, content] = await Promise.all([
        readFile(join(root, FOLDER, 'package-manifest.json'), 'utf8'),
        readFile(path),
      ])
      return { manifest: JSON.parse(manifest) as unknown, content }
    } catch (cause) {
      throw new Error(MISSING, { cause })
    }
  }

  async function install() {
    const { manifest, content } = await readPackage()
    const isWhole =
      ownField(manifest, 'format') === 1 &&
      ownField(manifest, 'uid') === CONFERENCE_DEVICE_UID &&
      ownField(manifest, 'sha256') === createHash('sha256').update(content).digest('hex')
    if (!isWhole) throw new Error(DAMAGED)
    const developmentOnly = ownField(manifest, 'developmentOnly') === true
    if (developmentOnly && !development) throw new Error(FOR_TRYING_OUT)
    const trouble = await open(path)
    if (trouble !== '') throw new Error(trouble)
    return { opened: true, name: 'ЛИР Darave', restartRequired, developmentOnly } as const
  }

  /** Whoever asks while an installation begins gets its answer. */
  return () => (running ??= install().finally(() => (running = undefined)))
}
