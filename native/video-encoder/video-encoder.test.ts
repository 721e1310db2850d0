import { execFileSync } from 'node:child_process'
import { expect, test, vi } from 'vitest'
import type { TextureInfo } from '#contracts/frame/frame-texture.ts'
import type { EncodedVideoPacket } from '#contracts/media/encoded-packets.ts'
import { createTimestampedMatroskaMuxer } from '#adapters/media/timestamped-matroska-muxer.ts'
import { loadOutputView } from '../output-view/index.ts'
import { pngOf } from '../tests/pictures.ts'
import { loadVideoEncoder } from './index.ts'

const view = loadOutputView()
const { createVideoEncoder } = loadVideoEncoder()
const profile = { width: 320, height: 180, fps: 30, videoBitrateKbps: 1000, gopSeconds: 10 }

/** Microseconds of the media clock. */
const now = () => Number(process.hrtime.bigint() / 1000n)

/** Red above, blue below. */
function picture(width: number, height: number): TextureInfo {
  const png = pngOf(8, 8, (_, y) => (y < 4 ? [255, 0, 0, 255] : [0, 0, 255, 255]))
  return view.acquireFrameProviderSharedTexture(view.createStaticImageFrameProvider(png, width, height))!.textureInfo
}

function decode(packets: readonly EncodedVideoPacket[], videoCodec: 'h264' | 'hevc') {
  const chunks: Uint8Array[] = []
  const write = (chunk: Uint8Array) => chunks.push(chunk)
  const muxer = createTimestampedMatroskaMuxer({ profile: { ...profile, videoCodec }, epochUs: packets[0]!.timestampUs, write })
  packets.forEach(muxer.pushVideo)
  const pixels = execFileSync(
    'ffmpeg',
    ['-v', 'error', '-i', '-', '-fps_mode', 'passthrough', '-f', 'rawvideo', '-pix_fmt', 'rgb24', '-'],
    {
      input: Buffer.concat(chunks),
      maxBuffer: 1 << 28,
    },
  )
  const { width, height } = profile
  return {
    frames: pixels.length / (width * height * 3),
    near: (frame: number, x: number, y: number) => {
      const at = ((frame * height + y) * width + x) * 3
      return [...pixels.subarray(at, at + 3)].map((channel) => Math.round(channel / 16) * 16)
    },
  }
}

test.each(['h264', 'hevc'] as const)('frames of any size and pace become one film in %s', async (videoCodec) => {
  const encoder = createVideoEncoder({ ...profile, videoCodec })
  await encoder.prepare()
  const wide = picture(640, 360)
  const tall = picture(180, 360)
  const start = now()
  // 60 frames a second for a stream of 30; the source changes in the middle.
  for (let frame = 0; frame < 19; frame++) {
    if (frame === 10) {
      // The next picture that is encoded becomes the key: on a busy machine that may still be the first one.
      await vi.waitFor(() => expect(encoder.diagnostics().encoded).toBeGreaterThan(0), { timeout: 10_000, interval: 1 })
      encoder.requestKeyframe()
    }
    const timestamp = start + Math.round((frame * 1_000_000) / 60)
    await encoder.submit({ ...(frame < 10 ? wide : tall), timestamp }, frame + 1, frame < 15)
  }
  await encoder.stop()
  const packets = encoder.poll(100)
  expect(packets).toHaveLength(10)
  expect(encoder.diagnostics()).toMatchObject({ encoded: 10, early: 9, dropped: 0 })
  expect(packets.map(({ timestampUs }) => Math.round((timestampUs - start) / 33_333))).toEqual([...Array(10).keys()])
  expect(packets.map(({ keyFrame }) => keyFrame).filter(Boolean)).toHaveLength(2)
  expect(packets.filter(({ decoderDescription }) => decoderDescription)).toEqual([packets[0]])

  const { frames, near } = decode(packets, videoCodec)
  expect(frames).toBe(10)
  expect([near(0, 5, 30), near(0, 5, 150)]).toEqual([
    [256, 0, 0],
    [0, 0, 256],
  ])
  // Upright it stands in the middle, on black; the last ones came upside down.
  expect([near(6, 20, 90), near(6, 160, 30), near(9, 160, 30)]).toEqual([
    [0, 0, 0],
    [256, 0, 0],
    [0, 0, 256],
  ])
})

test('an encoder may be prepared twice, and stopped meanwhile', async () => {
  const encoder = createVideoEncoder(profile)
  await Promise.all([encoder.prepare(), encoder.stop(), encoder.prepare()])
  await encoder.stop()
  expect(encoder.poll(1)).toEqual([])
})

test('a source that stands still keeps the stream going', async () => {
  const encoder = createVideoEncoder(profile)
  await encoder.prepare()
  await encoder.submit(picture(640, 360), 1)
  await expect.poll(() => encoder.diagnostics().repeated).toBeGreaterThan(4)
  expect(encoder.setVideoBitrateKbps(500)).toBe(true)
  await encoder.stop()
  const { encoded, repeated } = encoder.diagnostics()
  expect(encoded).toBe(repeated + 1)
  const times = encoder.poll(100).map(({ timestampUs }) => timestampUs)
  expect(times).toEqual([...new Set(times)].toSorted((a, b) => a - b))
})

test('what can not be encoded is said by its code', async () => {
  const refused = { code: 'VIDEO_ENCODER_PROFILE_UNAVAILABLE' }
  for (const videoCodec of ['h264', 'hevc'] as const)
    await expect(createVideoEncoder({ ...profile, width: 321, videoCodec }).prepare()).rejects.toMatchObject(refused)
})
