import { expect, test, vi } from 'vitest'
import { testMaterial } from '#contracts/project/test-project.ts'
import type { Sender, StudioWindow } from '#platform/shell.ts'
import { createCapturePreparationBridge } from './capture-preparation-bridge.ts'

const camera = testMaterial('camera', 'capture', {
  source: { uri: 'capture-device:1', captureId: '1', captureKind: 'device' },
  settings: { audioDeviceId: 'microphone' },
})

function desk({ timeoutMs = 60_000, whenThere = async () => {}, prepareAudio = async () => ({}) } = {}) {
  const sent: { type: string; token: string }[] = []
  const page = { send: (_channel: string, message: { type: string; token: string }) => sent.push(message) }
  let answer = (_answer: object) => {}
  const [onPreparationFinished, onLate] = [vi.fn(), vi.fn()]
  const bridge = createCapturePreparationBridge({
    channels: {
      on(_channel, listener) {
        answer = (one) => listener({ page, mainFrame: true } as unknown as Sender, one)
        return () => {}
      },
    },
    getWindow: () => ({ isDestroyed: () => false, page }) as unknown as StudioWindow,
    timeoutMs,
    prepareAudio,
    whenThere,
    onLate,
    onPreparationFinished,
  })
  const ready = { ok: true, ready: true, width: 1920, height: 1080, captureId: '1', frameSourceId: 'renderer-capture:a-1' }
  const lastToken = () => sent.findLast(({ type }) => type === 'prepare')?.token ?? ''
  return {
    bridge,
    sent,
    answer: (more: object) => answer({ ...ready, token: lastToken(), ...more }),
    lastToken,
    onLate,
    onPreparationFinished,
  }
}

test('a source counts once it delivers pictures, and is given back once', async () => {
  const { bridge, sent, answer, onPreparationFinished } = desk()
  const preparing = bridge.prepare(camera)
  answer({})
  answer({ width: 1 })
  const prepared = await preparing
  expect(prepared).toMatchObject({ width: 1920, frameSourceId: 'renderer-capture:a-1', audioSourceToken: null })
  await prepared.resourceLease.release()
  await prepared.resourceLease.release()
  expect(sent.map(({ type }) => type)).toEqual(['prepare', 'release'])
  expect([bridge.diagnostics().leases, onPreparationFinished.mock.calls.length]).toEqual([0, 1])
})

test.each([
  [{ width: 0 }, 'preview', 'CAPTURE_FRAME_INVALID'],
  [{ ok: false, code: 'CAPTURE_SOURCE_UNAVAILABLE', message: 'Нет камеры.' }, 'preview', 'CAPTURE_SOURCE_UNAVAILABLE'],
  [{ ok: false, code: 'ANYTHING' }, 'preview', 'CAPTURE_PREPARATION_FAILED'],
  [{}, 'program', 'CAPTURE_AUDIO_NOT_READY'],
] as const)('the answer %o for %s is refused as %s, and the page lets go', async (wrong, surface, code) => {
  const { bridge, sent, answer } = desk()
  const preparing = bridge.prepare(camera, { surface })
  answer(wrong)
  await expect(preparing).rejects.toMatchObject({ code })
  expect(sent.at(-1)).toMatchObject({ type: 'release' })
})

test('a page that never answers holds nobody up, and neither does a take that is cancelled', async () => {
  const { bridge, sent } = desk({ timeoutMs: 20 })
  await expect(bridge.prepare(camera)).rejects.toMatchObject({ code: 'CAPTURE_FIRST_FRAME_TIMEOUT' })
  const take = new AbortController()
  const cancelled = bridge.prepare(camera, { signal: take.signal })
  take.abort()
  await expect(cancelled).rejects.toMatchObject({ code: 'CAPTURE_PREPARATION_CANCELLED' })
  expect(sent.map(({ type }) => type)).toEqual(['prepare', 'release', 'prepare', 'release'])
})

test('a page that still loads comes to Preview at once, and on air when it is there', async () => {
  let load = () => {}
  const loaded = new Promise<void>((resolve) => (load = resolve))
  const { bridge, answer } = desk({ whenThere: () => loaded })
  const watched = bridge.prepare(camera)
  answer({})
  await watched
  const seen = vi.fn()
  const onAir = bridge.prepare(camera, { surface: 'overlay' }).then(seen)
  answer({})
  await new Promise((resolve) => setTimeout(resolve))
  expect(seen).not.toHaveBeenCalled()
  load()
  await onAir
})

test('a page that was given up because its server is slow is told of once it is there', async () => {
  let load = () => {}
  const loaded = new Promise<void>((resolve) => (load = resolve))
  /** As on programs, where nobody gets the sound of what was given up. */
  const prepareAudio = () => Promise.reject(new Error('cancelled'))
  const { bridge, answer, onLate } = desk({ timeoutMs: 20, whenThere: () => loaded, prepareAudio })
  const restored = bridge.prepare(camera, { surface: 'overlay' })
  answer({})
  await expect(restored).rejects.toMatchObject({ code: 'CAPTURE_FIRST_FRAME_TIMEOUT' })
  expect(onLate).not.toHaveBeenCalled()
  load()
  await expect.poll(() => onLate.mock.calls).toEqual([['camera']])
})

test('a page whose server never answers does not hold up the end of the studio', async () => {
  const { bridge, answer } = desk({ whenThere: () => new Promise(() => {}) })
  const taken = bridge.prepare(camera, { surface: 'overlay' })
  answer({})
  await Promise.all([expect(taken).rejects.toMatchObject({ code: 'CAPTURE_PREPARATION_CANCELLED' }), bridge.dispose()])
})

test('an outgoing source that is gone is not waited for, until it is back', async () => {
  const { bridge, answer, lastToken } = desk()
  const preparing = bridge.prepare(camera, { surface: 'program' })
  answer({ audioReady: true, audioSourceToken: lastToken() })
  await preparing
  const swapBack = () => bridge.prepare(camera, { surface: 'preview', sourceSurface: 'program' })
  answer({ type: 'source-ended' })
  await expect(swapBack()).rejects.toMatchObject({ code: 'CAPTURE_SOURCE_ENDED' })
  answer({ type: 'source-recovered' })
  const back = swapBack()
  answer({})
  await back
  const pending = bridge.prepare(camera)
  await Promise.all([bridge.dispose(), expect(pending).rejects.toMatchObject({ code: 'CAPTURE_PREPARATION_CANCELLED' })])
})
