/*
 * Has ffmpeg encode a short test clip, asks ffprobe where each packet lies in the file, and cuts
 * the packets out of the bytes without decoding them. The tone is computed here as 32-bit float
 * stereo. Picture and sound are both stamped from the same epoch, so they start together.
 */
import { execFile } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { EncodedAudioPacket, EncodedVideoPacket } from '#contracts/media/encoded-packets.ts'
import { withTemporaryFolder } from '../files/temporary-folder.ts'

const execute = promisify(execFile)

/** For tests: real encoded packets as a running programme delivers them, a test picture and a tone from `epochUs` on. */
export async function recordPackets(seconds: number, { fps = 30, videoCodec = 'h264', epochUs = 5_000_000 } = {}) {
  const profile = { width: 320, height: 180, fps, videoCodec: videoCodec === 'hevc' ? ('hevc' as const) : ('h264' as const) }
  const video = await withTemporaryFolder('recorded-packets-', async (folder) => {
    const path = join(folder, 'clip.mp4')
    const picture = `testsrc2=size=${profile.width}x${profile.height}:rate=${fps}:duration=${seconds}`
    // Without B-frames the packets are stored in the order they are shown, which lets their index
    // serve as their time. A key frame comes at least every 30 frames.
    const encoder =
      videoCodec === 'hevc'
        ? ['-c:v', 'libx265', '-x265-params', 'log-level=none:bframes=0:keyint=30']
        : ['-c:v', 'libx264', '-bf', '0', '-g', '30']
    const options = ['-preset', 'ultrafast', '-pix_fmt', 'yuv420p', path]
    await execute('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', picture, ...encoder, ...options])
    const probe = await execute('ffprobe', ['-v', 'error', '-show_entries', 'packet=pos,size,flags', '-of', 'json', path])
    return readVideoPackets(await readFile(path), JSON.parse(probe.stdout).packets, fps, epochUs)
  })
  return { profile, epochUs, video, audio: tonePackets(seconds, epochUs) }
}

type PacketPlace = { readonly pos: string; readonly size: string; readonly flags: string }

function readVideoPackets(file: Buffer, places: readonly PacketPlace[], fps: number, epochUs: number): EncodedVideoPacket[] {
  // The decoder's settings are a box of their own: its length, its name, its content.
  const name = Math.max(file.indexOf('avcC'), file.indexOf('hvcC'))
  // The length is counted from the four bytes before the name. With a name at 104 and a length of
  // 50, the box begins at 100 and its content runs from 108 to 150. The larger search result wins
  // because a missing name gives -1.
  const decoderDescription = file.subarray(name + 4, name - 4 + file.readUInt32BE(name - 4))
  // Times are rounded from the index, not summed, so errors do not build up: at 30 fps the second
  // packet lies 33 333 µs after the epoch.
  return places.map(({ pos, size, flags }, index) => {
    const keyFrame = flags.startsWith('K')
    return {
      packet: file.subarray(Number(pos), Number(pos) + Number(size)),
      timestampUs: epochUs + Math.round((index * 1_000_000) / fps),
      keyFrame,
      ...(keyFrame && { decoderDescription }),
    }
  })
}

function tonePackets(seconds: number, epochUs: number): EncodedAudioPacket[] {
  return Array.from({ length: seconds * 50 }, (_, sequence) => {
    // Two neighbouring samples share one frame, left and right alike. Frames are counted on from
    // the packets before, so the wave has no jump where packets meet: packet 1 begins at frame
    // 960.
    const samples = Float32Array.from({ length: 1920 }, (_sample, index) => {
      const frame = sequence * 960 + Math.floor(index / 2)
      return 0.25 * Math.sin((2 * Math.PI * 440 * frame) / 48_000)
    })
    return {
      packet: new Uint8Array(samples.buffer),
      timestampUs: epochUs + sequence * 20_000,
      frames: 960,
      positionFrames: sequence * 960,
      sequence,
      sampleRate: 48_000,
      channels: 2,
    }
  })
}
