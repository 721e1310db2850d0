// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import type { CapturePreparationRequest } from '#contracts/capture/capture-preparation.ts'
import { testMaterial } from '#contracts/project/test-project.ts'
import type { AcquiredCapture } from './acquired-capture.ts'
import { createCapturePreparationController } from './capture-preparation-controller.ts'

test('a source whose first picture is still on its way when nobody waits any more comes to the stages that lack it', async () => {
  const play = vi.spyOn(HTMLVideoElement.prototype, 'play').mockReturnValue(new Promise(() => {}))
  const stream = Object.assign(new MediaStream(), { active: true, getVideoTracks: () => [] })
  const onLate = vi.fn()
  let ask = (_request: CapturePreparationRequest) => {}
  const controller = createCapturePreparationController({
    document,
    bridge: {
      subscribe(listener) {
        ask = listener
        return () => {}
      },
      acknowledge() {},
    },
    acquire: async () => ({ stream }) as unknown as AcquiredCapture,
    prepareAudio: async () => ({}),
    releaseAudio: async () => undefined,
    onFrame() {},
    onLate,
    onRelease() {},
  })
  ask({ type: 'prepare', token: 'slow', material: testMaterial('camera', 'capture'), surface: 'program' })
  await vi.waitFor(() => expect(play).toHaveBeenCalled())
  expect(onLate).not.toHaveBeenCalled()
  ask({ type: 'release', token: 'slow' })
  await vi.waitFor(() => expect(onLate).toHaveBeenCalledExactlyOnceWith('camera'))
  controller.dispose()
})
