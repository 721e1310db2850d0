import { execFileSync, spawn } from 'node:child_process'
import { closeSync, ftruncateSync, mkdtempSync, openSync, rmSync, writeFileSync, writeSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { LANE_SAMPLES, placeOfReport, placeOfSamples, SOUND_BYTES } from '#contracts/audio/sound-lanes.ts'
import { loadFrameTransport } from '#native/frame-transport/index.ts'
import { MARK_PLACE } from '#platform/frames/shared-file.ts'
import { createProcesses } from '#platform/processes/processes.ts'
import { openDecoder } from '../../tests/decoder.ts'
import { levelOf, openSoundServer, SAMPLE_RATE } from '../../tests/sound-server.ts'
import { loadSoundOutputs } from '../sound-outputs/index.ts'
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

test('a program moves out of the hall into the mix, alone, and then to where the system plays by then', async () => {
  const server = await openSoundServer({ outputs: ['hall', 'phones'] })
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
  server.control('set-default-sink', 'phones')
  audio.stop('source')
  await vi.waitFor(async () => expect(levels(await server.record('phones', 0.3))).toEqual([LOUD, LOUD]), settled)
  expect(server.control('list', 'short', 'sinks').trim().split('\n')).toHaveLength(2)

  const silent = { pid: process.pid + 1_000_000 }
  expect(() => audio.start('nobody', [silent], 0, false, false)).toThrow(
    expect.objectContaining({ code: 'AUDIO_PROCESS_NOT_READY' }),
  )
})

test('a program is on a call as long as it takes the studio for its microphone', async () => {
  const microphone = 'studio.lyr.conference-audio'
  const server = await openSoundServer({ microphones: [microphone] })
  onTestFinished(server.close)
  const { pid } = server.play(440)
  const isOnCall = (expected: boolean) =>
    vi.waitFor(() => expect(audio.list().find((row) => row.pid === pid)?.onCall).toBe(expected), { timeout: 10_000 })
  await isOnCall(false)
  const asCall = ['-d', microphone, `--property=application.process.id=${pid}`]
  const call = spawn('parec', asCall, { env: server.environment, stdio: 'ignore' })
  await isOnCall(true)
  call.kill()
  await isOnCall(false)
})

test('what an interpreter runs is a program of its own', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'lyr-scripts-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const pids = ['one.cjs', 'two.cjs'].map((name) => {
    writeFileSync(join(folder, name), 'setInterval(() => undefined, 1000)')
    const program = spawn(process.execPath, ['--no-warnings', join(folder, name)], { stdio: 'ignore' })
    onTestFinished(() => void program.kill())
    return program.pid ?? 0
  })
  await vi.waitFor(() => expect(pids.map((pid) => audio.describeProcess(pid).bundleId)).toEqual(['one.cjs', 'two.cjs']))
})

/** The component in a studio apart: for that one the programs of this test are those of others. */
function openStudio() {
  const component = join(process.cwd(), 'build/native/tq_process_audio.node')
  const script = `
    const audio = require(${JSON.stringify(component)})
    require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
      const [call, ...words] = JSON.parse(line)
      if (call === 'die') process.kill(process.pid, 'SIGKILL')
      Promise.resolve(audio[call](...words)).catch(() => undefined)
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
  const playbacks = () => server.control('list', 'short', 'sink-inputs')
  await vi.waitFor(() => server.control('move-sink-input', parseInt(playbacks()).toString(), 'room'), settled)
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
  // Pages ask for one for each source. Programs can't have any, and nothing of the attempt may keep them silent.
  second('openRoad', 'road', 'window', '', 0)
  second('stop', 'window')
  await isHome()
  expect(server.control('list', 'short', 'sinks').trim().split('\n')).toHaveLength(2)
})

test('a captured program that begins later stays on an output that nobody hears, and otherwise goes home to the one it was given', async () => {
  const server = await openSoundServer({ outputs: ['hall', 'room'] })
  onTestFinished(server.close)
  const outputs = loadSoundOutputs()
  await vi.waitFor(() => expect(outputs.list()).toContain('room'), { timeout: 60_000 })
  const silent = await outputs.openSilent('A show')
  onTestFinished(() => outputs.closeSilent(silent))
  const capture = openStudio()
  capture('start', 'programs', [{ pid: process.pid }], 0, true, false)
  const lists = () => server.control('list', 'short', 'sinks').split('lyr-sound')
  await vi.waitFor(() => expect(lists()).toHaveLength(3), { timeout: 60_000 })

  const [show, player] = [server.play(440, { output: silent }), server.play(880, { output: 'room' })]
  await vi.waitFor(() => expect(server.outputOf(player)).toContain('lyr-sound'), { timeout: 60_000 })
  await vi.waitFor(() => expect(server.outputOf(show)).toContain('lyr-sound'), { timeout: 60_000 })
  await sleep(500)
  expect(server.outputOf(show)).toBe(silent)
  capture('stop', 'programs')
  await vi.waitFor(() => expect(server.outputOf(player)).toBe('room'), { timeout: 60_000 })
})

test('while a program is only listened to, others begin on the output that was once chosen for them', async () => {
  const server = await openSoundServer({ outputs: ['hall', 'room'] })
  onTestFinished(server.close)
  const settled = { timeout: 60_000 }
  const plays = (program: ReturnType<typeof server.play>, output: string) =>
    vi.waitFor(() => expect(server.outputOf(program)).toBe(output), settled)
  const before = server.play(880, { output: '' })
  await plays(before, 'hall')
  server.control('move-sink-input', String(parseInt(server.control('list', 'short', 'sink-inputs'))), 'room')
  await plays(before, 'room')
  before.kill()

  const captured = server.play(440)
  await vi.waitFor(() => audio.start('window', [{ pid: captured.pid ?? 0 }], 0, false, true), settled)
  onTestFinished(() => audio.stop('window'))
  const player = server.play(880, { output: '' })
  await vi.waitFor(() => expect(server.outputOf(player)).not.toBe(''), settled)
  await sleep(500)
  expect(server.outputOf(player)).toBe('room')
})

/** A decoder that repeats one second of a tone. */
async function repeatTone(name: string, coding: string, tone = `sine=440:r=${SAMPLE_RATE}`) {
  const folder = mkdtempSync(join(tmpdir(), 'lyr-film-'))
  const { processes, dispose } = createProcesses()
  onTestFinished(() => {
    dispose()
    rmSync(folder, { recursive: true })
  })
  const film = join(folder, name)
  const inputs = ['-f', 'lavfi', '-i', 'testsrc2=s=320x180:r=25', '-f', 'lavfi', '-i', tone]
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
  // Three neighbours of one sine always fit together; a seam would not. Some encoders leave a trace of 0.004 where they begin.
  const turn = 2 * Math.cos((2 * Math.PI * 440) / SAMPLE_RATE)
  const seams = samples.slice(2).filter((sample, index) => {
    const [before = 0, between = 0] = samples.subarray(index, index + 2)
    return Math.abs(sample - turn * between + before) > 0.006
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

/** This process, as on a machine that is busy with something else. */
function standStill(milliseconds: number): void {
  spawn('sh', ['-c', `sleep ${milliseconds / 1000}; kill -CONT ${process.pid}`])
  process.kill(process.pid, 'SIGSTOP')
}

test('a film plays straight on a device, with its picture and without a hole, and falls silent at once', async () => {
  const server = await openSoundServer({ outputs: ['room', 'hall'] })
  onTestFinished(server.close)
  // Each round begins louder.
  const tone = `aevalsrc=(0.1+0.4*lt(t\\,0.1))*sin(880*PI*t):s=${SAMPLE_RATE}`
  const { decoder, pid } = await repeatTone('film.mov', 'pcm_s16le', tone)
  onTestFinished(() => decoder.worker.kill())
  const settled = { timeout: 60_000 }
  const now = () => performance.timeOrigin + performance.now()
  const PICTURE_DELAY = 100
  /** Sound that is read leaves so much earlier than its picture is due. */
  const LEAD = 15

  audio.start('film', [{ pid }], pid, false, false)
  audio.setPictureDelay(PICTURE_DELAY)
  await vi.waitFor(() => audio.openRoad('road', 'film', 'hall', 0), settled)
  expect(await server.listen('hall', 440)).toEqual([expect.toSatisfy((level: number) => level < -80)])
  audio.setRoadGain('road', 1, 0, 0)

  /** When a round begins, in milliseconds. */
  async function findDue(): Promise<number> {
    for (let quiet = false; ; await sleep(2)) {
      const { frames, pcmFloat32 } = audio.read('film', 8192)
      const loud = new Float32Array(pcmFloat32.buffer, pcmFloat32.byteOffset, frames * 2).findIndex((sample) => sample > 0.2)
      if (quiet && loud >= 0) return now() + LEAD - ((frames - loud / 2) * 1000) / SAMPLE_RATE
      quiet = frames > 0 && frames < 1000 && loud < 0
    }
  }
  await vi.waitFor(async () => {
    const due = await findDue()
    const recording = server.recordInTime('hall', 2)
    await sleep(1000)
    standStill(100)
    const { samples, start } = await recording
    const quiet = samples.findIndex((_, index) => samples.subarray(index, index + 4800).every((sample) => sample < 0.2))
    const heard = start + ((quiet + samples.subarray(quiet).findIndex((sample) => sample > 0.2)) * 1000) / SAMPLE_RATE
    expect(Math.abs(((heard - due) % 1000) - PICTURE_DELAY)).toBeLessThan(40)
    const holes = samples.filter((_, index) => samples.subarray(index, index + 96).every((sample) => Math.abs(sample) < 0.02))
    expect(holes).toHaveLength(0)
  }, settled)

  /** Milliseconds until nothing is heard any more. */
  async function silencedBy(act: () => unknown): Promise<number> {
    const recording = server.recordInTime('hall', 2)
    await sleep(1000)
    const begin = now()
    await act()
    const { samples, start } = await recording
    return start + (samples.findLastIndex((sample) => Math.abs(sample) > 0.02) * 1000) / SAMPLE_RATE - begin
  }
  await vi.waitFor(async () => {
    audio.setRoadGain('road', 1, 0, 0)
    expect(await silencedBy(() => audio.setRoadGain('road', 0, 0, 0))).toBeLessThan(100)
  }, settled)
  await vi.waitFor(async () => {
    audio.setRoadGain('road', 1, 0, 0)
    await decoder.ask({ type: 'properties', values: { pause: false } })
    const pause = () => decoder.ask({ type: 'properties', values: { pause: true } })
    expect(await silencedBy(pause)).toBeLessThan(PICTURE_DELAY + 100)
  }, settled)

  expect(audio.roadPlays('road')).toBe(true)
  server.unplug('hall')
  await vi.waitFor(() => expect(audio.roadPlays('road')).toBe(false), settled)
  await expect(audio.openRoad('road', 'film', 'hall', 0)).rejects.toThrow('Звуковое устройство отключено.')
  server.plug('hall')
  await vi.waitFor(() => audio.openRoad('road', 'film', 'hall', 0), settled)
  expect(audio.roadPlays('road')).toBe(true)
  await server.restart()
  expect(audio.roadPlays('road')).toBe(false)
  audio.closeRoad('road')
  audio.stop('film')
})

/** A page whose mixer plays a tone, and loses time when it is told to. */
function playSong(frequency: number) {
  const folder = mkdtempSync(join(tmpdir(), 'lyr-song-'))
  const place = { path: join(folder, 'sound'), mark: 'x'.repeat(32), lane: 3, claim: 7 }
  const file = openSync(place.path, 'w+')
  ftruncateSync(file, SOUND_BYTES)
  writeSync(file, place.mark, MARK_PLACE)
  let began = performance.now()
  let frames = 0

  function mix(): void {
    const end = Math.floor(((performance.now() - began) * SAMPLE_RATE) / 1000)
    for (; frames < end; ++frames) {
      const sample = 0.5 * Math.sin((2 * Math.PI * frequency * frames) / SAMPLE_RATE)
      writeSync(file, new Float32Array([sample, sample]), 0, 8, placeOfSamples(place.lane) + ((frames * 8) % (LANE_SAMPLES * 4)))
    }
    writeSync(file, new Int32Array([place.claim, frames]), 0, 8, placeOfReport(place.lane))
  }
  const timer = setInterval(mix, 5)
  onTestFinished(() => {
    clearInterval(timer)
    closeSync(file)
    rmSync(folder, { recursive: true })
  })
  return { place, lose: (milliseconds: number) => void (began += milliseconds) }
}

test('a song of a page is heard in one piece, however often its mixer loses time', async () => {
  const server = await openSoundServer()
  onTestFinished(server.close)
  const song = playSong(440)
  const settled = { timeout: 60_000 }
  await vi.waitFor(() => audio.openRoad('song', song.place, '', 0), settled)
  audio.setRoadGain('song', 1, 0, 0)
  await vi.waitFor(async () => expect(await server.listen('hall', 440)).toEqual([expect.closeTo(-6, 0)]), settled)
  await vi.waitFor(async () => {
    const recording = server.recordInTime('hall', 6)
    for (let count = 0; count < 6; ++count) {
      await sleep(count === 0 ? 1500 : 700)
      song.lose(50)
    }
    // Beginning to record holds this process up, and the page with it.
    const samples = (await recording).samples.subarray(SAMPLE_RATE)
    const between = 2 * Math.cos((2 * Math.PI * 440) / SAMPLE_RATE)
    const seams = samples.filter((sample, index) => {
      const [before = 0, turn = 0] = [samples[index - 2], samples[index - 1]]
      return index > 1 && Math.abs(sample - turn * between + before) > 0.004
    })
    expect(seams).toHaveLength(0)
    const holes = samples.filter((_, index) => samples.subarray(index, index + 96).every((sample) => Math.abs(sample) < 0.02))
    expect(holes).toHaveLength(0)
  }, settled)

  // It goes on while it is muted, and is heard at once again.
  await vi.waitFor(async () => {
    audio.setRoadGain('song', 0, 0, 0)
    await sleep(3000)
    const recording = server.recordInTime('hall', 1)
    await sleep(500)
    const begin = performance.timeOrigin + performance.now()
    audio.setRoadGain('song', 1, 0, 0)
    const { samples, start } = await recording
    const heard = samples.findIndex((sample) => Math.abs(sample) > 0.02)
    expect(heard).toBeGreaterThan(0)
    expect(start + (heard * 1000) / SAMPLE_RATE - begin).toBeLessThan(150)
  }, settled)
  audio.closeRoad('song')
})
