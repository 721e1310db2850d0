import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createServer } from 'node:tls'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { normalizeStreamProfile } from '#contracts/stream/stream-profile.ts'
import { readReceived, startRtmpServer } from '../../../tests/rtmp-server.ts'
import { freePort } from '../../../tests/studio.ts'
import { recordPackets } from '../media/recorded-packets.ts'
import { createTimestampedStreamSink, type StreamSinkOptions } from './timestamped-stream-sink.ts'

const KEY = 'live-1234-secret'
const folder = mkdtempSync(join(tmpdir(), 'lyr-sink-'))
afterAll(() => rmSync(folder, { recursive: true, force: true }))

let packets: Awaited<ReturnType<typeof recordPackets>>
beforeAll(async () => {
  packets = await recordPackets(2)
})

function open(endpoint: string, options: Partial<StreamSinkOptions> = {}) {
  const failures: string[] = []
  const log: string[] = []
  const sink = createTimestampedStreamSink({
    ffmpegPath: 'ffmpeg',
    id: 'one',
    endpoint,
    target: `${endpoint}/${KEY}`,
    profile: normalizeStreamProfile(packets.profile),
    epochUs: packets.epochUs,
    onError: ({ code }) => failures.push(code),
    logger: { warn: (...parts: readonly unknown[]) => log.push(parts.join(' ')) },
    ...options,
  })
  const playAll = () => [...packets.video.map(sink.pushVideo), ...packets.audio.map(sink.pushAudio)]
  return { sink, failures, log, playAll }
}

/** A program in the place of ffmpeg. Its reports go out on descriptor 3. */
function program(name: string, script: string): string {
  const path = join(folder, name)
  writeFileSync(path, `#!/bin/sh\n${script}\n`, { mode: 0o700 })
  return path
}

test('a server gets every frame and all the sound', async () => {
  await using server = await startRtmpServer(folder)
  const { sink, failures, playAll } = open(server.endpoint)
  const received = server.streamEnd()
  expect(new Set(playAll())).toEqual(new Set([true]))
  await sink.ready()
  const end = sink.stop()
  expect([sink.stop() === end, sink.pushVideo(packets.video[0]!)]).toEqual([true, false])
  expect(await end).toEqual({ closed: true, expectedFrames: 60, finalFrameCount: 60 })
  expect(failures).toEqual([])
  await received
  const { frames, sound, width } = await readReceived(server.files()[0]!)
  expect([frames.length, width]).toEqual([60, 320])
  expect(sound.at(-1)! - sound[0]!).toBeGreaterThan(1.9)
})

test('a server with the certificate of another gets no key', async () => {
  const names = ['-subj', '/CN=elsewhere', '-keyout', join(folder, 'key.pem'), '-out', join(folder, 'certificate.pem')]
  execFileSync('openssl', ['req', '-x509', '-newkey', 'rsa:2048', '-nodes', ...names], { stdio: 'ignore' })
  const [key, cert] = ['key.pem', 'certificate.pem'].map((file) => readFileSync(join(folder, file)))
  const port = await freePort()
  const received = vi.fn()
  const server = createServer({ key, cert }, (socket) => socket.on('data', received)).on('tlsClientError', () => {})
  server.listen(port, '127.0.0.1')
  await once(server, 'listening')
  const { sink, failures, log, playAll } = open(`rtmps://127.0.0.1:${port}/live`)
  playAll()
  await expect(sink.ready()).rejects.toThrow('Сертификат площадки не прошёл проверку.')
  await expect(sink.stop()).rejects.toThrow('Сертификат')
  expect(failures).toEqual(['STREAM_DESTINATION_CERTIFICATE_INVALID'])
  expect(received).not.toHaveBeenCalled()
  expect(log.join('\n')).toContain('[LYR2 STREAM] one')
  expect(log.join('\n')).not.toMatch(new RegExp(`${KEY}|${port}`))
  server.close()
})

test('a key with slashes in its signature stays whole', async () => {
  const heard = join(folder, 'heard')
  const ffmpegPath = program('listens', `printf '%s ' "$@" > ${heard}`)
  const { failures } = open('rtmp://host/live', { ffmpegPath, target: 'rtmp://host/live/main?sign=a/b==' })
  await vi.waitFor(() => expect(failures).toHaveLength(1))
  expect(readFileSync(heard, 'utf8')).toContain('-rtmp_app live -rtmp_playpath main?sign=a/b== ')
})

const END = 'cat > /dev/null'
const first = 'printf "frame= 0\\nprogress=continue\\nframe= 7\\nprogress=continue\\n" >&3'

test.each([
  ['loses two frames', `${first}; ${END}; printf 'frame=58\\nprogress=end\\n' >&3`, 'подтвердил 58 из 60 видеокадров.'],
  ['never says that it is through', `${first}; ${END}; printf 'progress=end\\n' >&3`, 'не подтвердил завершение потока.'],
  ['fails at the end', `${first}; ${END}; printf 'frame=60\\nprogress=end\\n' >&3; exit 3`, 'завершился с ошибкой.'],
  ['does not end by itself', `${first}; ${END}; exec sleep 60`, 'завершено принудительно.'],
  ['takes nothing', `${first}; exec sleep 60`, 'не приняла очередь перед остановкой.'],
  ['will not end when asked', `trap '' TERM; ${first}; ${END}; while :; do sleep 0.1; done`, 'завершено принудительно.'],
])('a program that %s is no success', async (name, script, message) => {
  const times = { flushTimeoutMs: 1500, terminateTimeoutMs: 500 }
  const { sink, playAll } = open('rtmp://host/app', { ffmpegPath: program(name, script), ...times })
  playAll()
  await sink.ready()
  await expect(sink.stop()).rejects.toThrow(message)
  expect(sink.diagnostics()).toMatchObject({ closed: true, frameCount: expect.any(Number) })
})

test.each([
  ['ends early', 'exit 1', 'STREAM_DESTINATION_NOT_STARTED'],
  ['reports without end', `yes | tr -d '\\n' | head -c 70000 >&3; ${END}`, 'STREAM_DESTINATION_FAILED'],
  ['never sends', `printf 'frame=0\\nprogress=continue\\n' >&3; ${END}`, 'STREAM_DESTINATION_READY_TIMEOUT'],
  ['reads nothing', 'exec sleep 60', 'OUTPUT_QUEUE_LIMIT'],
  ['does not exist', undefined, 'ENOENT'],
])('a program that %s gives the server up', async (name, script, code) => {
  const ffmpegPath = script === undefined ? join(folder, 'nowhere') : program(name, script)
  const limits = { readyTimeoutMs: code.includes('READY') ? 500 : 15_000, maxBytes: 300_000 }
  const { sink, failures, playAll } = open('rtmp://host/app', { ffmpegPath, ...limits })
  if (code === 'OUTPUT_QUEUE_LIMIT') playAll()
  await vi.waitFor(() => expect(failures).toEqual([code]))
  await expect(sink.ready()).rejects.toThrow()
  expect(sink.pushVideo(packets.video[0]!)).toBe(false)
  await expect(sink.stop()).rejects.toThrow()
  expect(failures).toHaveLength(1)
})

test('there is room for all that comes while a server takes its time, also in the best quality', async () => {
  const profile = normalizeStreamProfile({ ...packets.profile, videoBitrateKbps: 35_000 })
  const { sink } = open('rtmp://host/app', { ffmpegPath: program('connects', 'exec sleep 60'), profile })
  const second = { ...packets.video[0]!, packet: new Uint8Array(35_000_000 / 8) }
  const taken = Array.from({ length: 15 }, (_, index) =>
    sink.pushVideo({ ...second, timestampUs: packets.epochUs + index * 1_000_000 }),
  )
  expect(taken).not.toContain(false)
  await sink.stop().catch(() => {})
})

test('nobody waits for a server that is lost on air', async () => {
  const ffmpegPath = program('hangs', `${first}; exec sleep 10`)
  const { sink, playAll } = open('rtmp://host/app', { ffmpegPath, flushTimeoutMs: 20_000 })
  await sink.ready()
  playAll()
  await expect(sink.stop({ isLost: true })).rejects.toThrow('не приняла очередь')
  expect(sink.diagnostics().signal).toBe('SIGTERM')
})

test('a server whose first frames went out late is not taken for a slow one', async () => {
  const late = `printf 'frame=30\\nout_time_us=-1000\\nprogress=continue\\nframe=45\\nout_time_us=500000\\n' >&3; ${END}`
  const { sink, playAll } = open('rtmp://host/app', { ffmpegPath: program('late', late) })
  playAll()
  await vi.waitFor(() => expect(sink.diagnostics().outputTimeUs).toBe(500_000))
  expect(Math.abs((sink.diagnostics().countedFromUs ?? 0) - 1_000_000)).toBeLessThan(50_000)
  await sink.stop().catch(() => {})
})

test('what a program says is told without addresses and keys', async () => {
  const says = `echo "rtmp://host/app/${KEY}: refused; RTMPS://Other/x tcp://1.2.3.4:1935 key ${KEY} unknown" >&2`
  const { log, failures } = open('rtmp://host/app', { ffmpegPath: program('talks', says) })
  await vi.waitFor(() => expect(failures).toHaveLength(1))
  const hidden = '[АДРЕС СКРЫТ]'
  expect(log).toEqual([`[LYR2 STREAM] one ${hidden}: refused; ${hidden} ${hidden} key ${hidden} unknown`])
})
