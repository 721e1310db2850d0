import { loadVideoEncoder } from '#native/video-encoder/index.ts'

/** Whether recordings can be made in HEVC here. */
export async function hevcWorks(): Promise<boolean> {
  try {
    const profile = { width: 64, height: 64, fps: 30, videoBitrateKbps: 100, videoCodec: 'hevc' } as const
    const encoder = loadVideoEncoder().createVideoEncoder(profile)
    await encoder.prepare()
    await encoder.stop()
    return true
  } catch {
    return false
  }
}
