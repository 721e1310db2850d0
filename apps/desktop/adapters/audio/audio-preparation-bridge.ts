import { codedError, toError } from '#contracts/core/coded-error.ts'
import { isFilledText, ownField } from '#contracts/core/shape.ts'
import type { AudioPreparationRequest, PreparedAudio } from '#application/audio/audio-material-service.ts'
import type { Channels, StudioWindow } from '#platform/shell.ts'
import { isPageMainFrame } from '../lifecycle/is-page-main-frame.ts'

export interface AudioPreparationBridgeOptions {
  readonly channels: Pick<Channels, 'on'>
  readonly getWindow: () => StudioWindow | undefined
  readonly timeoutMs?: number
}

interface Preparation {
  readonly prepared: (duration: number) => void
  readonly failed: (failure: Error) => void
}

const cancelled = () => codedError('AUDIO_PREPARATION_CANCELLED', 'Подготовка звука отменена.')

/** Has the operator's page load a sound ahead of a scene change, and tells it when nobody needs it any more. */
export function createAudioPreparationBridge({ channels, getWindow, timeoutMs = 30_000 }: AudioPreparationBridgeOptions) {
  /** By token; those that wait for an answer and those that were prepared. */
  const live = new Map<string, Preparation | undefined>()
  let closed = false

  function send(message: { readonly type: string; readonly token: string }): void {
    const window = getWindow()
    if (!window || window.isDestroyed()) throw new Error('Окно подготовки звука недоступно.')
    window.page.send('lyr2:audio:preparation', message)
  }

  function release(token: string, failure: Error = cancelled()): void {
    if (!live.has(token)) return
    const pending = live.get(token)
    live.delete(token)
    pending?.failed(failure)
    try {
      send({ type: 'release', token })
    } catch {
      // Without its page there is no sound to let go of.
    }
  }

  const unlisten = channels.on('lyr2:audio:prepared', (sender, answer) => {
    const token = String(ownField(answer, 'token'))
    const pending = live.get(token)
    if (!isPageMainFrame(sender, getWindow()) || !pending) return
    const duration = ownField(answer, 'duration')
    const isReady = ownField(answer, 'ok') === true && ownField(answer, 'ready') === true
    if (isReady && typeof duration === 'number' && duration > 0 && duration < Infinity) {
      live.set(token, undefined)
      pending.prepared(duration)
      return
    }
    const message = ownField(answer, 'message')
    release(token, codedError('AUDIO_PREPARATION_FAILED', isFilledText(message) ? message : 'Аудиоматериал не подготовил звук.'))
  })

  async function prepare({ signal, ...request }: AudioPreparationRequest): Promise<PreparedAudio> {
    if (closed) throw new Error('AUDIO_PREPARATION_DISPOSED')
    const token = crypto.randomUUID()
    const cancel = () => release(token)
    const timer = setTimeout(
      () => release(token, codedError('AUDIO_PREPARATION_TIMEOUT', 'Истекло время подготовки аудиоматериала.')),
      timeoutMs,
    )
    signal.addEventListener('abort', cancel)
    try {
      const duration = await new Promise<number>((prepared, failed) => {
        live.set(token, { prepared, failed })
        if (signal.aborted) return cancel()
        try {
          send({ type: 'prepare', token, ...request })
        } catch (error) {
          release(token, toError(error))
        }
      })
      return { audioSourceToken: token, duration, resourceLease: { release: async () => release(token) } }
    } finally {
      clearTimeout(timer)
      signal.removeEventListener('abort', cancel)
    }
  }

  return Object.freeze({
    prepare,
    diagnostics: () => ({ pending: [...live.values()].filter(Boolean).length, leases: live.size, closed }),
    dispose(): void {
      if (closed) return
      closed = true
      unlisten()
      for (const token of [...live.keys()]) release(token)
    },
  })
}

export type AudioPreparationBridge = ReturnType<typeof createAudioPreparationBridge>
