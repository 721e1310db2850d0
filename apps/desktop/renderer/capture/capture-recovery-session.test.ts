import { expect, test, vi } from 'vitest'
import type { AcquiredCapture } from './acquired-capture.ts'
import { createCaptureRecoverySession } from './capture-recovery-session.ts'

class Track extends EventTarget {
  readyState = 'live'
  readonly kind: string
  constructor(kind: string) {
    super()
    this.kind = kind
  }
  stop = () => void (this.readyState = 'ended')
  unplug(): void {
    this.stop()
    this.dispatchEvent(new Event('ended'))
  }
}
const streamOf = (...tracks: Track[]) =>
  ({
    getTracks: () => tracks,
    getVideoTracks: () => tracks.filter(({ kind }) => kind === 'video'),
    getAudioTracks: () => tracks.filter(({ kind }) => kind === 'audio'),
  }) as unknown as MediaStream

test('a source that drops out is brought back with the sound that it kept, and late help is refused', async () => {
  const [camera, microphone] = [new Track('video'), new Track('audio')]
  const capture = { stream: streamOf(camera, microphone), unavailable: false, recoveryError: '' } as AcquiredCapture
  const told: string[] = []
  const next = new Track('video')
  const connect = vi.fn(async () => ({ stream: streamOf(next, microphone) }))
  connect.mockRejectedValueOnce(new Error('Ещё не подключена.'))
  const session = createCaptureRecoverySession({
    capture,
    connect,
    async install({ stream }) {
      capture.stream = stream
    },
    isCurrent: () => true,
    onUnavailable: () => told.push('lost'),
    onRecovered: () => told.push('back'),
    onRetry: (error) => told.push((error as Error).message),
    probe: async () => true,
    retryMs: 1,
  })
  camera.unplug()
  session.lost()
  await vi.waitFor(() => expect(told).toEqual(['lost', 'Ещё не подключена.', 'back']))
  expect([capture.unavailable, microphone.readyState]).toEqual([false, 'live'])

  const late = new Track('video')
  let arrive = (_candidate: { stream: MediaStream }) => {}
  connect.mockImplementationOnce(() => new Promise((resolve) => (arrive = resolve)))
  next.unplug()
  await vi.waitFor(() => expect(connect).toHaveBeenCalledTimes(3))
  session.dispose()
  arrive({ stream: streamOf(late, microphone) })
  await vi.waitFor(() => expect(late.readyState).toBe('ended'))
  expect([told.at(-1), microphone.readyState]).toEqual(['lost', 'live'])
})
