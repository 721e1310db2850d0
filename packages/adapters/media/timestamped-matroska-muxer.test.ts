/*
 * Checks the Matroska writer on two levels. The first tests compare exact bytes and refusal codes
 * for handmade packets, where order matters because each push builds on the state left by those
 * before it. The last one writes really encoded packets, cuts the stream at random places and lets
 * ffprobe and ffmpeg judge what can still be read.
 */
import { execFile } from 'node:child_process'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { withTemporaryFolder } from '../files/temporary-folder.ts'
import { ebml, signed, unsigned } from './ebml.ts'
import { recordPackets } from './recorded-packets.ts'
import { createTimestampedMatroskaMuxer, type MuxedVideoPacket } from './timestamped-matroska-muxer.ts'

const execute = promisify(execFile)
const profile = { width: 320, height: 180, fps: 30 }
/**
 * Seven bytes beginning with 1 are the shortest decoder settings the writer accepts for AVC.
 */
const key: MuxedVideoPacket = {
  packet: Uint8Array.of(1, 2, 3),
  timestampUs: 0,
  keyFrame: true,
  decoderDescription: Uint8Array.of(1, 2, 3, 4, 5, 6, 7),
}
const sound = (timestampUs: number, frames = 960) => ({ packet: new Uint8Array(frames * 8), timestampUs, frames })
const hex = (chunk: Uint8Array | undefined) => Buffer.from(chunk ?? []).toString('hex')

function openMuxer(options: Partial<Parameters<typeof createTimestampedMatroskaMuxer>[0]> = {}) {
  const chunks: Uint8Array[] = []
  const muxer = createTimestampedMatroskaMuxer({ profile, write: (chunk) => void chunks.push(chunk), ...options })
  return { muxer, chunks }
}

/**
 * Gives the code of a coded error, otherwise the message, and undefined when nothing was thrown,
 * so an unexpected success fails the comparison.
 */
function refusal(action: () => unknown): string | undefined {
  try {
    action()
    return undefined
  } catch (error) {
    const { code, message } = error as { code?: string; message: string }
    return code ?? message
  }
}

test('numbers and sizes take the fewest bytes', () => {
  // The second piece of an element is its size field.
  const sizeOf = (length: number) => hex(ebml('ec', new Uint8Array(length))[1])
  // 126 fits beside the marker bit as fe. 127 would give ff, which is kept for an unknown size, so
  // it moves to two bytes; 16 383 moves to three for the same reason.
  expect([126, 127, 16_382, 16_383].map(sizeOf)).toEqual(['fe', '407f', '7ffe', '203fff'])
  expect([0, 255, 256, 1000, 2 ** 40].map((value) => hex(unsigned(value)))).toEqual(['00', 'ff', '0100', '03e8', '010000000000'])
  // Two's complement in the fewest bytes: -128 still fits one, -129 needs two, and -33 333 lies
  // below -32 768 and needs three. Object keys are strings, hence the conversion back.
  const negatives = { [-1]: 'ff', [-128]: '80', [-129]: 'ff7f', [-16_667]: 'bee5', [-33_333]: 'ff7dcb' }
  for (const [value, bytes] of Object.entries(negatives)) expect(hex(signed(Number(value)))).toBe(bytes)
})

test('sound waits for the first key frame, then every packet is one cluster', () => {
  const { muxer, chunks } = openMuxer()
  muxer.pushAudio(sound(20_000))
  expect(chunks).toHaveLength(0)
  muxer.pushVideo(key)
  muxer.pushVideo({ packet: Uint8Array.of(4), timestampUs: 33_333 })
  muxer.pushVideo({ packet: Uint8Array.of(5), timestampUs: 66_666 })
  muxer.pushVideo({ ...key, timestampUs: 100_000 })
  // The early sound follows the first picture although its time is later. The gap skips the frame
  // at 33 333.
  const [header, first, audio, , third, fourth] = chunks.map(hex)
  // 104 digits are 52 bytes: the 40 of the EBML head, then the segment's ID and its eight-byte
  // unknown size.
  expect(header?.slice(0, 104)).toBe(
    '1a45dfa3a34286810142f7810142f2810442f381084282886d6174726f736b61428781044285810218538067' + '01ffffffffffffff',
  )
  // The duration 33 333 is 8235 in hexadecimal. A key frame ends with it, having no reference
  // after it.
  expect(first).toBe('1f43b67592e78100a08da18781000000010203' + '9b828235')
  // Track 2 with its marker bit, then a relative time of zero and no flags.
  expect(audio).toContain('82000000')
  expect(audio?.endsWith('9b824e20')).toBe(true)
  // The frame at 66 666 refers to the one at 33 333, which is -33 333 away.
  expect(third?.endsWith('fb83ff7dcb')).toBe(true)
  expect(fourth?.endsWith('9b828235')).toBe(true)
})

test('a refused packet changes nothing, a refused write ends the stream', () => {
  // The limit holds exactly one block of 960 frames, so the first block is accepted and the second
  // refused.
  const { muxer, chunks } = openMuxer({ epochUs: 1000, maxPendingAudioBytes: 960 * 8 })
  const at = (timestampUs: number) => ({ ...key, timestampUs })
  const noise = new Uint8Array(new Float32Array(1920).fill(Number.NaN).buffer)
  const refusals: [string, () => unknown][] = [
    ['MEDIA_MUX_KEYFRAME_REQUIRED', () => muxer.pushVideo({ ...at(1000), keyFrame: false })],
    ['MEDIA_AVC_CONFIG_INVALID', () => muxer.pushVideo({ ...at(1000), decoderDescription: Uint8Array.of(1, 2, 3, 4, 5, 6) })],
    ['MEDIA_AVC_PACKET_INVALID', () => muxer.pushVideo({ ...at(1000), packet: new Uint8Array() })],
    ['MEDIA_PACKET_TIMESTAMP_INVALID', () => muxer.pushVideo(at(999))],
    ['MEDIA_PCM_PACKET_INVALID', () => muxer.pushAudio({ ...sound(1000), frames: 959 })],
    ['MEDIA_PCM_SAMPLE_INVALID', () => muxer.pushAudio({ packet: noise, timestampUs: 1000 })],
  ]
  // Each refusal comes before anything is written or remembered, which is why the valid packets at
  // the same time 1000 are still accepted below.
  for (const [code, push] of refusals) expect(refusal(push)).toBe(code)
  muxer.pushAudio(sound(1000))
  expect(refusal(() => muxer.pushAudio(sound(21_000)))).toBe('MEDIA_MUX_VIDEO_START_TIMEOUT')
  expect(chunks).toHaveLength(0)

  muxer.pushVideo(at(1000))
  // The first block ends 20 000 µs after the epoch. One microsecond of overlap is allowed for
  // rounding: offset 19 998 is refused, 19 999 passes.
  expect(refusal(() => muxer.pushAudio(sound(20_998)))).toBe('MEDIA_PCM_TIMESTAMP_OVERLAP')
  muxer.pushAudio(sound(20_999))
  expect(refusal(() => muxer.pushVideo(at(1000)))).toBe('MEDIA_PACKET_TIMESTAMP_INVALID')
  const changed = { ...at(2000), decoderDescription: Uint8Array.of(1, 0, 0, 0, 0, 0, 0) }
  expect(refusal(() => muxer.pushVideo(changed))).toBe('MEDIA_MUX_SEGMENT_REQUIRED')
  // The refused change of settings did not use up the time 2000.
  muxer.pushVideo(at(2000))
  muxer.end()
  expect(refusal(() => muxer.pushVideo(at(3000)))).toBe('MEDIA_MUX_ENDED')

  const full = openMuxer({ write: () => false }).muxer
  // The very first write, the header, is refused. Later pushes only hear that the writer has
  // ended, while ending it repeats the original cause.
  expect(refusal(() => full.pushVideo(key))).toBe('MEDIA_MUX_BACKPRESSURE')
  expect(refusal(() => full.pushVideo(key))).toBe('MEDIA_MUX_ENDED')
  expect(refusal(() => full.end())).toBe('MEDIA_MUX_BACKPRESSURE')

  const silent = openMuxer().muxer
  silent.pushAudio(sound(0))
  expect(refusal(() => silent.end())).toBe('MEDIA_MUX_VIDEO_MISSING')
})

test('a written stream holds exactly the packets pushed, and wherever it is cut all whole clusters', async () => {
  const { epochUs, video, audio, ...recorded } = await recordPackets(2)
  const clusters: { readonly chunk: Uint8Array; readonly isVideo: boolean }[] = []
  let isVideo = true
  // Writes happen during the push, so the flag set just before it tells which track a cluster
  // belongs to.
  const write = (chunk: Uint8Array) => void clusters.push({ chunk, isVideo })
  const muxer = createTimestampedMatroskaMuxer({ profile: recorded.profile, epochUs, write })
  for (const [index, packet] of video.entries()) {
    isVideo = true
    muxer.pushVideo(packet)
    isVideo = false
    // Fifty blocks and thirty frames a second make 5/3 blocks per frame. Rounding down both bounds
    // gives 1, 2, 2 and so on, and 60 frames take all 100 blocks.
    for (const block of audio.slice(Math.floor((index * 5) / 3), Math.floor(((index + 1) * 5) / 3))) muxer.pushAudio(block)
  }
  muxer.end()
  const [header, ...packets] = clusters
  const stream = Buffer.concat(clusters.map(({ chunk }) => chunk))

  await withTemporaryFolder('matroska-', async (folder) => {
    async function countPackets(file: string) {
      const show = ['-count_packets', '-show_entries', 'stream=nb_read_packets', '-of', 'csv=p=0']
      const { stdout } = await execute('ffprobe', ['-v', 'error', ...show, file])
      // One line per stream, picture first because its track is declared first.
      return stdout.trim().split('\n').map(Number)
    }
    const whole = join(folder, 'whole.mkv')
    await writeFile(whole, stream)
    expect(await countPackets(whole)).toEqual([60, 100])

    const cuts = Array.from({ length: 8 }, async (_, index) => {
      // No cut falls before the end of the first picture cluster, so there is a picture to copy in
      // every case.
      const first = header!.chunk.length + packets[0]!.chunk.length
      const cut = first + Math.floor(Math.random() * (stream.length - first))
      let end = header!.chunk.length
      // The running end grows for every cluster, kept or not, so exactly those that lie wholly
      // before the cut are counted.
      const complete = packets.filter(({ chunk }) => (end += chunk.length) <= cut)
      const [spool, remuxed] = [join(folder, `cut-${index}.mkv`), join(folder, `remuxed-${index}.mp4`)]
      await writeFile(spool, stream.subarray(0, cut))
      const input = ['-v', 'error', '-nostdin', '-fflags', '+discardcorrupt', '-copyts', '-i', spool]
      // The question mark makes sound optional, since an early cut may leave none.
      await execute('ffmpeg', [...input, '-map', '0:v:0', '-map', '0:a:0?', '-c:v', 'copy', '-c:a', 'aac', remuxed])
      const [videoPackets] = await countPackets(remuxed)
      // The message names the cut, as its random place differs from run to run.
      expect(videoPackets, `cut at ${cut}`).toBe(complete.filter((cluster) => cluster.isVideo).length)
    })
    await Promise.all(cuts)
  })
})
