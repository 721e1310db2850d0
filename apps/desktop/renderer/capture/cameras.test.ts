import { expect, test, vi } from 'vitest'
import { testMaterial } from '#contracts/project/test-project.ts'
import { applyCameraCaptureMode, createRateJudge, reopenCameraVideo } from './camera-modes.ts'
import { resolveCaptureDevicePair, type MediaDevice } from './capture-device-pair.ts'
import { isUsbVideoSignalBars, usesUsbVideoSignalBars, USB_SIGNAL_SAMPLE } from './usb-video-signal.ts'

const device = (kind: MediaDevice['kind'], deviceId: string, groupId: string, label = deviceId): MediaDevice => ({
  ...{ kind, deviceId, groupId, label },
})
const now = [
  device('videoinput', 'new id', 'new group', 'Камера'),
  device('videoinput', 'its id', 'its group', 'Карта'),
  device('videoinput', 'first', 'webcam', 'Webcam (046d:0825)'),
  device('audioinput', 'default', 'new group'),
  device('audioinput', 'own', 'new group'),
  device('audioinput', 'desk', 'mixer'),
]

test.each([
  [{ captureId: 'new id' }, {}, ['new id', undefined]],
  [{ captureId: 'old', deviceGroupId: 'new group' }, { audioDeviceId: 'desk' }, ['new id', 'desk']],
  [{ captureId: 'old', deviceGroupId: 'old group', deviceLabel: 'Камера' }, { audioGroupId: 'old group' }, ['new id', 'own']],
  [{ captureId: 'old', deviceLabel: 'Другая' }, { audioGroupId: 'mixer' }, [undefined, 'desk']],
  [{ captureId: 'its id', deviceGroupId: 'its group', deviceLabel: 'Камера' }, {}, ['new id', undefined]],
  [{ captureId: 'first', deviceLabel: 'USB Video (534d:2109)' }, {}, [undefined, undefined]],
  [{ captureId: 'first', deviceLabel: 'UVC Camera (046d:0825)' }, {}, ['first', undefined]],
])('the source %o with the sound %o means %o', (source, settings, expected) => {
  const material = testMaterial('camera', 'capture', { source: { uri: '', captureKind: 'device', ...source }, settings })
  const { video, audio } = resolveCaptureDevicePair(now, material)
  expect([video?.deviceId, audio?.deviceId]).toEqual(expected)
})

/** After how many pictures a camera of this real rate is judged, and how. */
function judge(fps: number, real: number, lowLatency = false) {
  const look = createRateJudge({ fps }, lowLatency)
  for (let frame = 1; ; frame++) {
    const verdict = look((frame * 1_000_000) / real)
    if (verdict !== undefined) return [verdict, frame]
  }
}

test.each([
  [25, 25, false, [true, 16]],
  [25, 28, false, [false, 18]],
  [60, 60, true, [true, 4]],
  [15, 15, true, [true, 10]],
  [60, 30, true, [false, 19]],
])('a camera that shall give %i pictures and gives %i (quick: %s) is judged %o', (fps, real, quick, expected) => {
  expect(judge(fps, real, quick)).toEqual(expected)
})

const refusal = (name: string) => Object.assign(new Error(name), { name })

test('a manual mode is exact or refused, an automatic one gives way once', async () => {
  const applyConstraints = vi.fn(async (_constraints: MediaTrackConstraints) => {})
  const track = { applyConstraints } as unknown as MediaStreamTrack
  applyConstraints.mockRejectedValueOnce(refusal('OverconstrainedError'))
  await expect(applyCameraCaptureMode(track, { width: 1920, height: 1080, fps: 50 })).rejects.toMatchObject({
    code: 'CAPTURE_MODE_UNAVAILABLE',
  })
  expect(applyConstraints).toHaveBeenLastCalledWith(
    expect.objectContaining({ width: { exact: 1920 }, frameRate: { min: 49.75, ideal: 50, max: expect.closeTo(50.055) } }),
  )
  applyConstraints.mockRejectedValueOnce(refusal('NotReadableError'))
  await applyCameraCaptureMode(track, null)
  expect(applyConstraints).toHaveBeenLastCalledWith(expect.objectContaining({ width: { ideal: 1920 } }))
  applyConstraints.mockRejectedValueOnce(refusal('NotAllowedError'))
  await expect(applyCameraCaptureMode(track, null)).rejects.toThrow('NotAllowedError')
})

test('a box with 50 pictures a second is asked for all of them', async () => {
  const applyConstraints = vi.fn(async ({ frameRate }: MediaTrackConstraints) => {
    if (Number((frameRate as ConstrainDoubleRange).min) > 50) throw refusal('OverconstrainedError')
  })
  await applyCameraCaptureMode({ applyConstraints } as unknown as MediaStreamTrack, null)
  expect(applyConstraints.mock.lastCall?.[0].frameRate).toMatchObject({ ideal: 60, max: 60 })
})

test('a camera that was just let go is asked again, but not for ever', async () => {
  const open = vi.fn(async () => 'picture')
  for (let times = 0; times < 3; times++) open.mockRejectedValueOnce(refusal('NotReadableError'))
  expect([await reopenCameraVideo(open), open.mock.calls.length]).toEqual(['picture', 4])
  open.mockRejectedValue(refusal('NotReadableError'))
  await expect(reopenCameraVideo(open)).rejects.toThrow('NotReadableError')
  open.mockClear().mockRejectedValue(refusal('NotAllowedError'))
  await expect(reopenCameraVideo(open)).rejects.toThrow('NotAllowedError')
  expect(open).toHaveBeenCalledOnce()
})

const BARS = ['ebebeb', 'ebeb10', '10ebeb', '10eb10', 'eb10eb', 'eb1010', '1010eb']

function sample(colours: readonly string[]): number[] {
  const { width, height } = USB_SIGNAL_SAMPLE
  return Array.from({ length: width * height }, (_, place) => {
    const colour = Number.parseInt(colours[Math.floor((place % width) / 5)] ?? '', 16)
    return [colour >> 16, (colour >> 8) & 255, colour & 255, 255]
  }).flat()
}

test('only the colour bars of the card without a signal are taken for them', () => {
  expect(isUsbVideoSignalBars(sample(BARS))).toBe(true)
  expect(isUsbVideoSignalBars(sample(BARS.with(6, '101072')))).toBe(false)
  expect(isUsbVideoSignalBars(sample(BARS.toReversed()))).toBe(false)
  expect(isUsbVideoSignalBars(sample(BARS).slice(4))).toBe(false)
  expect(['USB Video (534D:2109)', 'USB 534d:21090', undefined].map(usesUsbVideoSignalBars)).toEqual([true, false, false])
})
