import { execFile, spawnSync } from 'node:child_process'
import { closeSync } from 'node:fs'
import { mkdir, readdir, readFile, rename, stat, truncate, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, test, vi } from 'vitest'
import { FILE_SILENCE } from '#contracts/material/file-silence.ts'
import { normalizeRecordProfile } from '#contracts/record/record-profile.ts'
import type { RecordingStart } from '#ports/record/record-output.ts'
import { withTemporaryFolder } from '../files/temporary-folder.ts'
import { mountSilentShare } from '../files/test-silent-share.ts'
import { createBoundedVideoProcessRunner } from '../media/bounded-video-process-runner.ts'
import { recordPackets } from '../media/recorded-packets.ts'
import { createRecordingRecovery } from './recording-recovery.ts'
import { createTimestampedRecordingFile, finalizingTimeMs, remuxArguments } from './timestamped-recording-file.ts'
import { createTimestampedRecordingSession } from './timestamped-recording-session.ts'

const execute = promisify(execFile)
const { run } = createBoundedVideoProcessRunner()

type Recorded = Awaited<ReturnType<typeof recordPackets>>

/** Picture and sound in the order of their time, as encoders bring them. */
function inTurn(
  { video, audio }: Recorded,
  push: { video(packet: Recorded['video'][0]): unknown; audio(packet: Recorded['audio'][0]): unknown },
) {
  const packets = [
    ...video.map((packet) => ({ at: packet.timestampUs, give: () => push.video(packet) })),
    ...audio.map((packet) => ({ at: packet.timestampUs + 20_000, give: () => push.audio(packet) })),
  ]
  return packets.toSorted((a, b) => a.at - b.at)
}

async function lengthsOf(path: string) {
  const fields = 'stream=codec_type,codec_name,codec_tag_string,nb_read_packets:packet=stream_index,pts_time,duration_time'
  const { stdout } = await execute('ffprobe', ['-v', 'error', '-count_packets', '-show_entries', fields, '-of', 'json', path], {
    maxBuffer: 1 << 26,
  })
  const { streams, packets } = JSON.parse(stdout)
  const endOf = (index: number) => {
    const last = packets.findLast((packet: { stream_index: number }) => packet.stream_index === index)
    return Number(last.pts_time) + Number(last.duration_time)
  }
  const durations = packets.flatMap((packet: { stream_index: number; duration_time: string }) =>
    packet.stream_index === 0 ? [packet.duration_time] : [],
  )
  return { streams, frames: Number(streams[0].nb_read_packets), durations, video: endOf(0), audio: endOf(1) }
}

/** A recording made from packets that come as fast as they are taken, cut after the given times. */
async function record(
  folder: string,
  recorded: Recorded,
  { container = 'mkv', cuts = [], abort = false }: { container?: string; cuts?: readonly number[]; abort?: boolean } = {},
) {
  const profile = normalizeRecordProfile({ ...recorded.profile, container })
  const session = createTimestampedRecordingSession({
    epochUs: recorded.epochUs,
    requestKeyframe() {},
    createFile: (part) =>
      createTimestampedRecordingFile({ ...part, directory: folder, profile, ffmpegPath: 'ffmpeg', runProcess: run }),
  })
  await session.start()
  const due = cuts.map((seconds) => recorded.epochUs + seconds * 1_000_000)
  const joints: Promise<unknown>[] = []
  for (const { at, give } of inTurn(recorded, { video: session.pushVideo, audio: session.pushAudio })) {
    if (at >= (due[0] ?? Infinity)) {
      due.shift()
      joints.push(session.segment())
    }
    await give()
  }
  await Promise.all(joints)
  return abort ? { ...(await session.abort()), parts: [] } : { ...(await session.stop()), recoveryPaths: [] }
}

test.each([
  ['mp4', 'h264', 'avc1'],
  ['mkv', 'h264', '[0][0][0][0]'],
  ['mp4', 'hevc', 'hvc1'],
  ['mkv', 'hevc', '[0][0][0][0]'],
])('an %s file in %s has every frame and all of the sound', async (container, videoCodec, tag) => {
  await withTemporaryFolder('recording-', async (folder) => {
    const recorded = await recordPackets(3, { videoCodec })
    const { parts } = await record(folder, recorded, { container })
    const path = parts?.[0]?.path ?? ''
    expect(await readdir(folder)).toEqual([path.slice(folder.length + 1)])
    expect((await stat(path)).mode & 0o777).toBe(0o600)
    const { streams, frames, durations, video, audio } = await lengthsOf(path)
    expect(streams).toMatchObject([{ codec_name: videoCodec, codec_tag_string: tag }, { codec_name: 'aac' }])
    expect(frames).toBe(90)
    expect(Math.max(Math.abs(video - 3), Math.abs(audio - 3))).toBeLessThan(0.05)
    if (container === 'mp4') expect(new Set(durations).size).toBe(1)
  })
})

test('parts join without a gap in picture or sound', async () => {
  await withTemporaryFolder('recording-', async (folder) => {
    const { parts = [] } = await record(folder, await recordPackets(6), { cuts: [1.5, 3.2] })
    expect(parts.map(({ generation }) => generation)).toEqual([1, 2, 3])
    const lengths = await Promise.all(parts.map(({ path }) => lengthsOf(path)))
    expect(lengths.map(({ frames }) => frames)).toEqual([60, 60, 60])
    // Every two seconds the tone is where it was: no part may begin earlier or later in it than the others.
    const tones = await Promise.all(parts.map(({ path }) => toneOf(path)))
    for (const { seconds, phase } of tones) {
      expect(Math.abs(seconds - 2)).toBeLessThan(0.03)
      expect(Math.cos(phase - tones[0]!.phase)).toBeGreaterThan(0.99)
    }
  })
})

/** How long the sound of a file is, and where its tone of 440 Hz is a second after the beginning. */
async function toneOf(path: string) {
  const args = ['-v', 'error', '-i', path, '-map', '0:a', '-f', 'f32le', '-ac', '1', '-']
  const { stdout } = await execute('ffmpeg', args, { encoding: 'buffer', maxBuffer: 1 << 28 })
  const samples = new Float32Array(Uint8Array.from(stdout).buffer)
  let [real, imaginary] = [0, 0]
  for (let frame = 0; frame < 4800; frame++) {
    const turn = (2 * Math.PI * 440 * frame) / 48_000
    real += samples[48_000 + frame]! * Math.cos(turn)
    imaginary += samples[48_000 + frame]! * Math.sin(turn)
  }
  return { seconds: samples.length / 48_000, phase: Math.atan2(imaginary, real) }
}

test('what was being recorded when everything ended is found and made whole, and nothing else is touched', async () => {
  await withTemporaryFolder('recording-', async (folder) => {
    const { recoveryPaths } = await record(folder, await recordPackets(4), { container: 'mp4', abort: true })
    const [spool = ''] = recoveryPaths
    const name = /\.(?<name>[^/]+)\.part\.mkv$/u.exec(spool)?.groups?.['name'] ?? ''
    // The last cluster was on its way to the disk, and so was a finished file.
    await truncate(spool, (await stat(spool)).size - 1000)
    for (const work of ['finalizing', 'recovering.1']) await writeFile(join(folder, `.${name}.${work}.mp4`), 'half')
    await writeFile(join(folder, `${name}.mp4`), 'somebody else')
    await writeFile(join(folder, '.foreign.part.mkv'), 'foreign')

    const logger = { error: vi.fn() }
    const recovery = createRecordingRecovery({ ffmpegPath: () => 'ffmpeg', ffprobePath: () => 'ffprobe', logger })
    const [row, ...others] = await recovery.list([folder, folder, join(folder, 'gone')])
    expect([row, others]).toMatchObject([{ name, container: 'mp4' }, []])
    expect((await recovery.list([folder]))[0]?.id).toBe(row?.id)
    await expect(recovery.recover({ id: 'other' })).rejects.toMatchObject({ code: 'RECORD_RECOVERY_NOT_FOUND' })
    await expect(recovery.recover({ id: row!.id, container: 'avi' })).rejects.toMatchObject({ code: 'RECORD_RECOVERY_FORMAT' })

    const [{ path }] = await Promise.all([
      recovery.recover({ id: row!.id }),
      expect(recovery.recover({ id: row!.id })).rejects.toMatchObject({ code: 'RECORD_RECOVERY_BUSY' }),
    ])
    expect(await readFile(join(folder, `${name}.mp4`), 'utf8')).toBe('somebody else')
    const { video, audio } = await lengthsOf(path)
    expect([video > 3.5, audio > 3.5]).toEqual([true, true])
    expect((await readdir(folder)).toSorted()).toEqual(
      ['.foreign.part.mkv', `${name}.mp4`, path.slice(folder.length + 1)].toSorted(),
    )
    expect(await recovery.list([folder])).toEqual([])
    await recovery.dispose()
  })
})

test('a folder that says nothing is given up, and hides no recording of the others', { timeout: 60_000 }, async ({ skip }) => {
  await withTemporaryFolder('recording-', async (folder) => {
    const silent = join(folder, 'share')
    await mkdir(silent)
    const share = mountSilentShare(silent)
    if (share === undefined) return skip()
    try {
      const recorded = await recordPackets(1)
      await record(folder, recorded, { abort: true })
      const recovery = createRecordingRecovery({ ffmpegPath: () => 'ffmpeg', ffprobePath: () => 'ffprobe' })
      const [found] = await Promise.all([
        recovery.list([silent, folder]),
        expect(record(silent, recorded)).rejects.toMatchObject({ code: FILE_SILENCE }),
      ])
      expect(found).toHaveLength(1)
    } finally {
      closeSync(share)
      spawnSync('umount', ['-l', silent])
    }
  })
})

test('nobody waits for a cut whose sound does not come, and no part is lost', async () => {
  await withTemporaryFolder('recording-', async (directory) => {
    const recorded = await recordPackets(3)
    const options = { directory, profile: normalizeRecordProfile(recorded.profile), ffmpegPath: 'ffmpeg', runProcess: run }
    const session = createTimestampedRecordingSession({
      epochUs: recorded.epochUs,
      requestKeyframe() {},
      createFile: (part) => createTimestampedRecordingFile({ ...part, ...options }),
      segmentTimeoutMs: 500,
    })
    await session.start()
    const [first, ...rest] = recorded.video
    await session.pushVideo(first!)
    const cut = session.segment()
    const refused = expect(cut).rejects.toThrow('RECORD_SEGMENT_WAITING_FOR_AUDIO')
    for (const packet of rest) await session.pushVideo(packet)
    await refused
    for (const packet of recorded.audio) await session.pushAudio(packet)
    expect((await session.stop()).parts).toHaveLength(2)
  })
})

test('whoever waits for a cut hears when the recording ends without one', async () => {
  await withTemporaryFolder('recording-', async (directory) => {
    const { profile, epochUs, video } = await recordPackets(3)
    const options = { directory, profile: normalizeRecordProfile(profile), ffmpegPath: 'ffmpeg', runProcess: run }
    const createFile = (part: RecordingStart) => createTimestampedRecordingFile({ ...part, ...options })
    const session = createTimestampedRecordingSession({ epochUs, requestKeyframe() {}, createFile })
    await session.start()
    await session.pushVideo(video[0]!)
    const refused = expect(session.segment()).rejects.toThrow('RECORD_SEGMENT_CANCELLED')
    for (const packet of video.slice(1)) await session.pushVideo(packet)
    expect(session.diagnostics()).toMatchObject({ waitingAudio: true })
    expect((await session.abort()).recoveryPaths).toHaveLength(2)
    await refused
  })
})

test('a machine that is slow to bring the second picture loses pictures, not the recording', async () => {
  await withTemporaryFolder('recording-', async (folder) => {
    const recorded = await recordPackets(6)
    const [first, ...rest] = recorded.video
    const late = rest.filter(({ timestampUs }) => timestampUs > recorded.epochUs + 5_000_000)
    const session = createTimestampedRecordingSession({
      epochUs: recorded.epochUs,
      requestKeyframe() {},
      createFile: (part) =>
        createTimestampedRecordingFile({
          ...part,
          directory: folder,
          profile: normalizeRecordProfile(recorded.profile),
          ffmpegPath: 'ffmpeg',
          runProcess: run,
        }),
    })
    await session.start()
    await session.pushVideo(first!)
    for (const packet of recorded.audio) await session.pushAudio(packet)
    for (const packet of late) await session.pushVideo(packet)
    expect(await lengthsOf((await session.stop()).path)).toMatchObject({ frames: 1 + late.length })
  })
})

test('a part that can not be finished stays for the recovery', async () => {
  await withTemporaryFolder('recording-', async (folder) => {
    const recorded = await recordPackets(1)
    const profile = normalizeRecordProfile(recorded.profile)
    const options = { directory: folder, profile, epochUs: recorded.epochUs, ffmpegPath: 'ffmpeg', runProcess: run }
    await expect(createTimestampedRecordingFile({ ...options, minFreeBytes: Infinity })).rejects.toThrow('RECORD_DISK_SPACE_LOW')
    expect(await readdir(folder)).toEqual([])

    const runProcess = async (_tool: string, args: readonly string[]) => {
      await writeFile(args.at(-1)!, 'half')
      throw new Error('No space left on device')
    }
    const file = await createTimestampedRecordingFile({ ...options, runProcess })
    for (const { give } of inTurn(recorded, { video: file.writeVideo, audio: file.writeAudio })) give()
    await expect(file.finalize()).rejects.toMatchObject({ code: 'RECORD_DISK_FULL', recoveryPath: file.recoveryPath })
    expect(() => file.writeVideo(recorded.video[0]!)).toThrow('RECORD_SEGMENT_SEALED')
    expect((await readdir(folder)).filter((name) => !name.endsWith('.json'))).toEqual([
      file.recoveryPath.slice(folder.length + 1),
    ])
  })
})

test('a recording of which an earlier part could not be finished says in the end what became of that part', async () => {
  await withTemporaryFolder('recording-', async (directory) => {
    const recorded = await recordPackets(3)
    const runProcess = vi.fn(run).mockRejectedValueOnce(new Error('No space left on device'))
    const options = { directory, profile: normalizeRecordProfile(recorded.profile), ffmpegPath: 'ffmpeg', runProcess }
    const createFile = (part: RecordingStart) => createTimestampedRecordingFile({ ...part, ...options })
    const session = createTimestampedRecordingSession({ epochUs: recorded.epochUs, requestKeyframe() {}, createFile })
    await session.start()
    const packets = inTurn(recorded, { video: session.pushVideo, audio: session.pushAudio })
    await packets.shift()!.give()
    const cut = session.segment()
    for (const { give } of packets) await give()
    await expect((await cut).completion).rejects.toThrow()
    await expect(session.stop()).rejects.toMatchObject({ unfinished: expect.stringContaining('Записанное сохранено') })
  })
})

test('a machine that answers for its disk only now and then loses nothing', async () => {
  await withTemporaryFolder('recording-', async (directory) => {
    const { profile, epochUs, video } = await recordPackets(1)
    const options = { directory, profile: normalizeRecordProfile(profile), epochUs, ffmpegPath: 'ffmpeg', runProcess: run }
    const file = await createTimestampedRecordingFile(options)
    const packet = new Uint8Array(100_000)
    for (let number = 0; number < 400; number++) {
      file.writeVideo({ ...video[0]!, packet, timestampUs: epochUs + number })
      if (number % 10 === 0) await new Promise(setImmediate)
    }
    expect(await file.abort()).toMatchObject({ failure: null })
    expect((await stat(file.recoveryPath)).size).toBeGreaterThan(400 * packet.length)
  })
})

test('a folder that disappears is noticed while the show still runs', async () => {
  await withTemporaryFolder('recording-', async (folder) => {
    const recorded = await recordPackets(1)
    const directory = join(folder, 'drive')
    const options = { directory, profile: normalizeRecordProfile(recorded.profile), epochUs: recorded.epochUs, flushEveryMs: 20 }
    const file = await createTimestampedRecordingFile({ ...options, ffmpegPath: 'ffmpeg', runProcess: run })
    const [first, ...rest] = recorded.video
    file.writeVideo(first!)
    await rename(directory, join(folder, 'elsewhere'))
    await vi.waitFor(() => expect(file.diagnostics().failed).toBe(true))
    expect(() => file.writeVideo(rest[0]!)).toThrow('Файл записи исчез')
    await file.abort()
  })
})

test('finishing has time in proportion, and names a codec where a container needs it', () => {
  expect([0, 3600, 10_000].map(finalizingTimeMs)).toEqual([30_000, 750_000, 1_800_000])
  const profile = { container: 'mp4', videoCodec: 'hevc', audioBitrateKbps: 192 } as const
  expect(remuxArguments(profile, 'out', 12.345678).slice(10)).toEqual([
    '-t',
    '12.345678',
    '-tag:v',
    'hvc1',
    '-video_track_timescale',
    '90000',
    '-movflags',
    '+faststart',
    '-f',
    'mp4',
    '-n',
    'out',
  ])
})
