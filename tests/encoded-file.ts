/*
 * Collects encoded packets into a Matroska file held in memory, and takes such a file apart again
 * into small raw frames and mono samples. On the way in, packets pass through the gate to the
 * muxer, which adds its output to a shared list of chunks; the epoch of the gate fixes where the
 * file's time begins. On the way out, the file goes to a temporary folder, where ffprobe reads the
 * times and ffmpeg the pixels and samples.
 */
import { execFileSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { EncoderProfile } from '#contracts/media/encoded-packets.ts'
import { createEncodedPacketGate } from '#adapters/media/encoded-packet-gate.ts'
import { createTimestampedMatroskaMuxer } from '#adapters/media/timestamped-matroska-muxer.ts'

/** Takes packets as outputs do and makes a file of them that can be looked at and listened to. */
export function createEncodedFile(profile: EncoderProfile) {
  const chunks: Uint8Array[] = []
  let muxer: ReturnType<typeof createTimestampedMatroskaMuxer> | undefined
  const gate = createEncodedPacketGate({
    onVideo: (packet) => muxer?.pushVideo(packet),
    // What sounded before the first frame belongs to no picture.
    onAudio: (packet) => packet.timestampUs < epochUs || muxer?.pushAudio(packet),
  })
  let epochUs = 0

  async function open(): Promise<void> {
    epochUs = (await gate.ready).epochUs
    // The muxer has to be there before the gate opens: while it is undefined, the optional calls
    // above drop whatever the gate hands over.
    muxer = createTimestampedMatroskaMuxer({ profile, epochUs, write: (chunk) => chunks.push(chunk) })
    await gate.open()
  }

  return { gate, open, content: () => Buffer.concat(chunks) }
}

/** The frames of a file, shrunk to a few pixels each, and its sound. */
export function readFrames(file: Buffer, [width, height]: readonly [number, number]) {
  const folder = mkdtempSync(join(tmpdir(), 'lyr-encoded-'))
  const path = join(folder, 'file.mkv')
  writeFileSync(path, file)
  // Raw pixels and samples soon outgrow the default output limit of execFileSync, so it is raised
  // to 1 GiB.
  const run = (command: string, ...args: readonly string[]) =>
    execFileSync(command, ['-v', 'error', ...args], { maxBuffer: 1 << 30 })
  const timesOf = (stream: string) =>
    run('ffprobe', '-select_streams', stream, '-show_entries', 'packet=pts_time', '-of', 'csv=p=0', path)
      .toString()
      .split('\n')
      .filter(Boolean)
      .map(Number.parseFloat)
  try {
    const scale = ['-vf', `scale=${width}:${height}:flags=area`, '-fps_mode', 'passthrough']
    const pixels = run('ffmpeg', '-i', path, '-map', '0:v', ...scale, '-f', 'rawvideo', '-pix_fmt', 'rgb24', '-')
    const sound = run('ffmpeg', '-i', path, '-map', '0:a', '-f', 'f32le', '-ac', '1', '-')
    // Three bytes a pixel: at 1 by 90 a frame takes 270 bytes, and the frame with index 2 starts
    // at byte 540.
    const size = width * height * 3
    const samples = new Float32Array(sound.buffer, sound.byteOffset, sound.length / 4)
    const soundStart = timesOf('a')[0] ?? 0
    return {
      frames: timesOf('v').map((time, index) => ({ time, pixels: pixels.subarray(index * size, (index + 1) * size) })),
      sound: { start: soundStart, samples },
    }
  } finally {
    rmSync(folder, { recursive: true })
  }
}
