import { execFileSync, spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { loadFrameTransport } from '#native/frame-transport/index.ts'
import { createProcesses } from '#platform/processes/processes.ts'
import { openDecoder } from '../../tests/decoder.ts'
import { levelOf, openSoundServer, SAMPLE_RATE } from '../../tests/sound-server.ts'
import { loadProcessAudio } from './index.ts'

const audio = loadProcessAudio()

/** The left channel of what comes for a while, and whether it was one piece. */
async function listen(sourceId: string, seconds: number) {
  const samples: number[] = []
  let next: number | undefined
  let whole = true
  while (samples.length < seconds * SAMPLE_RATE) {
    const { frames, pcmFloat32, position } = audio.read(sourceId, 1024)
    if (frames === 0) {
      await sleep(5)
      continue
    }
    whole &&= next === undefined || next === position
    next = position + frames
    const piece = new Float32Array(pcmFloat32.buffer, pcmFloat32.byteOffset, frames * 2)
    samples.push(...piece.filter((_, index) => index % 2 === 0))
  }
  return { samples: Float32Array.from(samples), whole }
}

test('a program moves out of the hall into the mix, alone, and back', async () => {
  const server = await openSoundServer()
  onTestFinished(server.close)
  const [taken, other] = [server.play(440), server.play(880)]
  const plays = (pid: number | undefined) => audio.list().some((row) => row.pid === pid)
  await vi.waitFor(() => expect([plays(taken.pid), plays(other.pid)]).toEqual([true, true]), { timeout: 10_000 })
  const row = audio.list().find(({ pid }) => pid === taken.pid)
  expect(row).toMatchObject({ name: 'pacat', ownProcess: true, parentPid: process.pid })

  const LOUD = expect.closeTo(-6, 0)
  const SILENT = expect.toSatisfy((level: number) => level < -50)
  const levels = (samples: Float32Array) => [levelOf(samples, 440), levelOf(samples, 880)]
  const hall = async () => levels(await server.record('hall', 0.3))
  const mix = async () => levels((await listen('source', 0.3)).samples)
  const settled = { timeout: 60_000 }

  audio.start('source', [{ pid: taken.pid ?? 0 }], 0, false, false)
  await vi.waitFor(
    async () =>
      expect([await mix(), await hall()]).toEqual([
        [LOUD, SILENT],
        [SILENT, LOUD],
      ]),
    settled,
  )
  audio.setSuppressed('source', false)
  await vi.waitFor(
    async () =>
      expect([await mix(), await hall()]).toEqual([
        [LOUD, SILENT],
        [LOUD, LOUD],
      ]),
    settled,
  )
  audio.setSuppressed('source', true)
  audio.update('source', [{ pid: taken.pid ?? 0 }, { pid: other.pid ?? 0 }])
  await vi.waitFor(
    async () =>
      expect([await mix(), await hall()]).toEqual([
        [LOUD, LOUD],
        [SILENT, SILENT],
      ]),
    settled,
  )
  audio.stop('source')
  await vi.waitFor(async () => expect(await hall()).toEqual([LOUD, LOUD]), settled)
  expect(server.control('list', 'short', 'sinks').trim().split('\n')).toHaveLength(1)

  const silent = { pid: process.pid + 1_000_000 }
  expect(() => audio.start('nobody', [silent], 0, false, false)).toThrow(
    expect.objectContaining({ code: 'AUDIO_PROCESS_NOT_READY' }),
  )
})

/** The component in a studio apart: for that one the programs of this test are those of others. */
function openStudio() {
  const component = join(process.cwd(), 'build/native/tq_process_audio.node')
  const script = `
    const audio = require(${JSON.stringify(component)})
    require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
      const [call, ...words] = JSON.parse(line)
      if (call === 'die') process.kill(process.pid, 'SIGKILL')
      audio[call](...words)
    })`
  // The shell that stays behind it is its studio.
  const shell = spawn('sh', ['-c', `"$0" -e "$1"; :`, process.execPath, script], { stdio: ['pipe', 'inherit', 'inherit'] })
  onTestFinished(() => void shell.stdin.end())
  return (call: string, ...words: readonly unknown[]) => void shell.stdin.write(`${JSON.stringify([call, ...words])}\n`)
}

test('a program is silent as long as anybody wants it, and then plays where it did, also after who kept it silent was killed', async () => {
  const server = await openSoundServer({ outputs: ['hall', 'room'] })
  onTestFinished(server.close)
  const program = { pid: server.play(440).pid ?? 0 }
  const settled = { timeout: 60_000 }
  await vi.waitFor(() => server.control('move-sink-input', '0', 'room'), settled)
  await vi.waitFor(() => expect(server.outputOf(program)).toBe('room'), settled)
  const isSilent = () => vi.waitFor(() => expect(server.outputOf(program)).toContain('lyr-sound'), settled)
  const isHome = () => vi.waitFor(() => expect(server.outputOf(program)).toBe('room'), settled)

  const first = openStudio()
  first('startScreen', 'screen', [], true)
  await isSilent()
  first('start', 'window', [program], 0, true, false)
  first('stop', 'screen')
  first('startScreen', 'screen', [], true)
  first('stop', 'window')
  await sleep(500)
  await isSilent()
  first('startScreen', 'film', [program], true)
  first('stop', 'screen')
  await isHome()

  first('startScreen', 'screen', [], true)
  await isSilent()
  first('die')
  const second = openStudio()
  second('start', 'window', [program], 0, true, false)
  await vi.waitFor(() => expect(server.control('list', 'short', 'sinks').split('lyr-sound')).toHaveLength(2), settled)
  await isSilent()
  second('stop', 'window')
  await isHome()
  expect(server.control('list', 'short', 'sinks').trim().split('\n')).toHaveLength(2)
})

/** A decoder that repeats one second of a tone. */
async function repeatTone(name: string, coding: string) {
  const folder = mkdtempSync(join(tmpdir(), 'lyr-film-'))
  const { processes, dispose } = createProcesses()
  onTestFinished(() => {
    dispose()
    rmSync(folder, { recursive: true })
  })
  const film = join(folder, name)
  const inputs = ['-f', 'lavfi', '-i', 'testsrc2=s=320x180:r=25', '-f', 'lavfi', '-i', `sine=440:r=${SAMPLE_RATE}`]
  execFileSync('ffmpeg', ['-v', 'error', ...inputs, '-t', '1', '-preset', 'ultrafast', '-c:a', coding, film])
  const transport = loadFrameTransport()
  const receiver = transport.createReceiver()
  const decoder = await openDecoder({ processes }, transport, receiver)
  await decoder.play(film, { width: 320, height: 180, duration: 1, trimEnd: 1, frameCount: 25, frameRate: '25/1' })
  return { decoder, pid: decoder.worker.pid ?? 0 }
}

test('every round of a film sounds like the one before, to the sample', async () => {
  const { decoder, pid } = await repeatTone('film.mov', 'pcm_s16le')
  audio.start('film', [{ pid }], pid, false, false)
  await listen('film', 0.1)
  const { samples, whole } = await listen('film', 3.5)
  const isSame = samples.subarray(SAMPLE_RATE).every((sample, index) => sample === samples[index])
  expect([whole, isSame, levelOf(samples, 440)]).toEqual([true, true, expect.closeTo(-18, 0)])
  decoder.worker.kill()
  audio.stop('film')
})

test('a film that repeats sounds without a seam, stops with its picture, and says when its decoder has gone', async () => {
  const { decoder, pid } = await repeatTone('film.mp4', 'aac')
  expect(audio.list().map((row) => row.pid)).toContain(pid)

  audio.start('film', [{ pid }], pid, false, false)
  await listen('film', 0.1)
  const { samples, whole } = await listen('film', 2.5)
  expect(whole).toBe(true)
  // Three neighbours of one sine always fit together; a seam would not.
  const turn = 2 * Math.cos((2 * Math.PI * 440) / SAMPLE_RATE)
  const seams = samples.slice(2).filter((sample, index) => {
    const [before = 0, between = 0] = samples.subarray(index, index + 2)
    return Math.abs(sample - turn * between + before) > 0.004
  })
  expect(seams).toHaveLength(0)

  await decoder.ask({ type: 'properties', values: { pause: true } })
  await vi.waitFor(async () => {
    audio.read('film', 8192)
    await sleep(100)
    expect(audio.read('film', 8192).frames).toBe(0)
  })
  decoder.worker.kill()
  await vi.waitFor(() => expect(() => audio.read('film', 1)).toThrow('Видеопроцесс завершился.'))
  audio.stop('film')
})
