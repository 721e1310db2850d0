// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { testMaterial } from '#contracts/project/test-project.ts'
import { createCaptureAcquisition, type CaptureAcquisitionOptions } from './acquire-capture.ts'

test('a camera that another program has is asked for again by itself, and says meanwhile why it is away', async () => {
  vi.stubGlobal('MediaStream', class {})
  const open = vi.fn().mockRejectedValue(new DOMException('Could not start video source', 'NotReadableError'))
  const devices = [{ kind: 'videoinput', deviceId: 'stage', groupId: '', label: 'Сцена' }]
  const acquisition = createCaptureAcquisition({
    document,
    mediaDevices: { getUserMedia: open, enumerateDevices: async () => devices },
    followers: { closePreviews() {}, setHealth() {}, setHint() {}, sourceUnavailable() {}, report() {} },
  } as unknown as CaptureAcquisitionOptions)
  const source = { uri: '', captureKind: 'device', captureId: 'stage' }
  const camera = testMaterial('camera', 'capture', { source })
  acquisition.materials.set(camera.id, camera)

  await expect(acquisition.acquire(camera)).rejects.toThrow('Could not start video source')
  const calls = open.mock.calls.length
  await vi.waitFor(() => expect(open.mock.calls.length).toBeGreaterThan(calls))
  await expect(acquisition.acquire(camera)).rejects.toThrow('Could not start video source')
  acquisition.dispose()
})
