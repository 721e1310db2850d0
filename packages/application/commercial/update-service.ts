import { codedError, errorMessage } from '#contracts/core/coded-error.ts'
import type { UpdateState } from '#contracts/commercial/update-state.ts'

/** Fetches and opens installers. */
export interface UpdatePort {
  check(): Promise<{ readonly available: boolean } & Omit<Partial<UpdateState>, 'state'>>
  download(progress: (state: { readonly received: number; readonly total: number }) => void): Promise<{ readonly path: string }>
  openInstaller(): Promise<unknown>
}

/** What the studio itself knows of an update. */
export type OwnUpdateState = UpdateState & { readonly path?: string }

/** Says in a code what kind of failure it was. */
export function normalizeError(error: unknown, defaultCode: string): Error {
  const message = errorMessage(error) || defaultCode
  const isOffline = message === 'fetch failed' || message.includes('aborted')
  const isRejected = /http_|server-/.test(message)
  const code = isOffline
    ? 'NETWORK_UNAVAILABLE'
    : message.includes('signature')
      ? 'SIGNATURE_INVALID'
      : isRejected
        ? 'SERVER_REJECTED'
        : defaultCode
  return codedError(code, message, { cause: error })
}

/** Leads an update from the first look to the open installer. */
export function createUpdateService(controller: UpdatePort, currentVersion: string) {
  let state: OwnUpdateState = { state: 'idle', currentVersion }
  const set = (change: Partial<OwnUpdateState>) => (state = { ...state, ...change })

  async function check(): Promise<OwnUpdateState> {
    set({ state: 'checking' })
    try {
      const found = await controller.check()
      state = { currentVersion, ...found, state: found.available ? 'available' : 'idle' }
      return state
    } catch (error) {
      const isLate = errorMessage(error) === 'update_timeout'
      const mapped = isLate
        ? codedError('UPDATE_TIMEOUT', 'Сервер обновлений не ответил. Повторите проверку позже.')
        : normalizeError(error, 'UPDATE_CHECK_FAILED')
      set({ state: 'failed', error: mapped.message })
      throw mapped
    }
  }

  async function download(): Promise<OwnUpdateState> {
    if (state.state !== 'available') throw codedError('UPDATE_NOT_CHECKED', 'Сначала проверьте наличие обновления.')
    set({ state: 'downloading', progress: 0 })
    try {
      const { path } = await controller.download(({ received, total }) => set({ progress: total > 0 ? received / total : 0 }))
      return set({ state: 'verified', progress: 1, path })
    } catch (error) {
      set({ state: 'failed', error: errorMessage(error) })
      throw normalizeError(error, 'UPDATE_INTERRUPTED')
    }
  }

  async function open(): Promise<OwnUpdateState> {
    if (state.state !== 'verified' && state.state !== 'installing')
      throw codedError('UPDATE_NOT_DOWNLOADED', 'Сначала скачайте обновление.')
    try {
      await controller.openInstaller()
      return set({ state: 'installing' })
    } catch (error) {
      set({ state: 'verified', error: errorMessage(error) })
      throw normalizeError(error, 'UPDATE_OPEN_FAILED')
    }
  }

  return Object.freeze({
    state: (): OwnUpdateState => structuredClone(state),
    check,
    download,
    open,
    async install(): Promise<OwnUpdateState> {
      await download()
      return open()
    },
  })
}

export type UpdateService = ReturnType<typeof createUpdateService>
