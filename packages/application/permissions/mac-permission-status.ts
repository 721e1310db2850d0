import { errorCode } from '#contracts/core/coded-error.ts'

export type SystemAudioPermission = 'granted' | 'previously-granted' | 'unverified' | 'missing'

export interface SystemPermissions {
  readonly accessibility: 'granted' | 'missing'
  readonly screen: string
  readonly microphone: string
  readonly camera: string
}

export interface MacPermissionStatusOptions {
  readonly readSystem: () => SystemPermissions
  readonly refreshAutomation: () => Promise<string>
  readonly wasAudioGranted: () => Promise<boolean>
  readonly rememberAudio: (granted: boolean) => Promise<void>
  /** Starts a capture of the system's sound and stops it again. */
  readonly probeAudio: () => Promise<unknown>
  readonly onAudioError: (error: unknown) => void
}

const REFUSED = new Set(['SCREEN_AUDIO_TAP_FAILED', 'SCREEN_AUDIO_START_FAILED'])

/** What the operating system lets the studio do. Sound capture is known only by trying. */
export function createMacPermissionStatus({
  readSystem,
  refreshAutomation,
  wasAudioGranted,
  rememberAudio,
  probeAudio,
  onAudioError,
}: MacPermissionStatusOptions) {
  let probed: SystemAudioPermission | undefined
  let probing: Promise<SystemAudioPermission> | undefined

  async function probe(): Promise<SystemAudioPermission> {
    try {
      await probeAudio()
      probed = 'granted'
      await rememberAudio(true)
    } catch (error) {
      const refused = REFUSED.has(errorCode(error) ?? '')
      probed = refused ? 'missing' : 'unverified'
      onAudioError(error)
      if (refused) await rememberAudio(false)
    }
    return probed
  }

  return Object.freeze({
    async read() {
      const automation = await refreshAutomation()
      const system = readSystem()
      const remembered = async () => ((await wasAudioGranted()) ? 'previously-granted' : 'unverified')
      const audio: SystemAudioPermission = system.screen === 'granted' ? 'granted' : (probed ?? (await remembered()))
      return { ...system, automation, audio }
    },
    async requestAudio(): Promise<SystemAudioPermission> {
      if (readSystem().screen === 'granted') return 'granted'
      probing ??= probe().finally(() => (probing = undefined))
      return probing
    },
  })
}

export type MacPermissionStatus = ReturnType<typeof createMacPermissionStatus>
