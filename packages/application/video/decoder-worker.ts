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
import { createSerialQueue } from '../core/serial-queue.ts'
import {
  type ContinuousTimeline,
  clipStatusOf,
  continuousTimelineOf,
  cycleOf,
  repeatedTimelineOf,
} from './continuous-timeline.ts'

const POLL_INTERVAL = 5
const CLOCK_INTERVAL = 33
const STEP_LIMIT = 10_000
const TIMELINE_LIMIT = 4_000
/** For videos that don't tell their own. */
const USUAL_FRAME_RATE = 30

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

const frameLength = (status: DecoderStatus) => 1 / (status['estimated-vf-fps'] || USUAL_FRAME_RATE)

/** Plays one video at a time in a process of its own, and does what the main process asks, one request after another. */
export function createDecoderWorker({ decoder, publisher, hasPicture, send, exit }: DecoderWorkerOptions) {
  let source: DecoderStart | null = null
  let provider: string | null = null
  let timeline: ContinuousTimeline | null = null
  let clock: NodeJS.Timeout | undefined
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
    if (!created) decoder.create(false)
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
    } catch (error) {
      clearInterval(clock)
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
    clearInterval(clock)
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
      // Some files don't tell how long they are.
      loadFile(request, { start: request.position, end: request.trimEnd > 0 ? request.trimEnd : 'none' })
      await until(({ ready }) => ready, 'Не получен первый кадр видео.')
    }
    provider = decoder.getFrameProviderHandle()
    setEach(request.loopProperties ?? {})
    publisher.startPublisher(provider, request.receiver, request.sourceId)
    clearInterval(clock)
    clock = setInterval(tick, CLOCK_INTERVAL)
    return clipStatus()
  }

  /** False when it can't be played that way: the plain file can. */
  async function loadTimeline(request: DecoderStart, { input, cycle, looping }: ContinuousTimeline): Promise<boolean> {
    try {
      loadFile({ ...request, location: input }, { start: request.position, end: looping ? 'none' : cycle })
      await until(({ ready }) => ready, 'Поток кадров для цикла не готов.', TIMELINE_LIMIT)
      return true
    } catch (error) {
      if (closing) throw error
      return false
    }
  }

  function loadFile(
    { location, width, height, silent, rotation = 0 }: DecoderStart,
    { start, end }: { readonly start: number; readonly end: number | 'none' },
  ): void {
    decoder.load(location, width, height, { ...(start > 0 && { start }), end, silent, ...(rotation !== 0 && { rotation }) })
  }

  /** A part of the file is to repeat from now on, which the timeline can't do. */
  async function leaveTimeline(request: DecoderStart, values: DecoderProperties): Promise<void> {
    const status = clipStatus()
    const [from, to] = [Number(values['ab-loop-a']), Number(values['ab-loop-b'])]
    const position = Math.min(Math.max(status['time-pos'], from), to - frameLength(status))
    decoder.property('pause', true)
    timeline = null
    const size = { width: status.width || request.width, height: status.height || request.height }
    loadFile({ ...request, ...size }, { start: position, end: to })
    await until(({ ready }) => ready, 'Не получен кадр нового диапазона видео.')
    decoder.property('pause', status.paused)
  }

  /** The whole file is to repeat from now on. Only a film that stands still can change over unseen. */
  async function enterTimeline(request: DecoderStart, values: DecoderProperties): Promise<void> {
    const status = clipStatus()
    const { width, height, paused, 'time-pos': position } = status
    const next = paused ? repeatedTimelineOf({ ...request, loopProperties: values }) : null
    if (!next) return
    const place = { ...request, width: width || request.width, height: height || request.height, position }
    timeline = next
    if (await loadTimeline(place, next)) return
    timeline = null
    loadFile(place, { start: position, end: request.trimEnd })
    await until(({ ready }) => ready, 'Не получен первый кадр видео.')
  }

  function setTimelineLooping(current: ContinuousTimeline, looping: boolean): void {
    if (looping === current.looping) return
    const stopCycle = looping ? null : cycleOf(decoder.status(), current)
    decoder.property('options/end', stopCycle === null ? 'none' : String((stopCycle + 1) * current.cycle))
    timeline = { ...current, looping, stopCycle }
  }

  function setEach(values: DecoderProperties): void {
    for (const [name, value] of Object.entries(values)) {
      if (timeline && name === 'loop-file') setTimelineLooping(timeline, value === 'inf')
      else decoder.property(name, value)
    }
  }

  async function setProperties(values: DecoderProperties) {
    if (timeline && source && values['ab-loop-count'] === 'inf') await leaveTimeline(source, values)
    if (!timeline && source && values['loop-file'] === 'inf') await enterTimeline(source, values)
    setEach(values)
    return clipStatus()
  }

  async function seek(position: number) {
    const status = decoder.status()
    const clip = clipStatusOf(status, timeline)
    const length = Math.min(clip.duration || position, timeline?.cycle ?? Infinity)
    const last = Math.max(0, length - frameLength(clip))
    const base = timeline ? timeline.cycle * (timeline.stopCycle ?? cycleOf(status, timeline)) : 0
    decoder.property('time-pos', base + Math.min(position, last))
    const arrived = await until(({ ready, seekPending }) => ready && !seekPending, 'Не получен готовый кадр после перемотки.')
    return clipStatusOf(arrived, timeline)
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
        return setProperties(request.values)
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
      send(request.type === 'start' ? { type: 'started', id, value } : { id, value })
    } catch (error) {
      send({ id, error: failureOf(error, 'NATIVE_VIDEO_WORKER_FAILED') })
    }
  }

  function shutDown(): void {
    if (closing) return
    closing = true
    clearInterval(clock)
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
