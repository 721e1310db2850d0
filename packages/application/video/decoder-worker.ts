import { errorMessage, failureOf } from '#contracts/core/coded-error.ts'
import type {
  ClipStatus,
  DecoderMessage,
  DecoderOrder,
  DecoderProperties,
  DecoderRequest,
  DecoderStart,
  DecoderStatus,
} from '#contracts/video/decoder-protocol.ts'
import type { FramePublisher, VideoDecoder } from '#ports/video/decoder.ts'
import { createBeat } from '../core/beat.ts'
import { createSerialQueue } from '../core/serial-queue.ts'
import {
  type ContinuousTimeline,
  clipStatusOf,
  continuousTimelineOf,
  cycleOf,
  isRepeated,
  repeatedTimelineOf,
  USUAL_EXCESS,
} from './continuous-timeline.ts'

const POLL_INTERVAL = 5
const CLOCK_INTERVAL = 33
/** While the film stands still, until somebody asks for something. */
const RESTING_INTERVAL = 250
const STEP_LIMIT = 10_000
const TIMELINE_LIMIT = 4_000
/** Seconds. With so little of it a player would look for more sound in every round to come, before it shows a picture. */
const LEAST_SOUND = 0.05
/** For videos that don't tell their own. */
const USUAL_FRAME_RATE = 30
/** Recordings of screens and films made of slides have fewer pictures a second: some stand for long. */
const LEAST_FRAME_RATE = 15

/** Seconds of the next round that a player may have read already: it would stop right behind them. */
const READ_AHEAD = 0.25
const NO_LOOP: DecoderProperties = { 'loop-file': 'no', 'ab-loop-count': '0', 'ab-loop-a': 'no', 'ab-loop-b': 'no' }

export interface DecoderWorkerOptions {
  readonly decoder: VideoDecoder
  readonly publisher: FramePublisher
  /** Whether the provider shows a picture. */
  readonly hasPicture: (provider: string) => boolean
  readonly send: (message: DecoderMessage) => void
  /** Ends the process once everything sent has gone out. */
  readonly exit: () => void
}

const pause = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds))

/** Some files don't tell how long they are. */
const endOf = ({ trimEnd }: DecoderStart): number | 'none' => (trimEnd > 0 ? trimEnd : 'none')

const frameLength = (status: DecoderStatus) => 1 / (status['estimated-vf-fps'] || USUAL_FRAME_RATE)

/** Plays one video at a time in a process of its own, and does what the main process asks, one request after another. */
export function createDecoderWorker({ decoder, publisher, hasPicture, send, exit }: DecoderWorkerOptions) {
  let source: DecoderStart | null = null
  let provider: string | null = null
  let timeline: ContinuousTimeline | null = null
  const clock = createBeat(tick)
  let created = false
  let closing = false
  const requests = createSerialQueue()

  const clipStatus = (): ClipStatus => clipStatusOf(decoder.status(), timeline)

  /** Resolves with the status that meets the condition. */
  async function until(met: (status: DecoderStatus) => boolean, failure: string, limit = STEP_LIMIT): Promise<DecoderStatus> {
    const end = performance.now() + limit
    for (;;) {
      if (closing) throw new Error(failure)
      const status = decoder.status()
      if (status.error) throw new Error(status.error)
      if (met(status)) return status
      if (performance.now() >= end) throw new Error(failure)
      await pause(POLL_INTERVAL)
    }
  }

  async function requireContext(failure: string): Promise<void> {
    if (!created) {
      decoder.create(false)
      // A film stands at its beginning until it is told to play.
      decoder.property('pause', true)
    }
    created = true
    await until((status) => status.contextReady, failure)
  }

  function setAll(properties: DecoderProperties): void {
    for (const [name, value] of Object.entries(properties)) decoder.property(name, value)
  }

  /** Nobody sees or hears it from here on. A decoder that can't even do that is past helping. */
  function silence(): void {
    try {
      setAll({ mute: true, pause: true })
    } catch {
      // What ended it has been told already.
    }
  }

  function tick(): void {
    if (closing) return
    try {
      const status = clipStatus()
      const state = publisher.publisherState()
      if (status.error) throw new Error(status.error)
      if (state.nativeStatus) throw new Error(`NATIVE_FRAME_DELIVERY_FAILED:${state.nativeStatus}`)
      send({ type: 'clock', state: { ...status, ...state } })
      clock.keep(status.paused && !status.seekPending ? RESTING_INTERVAL : CLOCK_INTERVAL)
    } catch (error) {
      clock.keep(0)
      silence()
      send({ type: 'source-error', message: errorMessage(error) })
    }
  }

  async function warm({ location, width, height }: DecoderRequest & { type: 'warm' }) {
    await requireContext('Не создан контекст резервного видео.')
    decoder.load(location, width, height)
    setAll({ mute: true, pause: false })
    await until(({ ready, generation }) => ready && generation > 0, 'Резервный декодер не выдал реальный кадр.')
    decoder.property('pause', true)
    provider = decoder.getFrameProviderHandle()
    if (!hasPicture(provider)) throw new Error('Резервный кадр не опубликован.')
    return { ...decoder.status(), providerReady: true }
  }

  async function park() {
    clock.keep(0)
    publisher.stopPublisher()
    source = provider = timeline = null
    setAll({ mute: true, pause: true, ...NO_LOOP })
    decoder.unload()
    await until(({ parked }) => parked, 'Декодер не освободил завершённый ролик.')
    return { parked: true }
  }

  async function start(request: DecoderStart) {
    if (source) throw new Error('Источник видео уже настроен.')
    source = request
    provider = null
    await requireContext('Не создан контекст видео.')
    timeline = continuousTimelineOf(request) ?? repeatedTimelineOf(request)
    if (!(timeline && (await loadTimeline(request, timeline)))) {
      timeline = null
      loadFile(request, { start: request.position, end: endOf(request) })
      await until(({ ready }) => ready, 'Не получен первый кадр видео.')
    }
    provider = decoder.getFrameProviderHandle()
    setEach(request.loopProperties ?? {})
    publisher.startPublisher(provider, request.receiver, request.sourceId)
    clock.keep(CLOCK_INTERVAL)
    return clipStatus()
  }

  /** False when it can't be played that way: the plain file can. */
  async function loadTimeline(request: DecoderStart, wanted: ContinuousTimeline): Promise<boolean> {
    const { input, start, cycle, looping } = wanted
    const played = Math.min(request.position - start, cycle - 1 / USUAL_FRAME_RATE)
    const silent = request.silent || start > (request.soundEnd ?? Infinity) - LEAST_SOUND
    try {
      loadFile({ ...request, location: input, silent }, { start: played, end: looping ? 'none' : cycle })
      await until(({ ready }) => ready, 'Поток кадров для цикла не готов.', TIMELINE_LIMIT)
      return true
    } catch (error) {
      if (closing) throw error
      return false
    }
  }

  function loadFile(
    { location, width, height, silent, rotation = 0, interlaced = false, hdr = false, alphaApart = false, ...film }: DecoderStart,
    { start, end }: { readonly start: number; readonly end: number | 'none' },
  ): void {
    // Where something moves, the audience would see combs.
    decoder.property('deinterlace', interlaced)
    // Only these read what is transparent there. Others are quicker.
    decoder.property('vd', alphaApart ? 'libvpx-vp9,libvpx' : '')
    decoder.load(location, width, height, {
      ...(start > 0 && { start }),
      end,
      silent,
      ...(rotation !== 0 && { rotation }),
      ...(hdr && { hdr }),
      ...((film.frameCount ?? Infinity) < LEAST_FRAME_RATE * film.duration && { longestPicture: film.duration }),
    })
  }

  /** The film is to repeat otherwise from now on, or no more. */
  async function changeRepeating(request: DecoderStart, values: DecoderProperties): Promise<void> {
    const next = repeatedTimelineOf({ ...request, loopProperties: values })
    if (timeline && (!next || next.input === timeline.input))
      setTimelineLooping({ ...timeline, ...(next && { end: next.end }) }, next !== null)
    // Without a timeline only a film that stands still can change over unseen.
    else if (next && (timeline || decoder.status().paused)) await changeOver(request, next)
  }

  /** The film plays on to another end. */
  async function changeEnd(request: DecoderStart): Promise<void> {
    const { trimStart, trimEnd } = request
    if (!timeline) return decoder.property('options/end', String(endOf(request)))
    const { start, cycle, stopCycle } = timeline
    // One of a part holds no more than that.
    if (trimStart < start || trimEnd > start + cycle + USUAL_EXCESS) return changeOver(request, null)
    decoder.property('options/end', String((stopCycle ?? 0) * cycle + Math.min(trimEnd - start, cycle)))
    timeline = { ...timeline, end: trimEnd }
  }

  async function changeOver(request: DecoderStart, next: ContinuousTimeline | null): Promise<void> {
    const status = clipStatus()
    const { width, height, paused } = status
    // The next picture may have come by the time that it stands: nobody sees the one before it again.
    const position = status['time-pos'] + (paused ? 0 : frameLength(status))
    const place = { ...request, width: width || request.width, height: height || request.height, position }
    decoder.property('pause', true)
    timeline = next
    if (!(next && (await loadTimeline(place, next)))) {
      timeline = null
      const { start, end } = next ?? { start: request.trimStart, end: endOf(request) }
      loadFile(place, { start: Math.max(start, position), end })
      await until(({ ready }) => ready, 'Не получен кадр нового диапазона видео.')
    }
    decoder.property('pause', paused)
  }

  function setTimelineLooping(current: ContinuousTimeline, looping: boolean): void {
    if (looping === current.looping) return
    const status = decoder.status()
    const stopCycle = looping ? null : cycleOf({ ...status, 'time-pos': status['time-pos'] + READ_AHEAD }, current)
    decoder.property('options/end', stopCycle === null ? 'none' : String((stopCycle + 1) * current.cycle))
    timeline = { ...current, looping, stopCycle }
  }

  function setEach(values: DecoderProperties): void {
    // A timeline repeats by itself.
    for (const [name, value] of Object.entries(values)) if (!timeline || !(name in NO_LOOP)) decoder.property(name, value)
  }

  async function setProperties(values: DecoderProperties, range?: Partial<DecoderStart>) {
    if (source && range) source = { ...source, ...range }
    if (source && 'loop-file' in values) await changeRepeating(source, values)
    if (source && range && !(timeline && isRepeated(values))) await changeEnd(source)
    setEach(values)
    return clipStatus()
  }

  async function seek(position: number) {
    const status = decoder.status()
    // Of a file that does not tell its length, the player knows only how far it has read.
    const known = source?.duration || Math.max(status.duration, position)
    const length = Math.min(known, timeline?.cycle ?? Infinity)
    const last = Math.max(0, length - frameLength(status))
    const base = timeline ? timeline.cycle * (timeline.stopCycle ?? cycleOf(status, timeline)) : 0
    const target = base + Math.min(Math.max(0, position - (timeline?.start ?? 0)), last)
    decoder.property('time-pos', target)
    const arrived = await until(({ ready, seekPending }) => ready && !seekPending, 'Не получен готовый кадр после перемотки.')
    // At the last picture the player first tells where the sound is, which is a while behind.
    return clipStatusOf({ ...arrived, 'time-pos': Math.max(arrived['time-pos'], target) }, timeline)
  }

  async function resize(width: number, height: number) {
    const before = decoder.status()
    if (before.width === width && before.height === height) return clipStatus()
    try {
      decoder.resize(width, height)
      await until((status) => {
        if (status.resizeFailed) throw new Error('Недостаточно ресурсов для нового размера видеокадра.')
        return status.ready && status.generation > before.generation && status.width === width && status.height === height
      }, 'Не получен видеокадр нового разрешения.')
    } catch (error) {
      if (!closing && before.width > 0) decoder.resize(before.width, before.height)
      throw error
    }
    return clipStatus()
  }

  async function answer(request: DecoderRequest): Promise<unknown> {
    if (closing) throw new Error('Видеопроцесс завершён.')
    switch (request.type) {
      case 'warm':
        return warm(request)
      case 'park':
        return park()
      case 'start':
        return start(request)
      case 'properties':
        return setProperties(request.values, request.range)
      case 'seek':
        return seek(request.position)
      case 'resize':
        return resize(request.width, request.height)
      case 'status':
        return clipStatus()
      default:
        throw new Error('Неизвестная команда видеопроцесса.')
    }
  }

  async function handle(request: DecoderRequest & { readonly id: number | string }): Promise<void> {
    const { id } = request
    try {
      const value = await answer(request)
      if (clock.isRunning()) clock.keep(CLOCK_INTERVAL)
      send(request.type === 'start' ? { type: 'started', id, value } : { id, value })
    } catch (error) {
      send({ id, error: failureOf(error, 'NATIVE_VIDEO_WORKER_FAILED') })
    }
  }

  function shutDown(): void {
    if (closing) return
    closing = true
    clock.keep(0)
    silence()
    publisher.stopPublisher()
    decoder.dispose()
    send({ type: 'stopped' })
    exit()
  }

  return Object.freeze({
    begin: () => send({ type: 'ready' }),
    receive(order: DecoderOrder): void {
      if (order.type === 'shutdown') shutDown()
      else if (order.type !== 'release') void requests.run(() => handle(order))
    },
  })
}
