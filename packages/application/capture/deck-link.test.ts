/*
 * Tests the worker and the bridge separately, with no card and no second process. The worker is
 * driven through fake ports, a hand-set clock and faked intervals, so each beat happens on
 * request. The bridge gets fake processes that record what they receive and never answer, which
 * makes its deadline and exit handling visible.
 */
import { EventEmitter } from 'node:events'
import { expect, test, vi } from 'vitest'
import type { DeckLinkReading } from '#contracts/capture/deck-link.ts'
import type { PcmPort, SoundProcess } from '#ports/audio/process-audio.ts'
import { createDeckLinkInputBridge } from './deck-link-input-bridge.ts'
import { createDeckLinkWorker } from './deck-link-worker.ts'

/**
 * A port whose far side the test plays: say and leave raise the events a page would cause, while
 * sent keeps what the worker posted. Its close is only a spy and raises no close event.
 */
function playedPort() {
  const events = new EventEmitter()
  const sent: { readonly type?: string; readonly message?: string }[] = []
  const port = {
    postMessage: (message: object) => void sent.push(message),
    start: vi.fn(),
    close: vi.fn(),
    on: (name: string, listener: () => void) => events.on(name, listener),
  }
  return {
    port: port as unknown as PcmPort,
    closed: port.close,
    types: () => sent.map(({ type }) => type),
    sent,
    say: (type: string) => events.emit('message', { type }),
    leave: () => events.emit('close'),
  }
}

const PICTURE = { data: new Uint8Array(8), width: 2, height: 2, timestamp: 1, duration: 0, rec601: false }
const SIGNAL = { mode: '', noSignal: false, repairEnabled: false, repairedFrames: 0 }

test('two pages look at one card, each gets what it has room for, and a dead signal ends both', () => {
  // Only the intervals are faked, as the worker takes its time from state.now. Advancing the
  // timers by 4 ms therefore runs one beat without ageing the signal.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const state = { now: 0, received: 0 }
  const inputs = {
    list: () => [],
    start: vi.fn(),
    stop: vi.fn(),
    // Gives a picture only when one is wanted, as the types expected below rely on.
    read: (_: string, wantVideo: boolean): DeckLinkReading => ({
      received: state.received,
      video: wantVideo ? PICTURE : null,
      audio: [],
      ...SIGNAL,
    }),
  }
  const worker = createDeckLinkWorker({ inputs, send: vi.fn(), exit: vi.fn(), now: () => state.now })
  worker.begin()
  const [quick, slow, last] = [playedPort(), playedPort(), playedPort()]
  const connect = ({ port }: ReturnType<typeof playedPort>) =>
    worker.receive({ type: 'connect', deviceId: 'decklink:1', audio: false }, [port])
  connect(quick)
  connect(slow)
  // Slow gives a single video credit for all three beats and so gets one picture, while quick
  // renews its credit before each beat and gets three. The audio credit has no effect, since the
  // connection was made without audio.
  slow.say('video-credit')
  slow.say('audio-credit')
  for (let beat = 0; beat < 3; beat++) {
    quick.say('video-credit')
    state.received++
    vi.advanceTimersByTime(4)
  }
  expect([quick.types(), slow.types()]).toEqual([
    ['ready', 'video', 'video', 'video'],
    ['ready', 'video'],
  ])
  quick.leave()
  // Slow still holds the input, so the departure of quick must not stop it.
  expect(inputs.stop).not.toHaveBeenCalled()
  connect(last)
  // The counter last changed at 0 and stays at 3, so 4501 ms of silence exceeds the limit of 4500.
  // Slow and last share the source, hence one start and one stop for both.
  state.now = 4501
  vi.advanceTimersByTime(4)
  for (const { sent, closed } of [slow, last]) {
    expect(sent.at(-1)).toEqual({ type: 'error', message: 'DeckLink не получает видео с выбранного входа.' })
    expect(closed).toHaveBeenCalledOnce()
  }
  expect([inputs.start.mock.calls.length, inputs.stop.mock.calls.length]).toEqual([1, 1])
  vi.useRealTimers()
})

test('the bridge opens what a card can be called, and a process that ends or hangs fails the question', async () => {
  const processes: { readonly sent: unknown[]; readonly events: EventEmitter }[] = []
  const page = { send: vi.fn() }
  const requests = new Map<string, (payload?: unknown) => Promise<unknown>>()
  const bridge = createDeckLinkInputBridge({
    channels: {
      handle(channel, _, run) {
        // Keeps the handler under its channel, so that the test can call it as the page would. The
        // returned function removes it, which the last expectation counts on.
        requests.set(channel, run as never)
        return () => requests.delete(channel)
      },
    },
    spawnWorker() {
      const [sent, events] = [[] as unknown[], new EventEmitter()]
      processes.push({ sent, events })
      const on = (name: string, listener: () => void) => events.on(name, listener)
      return { postMessage: (message: unknown) => sent.push(message), kill: vi.fn(), on } as unknown as SoundProcess
    },
    createChannel: () => ({ port1: playedPort().port, port2: playedPort().port }),
    getWindow: () => ({ page, isDestroyed: () => false }),
    supported: true,
    deadlineMs: 20,
  })
  const list = requests.get('lyr2:decklink:list')!
  const open = requests.get('lyr2:decklink:open')!
  const token = crypto.randomUUID()
  // A letter after the number, an upper-case token and a missing request are each refused before a
  // process is started.
  for (const wrong of [{ token, deviceId: 'decklink:1a' }, { token: token.toUpperCase(), deviceId: 'decklink:1' }, null])
    await expect(open(wrong)).rejects.toThrow('Некорректный видеовход DeckLink.')
  await open({ token, deviceId: 'decklink:-3', audio: 'yes' })
  // A negative number is a valid id, and audio is on only for a literal true, so 'yes' becomes
  // false.
  expect(processes[0]?.sent).toEqual([{ type: 'connect', deviceId: 'decklink:-3', audio: false }])
  expect(page.send).toHaveBeenCalledWith('lyr2:decklink:port', { token }, [expect.anything()])

  await expect(list()).rejects.toThrow('Адаптер DeckLink не ответил.')
  // The question is already pending when the exit is raised in the next statement, so it fails for
  // that reason and not by its deadline.
  const asked = list()
  processes[0]?.events.emit('exit', 1)
  await expect(asked).rejects.toThrow('Адаптер DeckLink завершился.')
  await expect(list()).rejects.toThrow('Адаптер DeckLink не ответил.')
  // The question that timed out left the first process in use; only its exit made the next list
  // start a second.
  expect(processes).toHaveLength(2)
  // The second process does not answer the shutdown either, yet dispose resolves after the
  // deadline, having killed it.
  await bridge.dispose()
  expect(requests.size).toBe(0)
})
