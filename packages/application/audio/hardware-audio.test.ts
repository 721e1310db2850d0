/*
 * Joins the real manager to the real worker through event emitters in place of a process, so that
 * requests, answers and errors take their whole path between the two. `desk` holds a `state` that
 * the tests change to unplug the device or to move its counters. Time has two parts: the worker
 * reads `state.now`, while fake intervals drive its beat, and `tick` moves both. What the worker
 * sends arrives a microtask later, hence the awaits between a tick and a look at `page`.
 */
import { EventEmitter } from 'node:events'
import { expect, test, vi } from 'vitest'
import type { PcmPort, SoundProcess } from '#ports/audio/process-audio.ts'
import { createHardwareAudioInputManager } from './hardware-audio-input-manager.ts'
import { createHardwareAudioWorker } from './hardware-audio-worker.ts'

/**
 * Nothing travels between two such ports: `sent` records what the worker posts, and `say` plays
 * the far end speaking to it.
 */
function playedPort() {
  const events = new EventEmitter()
  const port = {
    postMessage: vi.fn(),
    start: vi.fn(),
    close: vi.fn(),
    on: (name: string, listener: () => void) => events.on(name, listener),
  }
  return {
    port: port as unknown as PcmPort,
    sent: port.postMessage,
    closed: port.close,
    say: (message: object) => events.emit('message', message),
  }
}

/** The worker without its process, with a desk of eight channels that gives sound as long as it is plugged in. */
function desk({ isCarried = false } = {}) {
  // Only intervals are faked. The manager's deadlines and the worker's `setImmediate` go on in
  // real time.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const state = { now: 0, plugged: true, frames: 48, carried: 0, beats: 0 }
  const carry = vi.fn()
  const workers: EventEmitter[] = []
  const stop = vi.fn()
  const page: { channel: string; payload: unknown }[] = []
  const ports = [playedPort(), playedPort()]
  const manager = createHardwareAudioInputManager({
    spawnWorker() {
      const out = new EventEmitter()
      workers.push(out)
      const worker = createHardwareAudioWorker({
        inputs: {
          list: () => [{ id: 'desk', name: 'Пульт', channels: 8 }],
          start: () => ({ channels: 8 }),
          read() {
            if (!state.plugged) throw new Error('Аудиоустройство отключено.')
            return { frames: state.frames, samples: new Float32Array(state.frames * 8), position: 0, sampleRate: 48_000 }
          },
          stop,
          ...(isCarried && {
            carry,
            carried() {
              if (!state.plugged) throw new Error('Аудиоустройство отключено.')
              return { frames: state.carried, beats: state.beats }
            },
          }),
        },
        send: (message) => queueMicrotask(() => out.emit('message', message)),
        exit: () => out.emit('exit', 0),
        now: () => state.now,
      })
      queueMicrotask(worker.begin)
      return {
        postMessage: (message: unknown, handed: readonly PcmPort[] = []) => worker.receive(message, handed),
        kill: vi.fn(),
        on: (name: string, listener: () => void) => out.on(name, listener),
      } as unknown as SoundProcess
    },
    createMessageChannel: () => ({ port1: (ports.shift() ?? playedPort()).port, port2: playedPort().port }),
    getRenderer: () => ({ send: (channel, payload) => void page.push({ channel, payload }) }),
    onError: vi.fn(),
  })
  // `now` may leap by any amount while the timers advance by a single step, 100 ms for carried
  // sound and 5 ms for packets. That is how a machine that slept is played.
  const tick = (milliseconds = 5) => {
    state.now += milliseconds
    vi.advanceTimersByTime(isCarried ? 100 : 5)
  }
  // `ports[0]` is read before a connection shifts it out, so `first` is the port that the worker
  // gets with the first `connect`.
  return { manager, carry, state, workers, stop, page, first: ports[0]!, tick }
}

test('a desk sends what its receiver can take, and only a receiver that stalls ends it, not a machine that slept', async () => {
  const { manager, page, first, tick, stop } = desk()
  await expect(manager.connect('desk')).rejects.toThrow('Аудиовход не запущен.')
  expect([await manager.list(), await manager.start('desk')]).toEqual([
    [{ id: 'desk', name: 'Пульт', channels: 8 }],
    { channels: 8 },
  ])
  await manager.connect('desk')
  // The far end has not said `ready`, so this beat must send nothing.
  tick()
  expect(first.sent).not.toHaveBeenCalled()
  first.say({ type: 'ready' })
  // Twenty beats, yet only eight packets: no credit has come back, and the window is full after
  // the eighth. The one credit below makes room for the ninth.
  for (let times = 0; times < 20; times++) tick()
  expect(first.sent.mock.calls.map(([{ sequence }]) => sequence)).toEqual([1, 2, 3, 4, 5, 6, 7, 8])
  first.say({ type: 'credit', sequence: 1 })
  tick()
  expect(first.sent).toHaveBeenCalledTimes(9)
  // One beat that finds an hour gone. Counted as waiting, it would pass the stall limit of 3000 ms
  // at once.
  tick(3_600_000)
  await Promise.resolve()
  expect(stop).not.toHaveBeenCalled()
  // 600 beats of 5 ms make 3000 ms. The limit needs more than that, and the tick right after the
  // credit has already added 5 ms.
  for (let times = 0; times < 600; times++) tick()
  await Promise.resolve()
  expect(page.at(-1)).toEqual({
    channel: 'lyr2:hardware-audio:error',
    payload: { uid: 'desk', message: 'Получатель аудиовхода не отвечает.' },
  })
  expect(stop).toHaveBeenCalledOnce()
  vi.useRealTimers()
})

test('an unplugged desk and a dead process are told, and the next request begins anew', async () => {
  const { manager, state, workers, page, first, tick } = desk()
  await manager.start('desk')
  await manager.connect('desk')
  first.say({ type: 'ready' })
  state.plugged = false
  tick()
  await Promise.resolve()
  expect(page.at(-1)?.payload).toEqual({ uid: 'desk', message: 'Аудиоустройство отключено.' })
  // The failure took the device out of `started`, so this asks the worker again instead of giving
  // back the earlier answer.
  await manager.start('desk')
  // The manager's exit handler runs inside this `emit`, so the page has been told without an
  // await.
  workers[0]?.emit('exit', 1)
  expect(page.at(-1)?.payload).toEqual({ uid: 'desk', message: 'Адаптер аудиовходов завершился.' })
  await manager.list()
  expect(workers).toHaveLength(2)
  await manager.dispose()
  await expect(manager.list()).rejects.toThrow('Аудиовходы закрыты.')
  vi.useRealTimers()
})

// Each row moves one counter and holds the other still, which shows that the two causes are told
// apart.
test.each([
  ['a page that stands still', 'Получатель аудиовхода не отвечает.', { carried: 1, beats: 0 }],
  ['a desk that gives nothing', 'От аудиоустройства больше не поступает сигнал.', { carried: 0, beats: 1 }],
])('sound that a page can take from shared memory needs no packets, and %s is told', async (_, message, { carried, beats }) => {
  const { manager, carry, state, page, first, tick } = desk({ isCarried: true })
  await manager.start('desk')
  await manager.connect('desk')
  const place = { path: '/dev/shm/page', mark: 'its own', lane: 3, claim: 7 }
  first.say({ type: 'ready', place })
  expect(carry).toHaveBeenCalledWith('desk', place)
  const listen = (times: number) => {
    for (let time = 0; time < times; time++) {
      Object.assign(state, { carried: state.carried + carried, beats: state.beats + beats })
      tick(100)
    }
  }
  const told = () => page.flatMap(({ channel, payload }) => (channel === 'lyr2:hardware-audio:error' ? [payload] : []))
  // 25 looks of 100 ms make 2500 ms, short of both limits. The next 30 bring it to 5500 ms, past
  // the 3000 ms for the page and the 5000 ms for the desk.
  listen(25)
  expect(told()).toEqual([])
  listen(30)
  await Promise.resolve()
  expect(told()).toEqual([{ uid: 'desk', message }])
  expect(first.sent).not.toHaveBeenCalled()
  vi.useRealTimers()
})
