import { codedError, errorCode, errorMessage, failureOf } from '#contracts/core/coded-error.ts'
import { type InputPcmPacket, isSoundPlace, PACKET_WINDOW } from '#contracts/audio/input-pcm.ts'
import type { ProcessAudioMessage, ProcessAudioRequest } from '#contracts/audio/process-audio-protocol.ts'
import { isRoadOrder, type RoadNews } from '#contracts/audio/sound-road.ts'
import { isRecord, ownField } from '#contracts/core/shape.ts'
import type { AudioOwnership, PcmPort, ProcessSounds, ScreenSounds } from '#ports/audio/process-audio.ts'
import { createAwakeClock } from '../core/awake-clock.ts'
import { createBeat } from '../core/beat.ts'
import { createSoundRoads, hasRoads, type SoundRoads } from './sound-roads.ts'

const BEAT = 5
const MOST_FRAMES = 1024
const STALL_LIMIT = 2500
const DRAINED_AT_ONCE = 8192
const MOST_DRAINS = 8
/** Between two looks at what a page does with the sound that is carried there. */
const LISTENING_BEAT = 100
/** Nothing piles up for a page that stands still, and its films must be heard again when it goes on. */
const STANDSTILL_LIMIT = 30_000

const SOURCE_MISSING = 'Не найден звуковой источник.'
const RECEIVER_LOST = 'Звуковой канал приложения потерян.'

const observationUnsupported = () =>
  codedError('PROCESS_AUDIO_OBSERVATION_UNSUPPORTED', 'Этот звуковой адаптер не поддерживает пассивное наблюдение.')

export interface ProcessAudioWorkerOptions {
  readonly programs: ProcessSounds
  /** Both are made when they are first needed. */
  readonly openScreen: () => ScreenSounds
  readonly openOwnership: () => AudioOwnership
  readonly send: (message: ProcessAudioMessage) => void
  /** Ends the process once everything sent has gone out. */
  readonly exit: (code: number) => void
  readonly now: () => number
}

interface Source {
  readonly screenCapture: boolean
  keepSuppression: boolean
  port?: PcmPort | undefined
  /** Those that its receiver has asked for. */
  roads?: SoundRoads | undefined
  connectionId: string
  ready: boolean
  /** The sound goes its own way; the port only tells how the receiver is. */
  carried: boolean
  beats: number
  nextLook: number
  nativeFailed: boolean
  errorNotified: boolean
  readonly credits: Set<unknown>
  sequence: number
  lastProgress: number
}

type Request<Type extends ProcessAudioRequest['type']> = Extract<ProcessAudioRequest, { type: Type }>

/** Captures the sound of processes and of the whole system, and sends it to the operator page. */
export function createProcessAudioWorker(options: ProcessAudioWorkerOptions) {
  const { programs, openScreen, openOwnership, send, exit, now } = options
  const sources = new Map<string, Source>()
  let screen: ScreenSounds | undefined
  let ownership: AudioOwnership | undefined
  let closing = false
  const awake = createAwakeClock(now)

  const screenSounds = () => (screen ??= openScreen())
  const owners = () => (ownership ??= openOwnership())
  const soundsOf = (source: Source | undefined) => (source?.screenCapture ? screenSounds() : programs)

  function requireSource(sourceId: string): Source {
    const source = sources.get(sourceId)
    if (!source) throw new Error(SOURCE_MISSING)
    return source
  }

  function add(sourceId: string, screenCapture: boolean, keepSuppression: boolean | undefined): void {
    sources.set(sourceId, {
      screenCapture,
      keepSuppression: keepSuppression === true,
      connectionId: '',
      ready: false,
      carried: false,
      beats: 0,
      nextLook: 0,
      nativeFailed: false,
      errorNotified: false,
      credits: new Set(),
      sequence: 0,
      lastProgress: awake(),
    })
  }

  /** Nothing that still comes over the port counts any more. */
  function leavePort(sourceId: string, source: Source): void {
    const { port } = source
    source.port = undefined
    source.ready = false
    source.credits.clear()
    if (source.carried) soundsOf(source).letGo?.(sourceId)
    source.carried = false
    source.roads?.closeAll()
    source.roads = undefined
    port?.close()
  }

  function stopSource(sourceId: string): void {
    const source = sources.get(sourceId)
    sources.delete(sourceId)
    if (source) leavePort(sourceId, source)
    soundsOf(source).stop(sourceId)
  }

  function endLost(sourceId: string): void {
    try {
      stopSource(sourceId)
    } catch (error) {
      console.error('[LYR2 PROCESS AUDIO] A lost source did not end', error)
    }
  }

  function loseConsumer(sourceId: string, source: Source, message: string, { nativeFailed = false, isOver = false } = {}): void {
    if (sources.get(sourceId) !== source) return
    source.nativeFailed ||= nativeFailed
    leavePort(sourceId, source)
    const { connectionId } = source
    const retainedSuppression = source.keepSuppression && !isOver
    const notified = source.errorNotified
    source.errorNotified = true
    const reconnectable = retainedSuppression && !source.nativeFailed
    if (!notified) send({ type: 'source-error', sourceId, connectionId, message, retainedSuppression, reconnectable })
    if (!retainedSuppression) endLost(sourceId)
  }

  /* ------------------------------------------------------------ sound to receivers */

  function sendPacket(sourceId: string, source: Source): void {
    if (source.credits.size >= PACKET_WINDOW) {
      if (awake() - source.lastProgress > STALL_LIMIT)
        loseConsumer(sourceId, source, 'Получатель звука приложения перестал принимать данные.')
      return
    }
    const { frames, pcmFloat32, position, sampleRate, droppedFrames } = soundsOf(source).read(sourceId, MOST_FRAMES)
    if (!frames) return
    const samples = new Float32Array(pcmFloat32.slice().buffer)
    const sequence = ++source.sequence
    source.credits.add(sequence)
    const packet: InputPcmPacket = { type: 'pcm', sequence, samples, frames, position, sampleRate, droppedFrames }
    try {
      source.port?.postMessage(packet)
    } catch (error) {
      loseConsumer(sourceId, source, errorMessage(error))
    }
  }

  function lookAtListener(sourceId: string, source: Source): void {
    if (awake() < source.nextLook) return
    source.nextLook = awake() + LISTENING_BEAT
    const beats = soundsOf(source).listening?.(sourceId)?.beats ?? 0
    if (beats !== source.beats) source.lastProgress = awake()
    source.beats = beats
    if (awake() - source.lastProgress > STANDSTILL_LIMIT)
      loseConsumer(sourceId, source, 'Получатель звука приложения перестал принимать данные.')
  }

  function tick(): void {
    for (const [sourceId, source] of sources) {
      if (!source.port || !source.ready) continue
      try {
        if (source.carried) lookAtListener(sourceId, source)
        else sendPacket(sourceId, source)
      } catch (error) {
        // With the sound server nothing is held any more, and a new capture can begin when it is back.
        const isOver = errorCode(error) === 'SOUND_SERVER_LOST'
        loseConsumer(sourceId, source, errorMessage(error), { nativeFailed: !isOver, isOver })
      }
    }
    beat.keep(wantedPace())
  }

  /** Sound that is carried only wants to be looked at. */
  function wantedPace(): number {
    const heard = [...sources.values()].filter(({ port, ready }) => port && ready)
    if (heard.some(({ carried }) => !carried)) return BEAT
    return heard.length > 0 ? LISTENING_BEAT : 0
  }

  const beat = createBeat(tick)

  /** Sound in shared memory needs nobody's attention on its way. Where that can't be had, packets do it. */
  function carry(sourceId: string, source: Source, place: unknown): void {
    const sounds = soundsOf(source)
    if (!sounds.carry || !isSoundPlace(place)) return
    try {
      sounds.carry(sourceId, place)
      source.carried = true
    } catch (error) {
      console.warn('[LYR2 PROCESS AUDIO] The sound goes in packets', errorMessage(error))
    }
  }

  function roadsOf(sourceId: string, source: Source): SoundRoads | undefined {
    const { port, screenCapture } = source
    if (screenCapture || !hasRoads(programs)) return undefined
    return (source.roads ??= createSoundRoads(programs, sourceId, (news: RoadNews) => port?.postMessage(news)))
  }

  /** Resolves once the receiver has said that it is there. */
  function connect({ sourceId, connectionId }: Request<'connect'>, port: PcmPort | undefined): Promise<object> {
    const source = requireSource(sourceId)
    if (!port) throw new Error(SOURCE_MISSING)
    leavePort(sourceId, source)
    Object.assign(source, { port, connectionId, errorNotified: false })
    const isCurrent = () => source.port === port && sources.get(sourceId) === source
    const lose = (message: string) => {
      if (isCurrent()) loseConsumer(sourceId, source, message)
    }
    return new Promise((resolve) => {
      port.on('message', (message) => {
        if (!isCurrent() || !isRecord(message)) return
        if (message['type'] === 'ready' && !source.ready) {
          source.ready = true
          source.lastProgress = awake()
          carry(sourceId, source, message['place'])
          beat.keep(wantedPace())
          resolve({ ok: true })
        } else if (message['type'] === 'credit') {
          if (source.credits.delete(message['sequence'])) source.lastProgress = awake()
        } else if (isRoadOrder(message)) roadsOf(sourceId, source)?.take(message)
        else if (message['type'] === 'closed') lose(RECEIVER_LOST)
        else if (message['type'] === 'error') lose(errorMessage(message) || 'Ошибка звукового приёмника.')
      })
      port.on('close', () => lose(RECEIVER_LOST))
      port.start()
    })
  }

  /** Ends with its port. */
  function connectSongs(port: PcmPort | undefined): object {
    if (!port || !hasRoads(programs)) throw new Error(SOURCE_MISSING)
    const roads = createSoundRoads(programs, '', (news) => port.postMessage(news))
    port.on('message', (message) => {
      if (isRoadOrder(message)) roads.take(message)
    })
    port.on('close', roads.closeAll)
    port.start()
    return { ok: true }
  }

  /** What was captured while nobody listened is of no use to the next receiver. */
  function drain(sourceId: string): object {
    const source = sources.get(sourceId)
    if (!source) throw new Error('Источник уже отключён.')
    if (source.nativeFailed)
      throw codedError(
        'PPTX_SUPPRESSION_REPREPARE_REQUIRED',
        'Формат звука изменился. Прямой звук презентации остаётся подавленным. Закройте показ и подготовьте PPTX заново.',
      )
    for (let count = 0; count < MOST_DRAINS; ++count)
      if (soundsOf(source).read(sourceId, DRAINED_AT_ONCE).frames < DRAINED_AT_ONCE) break
    return { ok: true, suppressionHeld: source.keepSuppression }
  }

  /* ------------------------------------------------------------ requests */

  function requireOpen(): void {
    if (closing) throw new Error('Звуковой процесс завершает работу.')
  }

  function start({ sourceId, passive = false, ...wish }: Request<'start'>): object {
    requireOpen()
    if (passive && !programs.setSuppressed) throw observationUnsupported()
    const { processes, ownerRootPid = 0, prearmPowerPoint = false, keepSuppression } = wish
    const answer = programs.start(sourceId, processes, ownerRootPid, prearmPowerPoint, passive)
    add(sourceId, false, keepSuppression)
    return answer
  }

  function startScreen({ sourceId, excludedProcesses = [], browserRoots = [], keepSuppression }: Request<'start-screen'>) {
    requireOpen()
    const answer = screenSounds().start(sourceId, excludedProcesses, true, browserRoots)
    add(sourceId, true, keepSuppression)
    return answer
  }

  function probeScreen(): object {
    const sourceId = 'system-audio-permission'
    screenSounds().start(sourceId, [], false, [])
    screenSounds().stop(sourceId)
    return { ok: true }
  }

  function shutDown(): object {
    closing = true
    beat.keep(0)
    const errors: string[] = []
    for (const sourceId of [...sources.keys()]) {
      try {
        stopSource(sourceId)
      } catch (error) {
        errors.push(errorMessage(error))
      }
    }
    return { ok: errors.length === 0, errors }
  }

  /** For work that has nothing to tell. */
  const done =
    <Wish>(work: (wish: Wish) => void) =>
    (wish: Wish) => {
      work(wish)
      return { ok: true }
    }

  /** Each answers for one kind of request. */
  const answers: { readonly [Type in ProcessAudioRequest['type']]: (request: Request<Type>, port?: PcmPort) => unknown } = {
    list: () => owners().annotate(programs.list()),
    'capture-owner': ({ pid }) => owners().owner(pid, { fresh: true }),
    'describe-process': ({ pid }) => programs.describeProcess(pid),
    'probe-screen': probeScreen,
    'start-screen': startScreen,
    'update-screen': done(({ sourceId, excludedProcesses = [], browserRoots = [] }) =>
      screenSounds().update(sourceId, excludedProcesses, browserRoots),
    ),
    start,
    'set-suppressed': done(({ sourceId, suppressed }) => {
      if (!programs.setSuppressed) throw observationUnsupported()
      programs.setSuppressed(sourceId, suppressed === true)
    }),
    'retain-suppression': done(({ sourceId, enabled }) => {
      requireSource(sourceId).keepSuppression = enabled !== false
    }),
    reconnect: ({ sourceId }) => drain(sourceId),
    connect,
    'connect-songs': (_, port) => connectSongs(port),
    update: done(({ sourceId, processes }) => programs.update(sourceId, processes)),
    stop: done(({ sourceId }) => stopSource(sourceId)),
    shutdown: shutDown,
  }

  async function receive(message: unknown, ports: readonly PcmPort[] = []): Promise<void> {
    const request = message as ProcessAudioRequest & { readonly id: string }
    const answer = ownField(answers, request.type) as ((request: ProcessAudioRequest, port?: PcmPort) => unknown) | undefined
    if (!answer) return
    const { id } = request
    try {
      const value = await answer(request, ports[0])
      send({ id, value, error: null })
      if (request.type === 'shutdown') exit((value as { readonly ok: boolean }).ok ? 0 : 1)
    } catch (error) {
      send({ id, value: null, error: failureOf(error, 'PROCESS_AUDIO_FAILED') })
    }
  }

  return Object.freeze({
    begin(): void {
      send({ type: 'ready' })
    },
    receive,
    /** Gives all programs their sound back. */
    end: () => void shutDown(),
  })
}
