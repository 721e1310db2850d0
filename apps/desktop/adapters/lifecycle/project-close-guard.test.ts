import { setImmediate as nextTurn } from 'node:timers/promises'
import { describe, expect, it, vi } from 'vitest'
import type { Application, Channels, Sender, StudioWindow } from '#platform/shell.ts'
import { installProjectCloseGuard, type ProjectCloseGuardOptions } from './project-close-guard.ts'

type Listener = (...args: unknown[]) => void

function emitter() {
  const listeners = new Map<string, Set<Listener>>()
  const on = (name: string, listener: Listener) => {
    const set = listeners.get(name) ?? new Set()
    listeners.set(name, set.add(listener))
    return () => void set.delete(listener)
  }
  const emit = (name: string, ...args: unknown[]) => {
    for (const listener of [...(listeners.get(name) ?? [])]) listener(...args)
  }
  return { on, emit }
}

function studio(options: Partial<ProjectCloseGuardOptions> = {}) {
  const app = emitter()
  const windowNotices = emitter()
  const pageNotices = emitter()
  const channels = emitter()
  const sent: { token: string }[] = []
  const page = { ...pageNotices, send: (_: string, payload: { token: string }) => sent.push(payload), isCrashed: () => false }
  const shown = { isDestroyed: () => false, isMinimized: () => false, show() {}, focus() {} }
  const window = { ...windowNotices, ...shown, page } as unknown as StudioWindow
  const onApproved = vi.fn(async () => {})
  const errors: unknown[] = []
  const guard = installProjectCloseGuard({
    app: app as unknown as Application,
    channels: channels as unknown as Channels,
    window,
    onApproved,
    onError: (error) => errors.push(error),
    ...options,
  })
  const sender = { page: window.page, mainFrame: true }
  return {
    guard,
    sent,
    onApproved,
    errors,
    loseProcess: () => pageNotices.emit('render-process-gone', { reason: 'killed' }),
    async attemptClose(): Promise<boolean> {
      let prevented = false
      windowNotices.emit('close', { preventDefault: () => (prevented = true) })
      await nextTurn()
      await nextTurn()
      return prevented
    },
    async answer(decision: object, from: Partial<Sender> = {}) {
      channels.emit('lyr2:lifecycle:close-decision', { ...sender, ...from }, { token: sent.at(-1)?.token, ...decision }, [])
      await nextTurn()
      await nextTurn()
    },
  }
}

describe('project close guard', () => {
  it('stops every close, asks the page once, and shuts down only when it agrees', async () => {
    const desk = studio()
    expect(await desk.attemptClose()).toBe(true)
    expect(await desk.attemptClose()).toBe(true)
    expect(desk.sent).toHaveLength(1)
    await desk.answer({ approved: false })
    expect(desk.onApproved).not.toHaveBeenCalled()

    await desk.attemptClose()
    expect(desk.sent).toHaveLength(2)
    await desk.answer({ approved: true }, { mainFrame: false })
    await desk.answer({ approved: true, token: 'old' })
    expect(desk.onApproved).not.toHaveBeenCalled()
    await desk.answer({ approved: true })
    expect(desk.onApproved).toHaveBeenCalledExactlyOnceWith({ pageAnswered: true })
    expect(await desk.attemptClose()).toBe(true)
    expect(desk.onApproved).toHaveBeenCalledOnce()
  })

  it('asks the operator when the page does not answer, but never while he decides in the page', async () => {
    const recoverConsent = vi.fn(async () => true)
    const silent = studio({ decisionTimeoutMs: 20, recoverConsent })
    await silent.attemptClose()
    await vi.waitFor(() => expect(silent.onApproved).toHaveBeenCalledExactlyOnceWith({ pageAnswered: false }))

    const deciding = studio({ decisionTimeoutMs: 20, recoverConsent })
    await deciding.attemptClose()
    await deciding.answer({ pendingUser: true })
    await new Promise((resolve) => setTimeout(resolve, 40))
    expect(recoverConsent).toHaveBeenCalledOnce()
    deciding.loseProcess()
    await vi.waitFor(() => expect(deciding.onApproved).toHaveBeenCalledOnce())
    expect(recoverConsent).toHaveBeenCalledTimes(2)
  })

  it('keeps the studio open when a question fails, and can be asked again', async () => {
    const confirmExit = vi.fn().mockRejectedValueOnce(new Error('no box')).mockResolvedValue(true)
    const desk = studio({ needsDecision: () => false, confirmExit })
    await desk.attemptClose()
    await vi.waitFor(() => expect(desk.errors).toHaveLength(1))
    expect(desk.onApproved).not.toHaveBeenCalled()
    await desk.attemptClose()
    await vi.waitFor(() => expect(desk.onApproved).toHaveBeenCalledOnce())
  })
})
