import { AUDIO_COMMAND_TYPES as TYPES } from '#contracts/audio/audio-command.ts'
import type { LoopPcmSource } from '#contracts/audio/loop-pcm.ts'
import { materialAudioRoutes } from '#contracts/audio/material-audio-routes.ts'
import { errorMessage } from '#contracts/core/coded-error.ts'
import { isFilledText, ownField } from '#contracts/core/shape.ts'
import type { AudioMaterialEvent } from '#contracts/material/audio-material-event.ts'
import type { OverlayEvent } from '#contracts/overlay/overlay-event.ts'
import { overlayFilePath } from '#contracts/overlay/overlay-file-path.ts'
import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import type { VideoEvent, VideoPositionEvent } from '#contracts/video/video-event.ts'
import type { AudioGraphCoordinator } from '#application/audio/audio-graph-coordinator.ts'
import { createSerialQueue, type SerialQueue } from '#application/core/serial-queue.ts'
import { untilAborted } from '#application/core/until-aborted.ts'
import type { PhysicalAudioNotice } from '#application/output/physical-audio-notices.ts'
import { audioCommandSender } from '../audio-command-sender.ts'
import type { StudioBridge } from '../../../preload/studio-bridge.ts'
import { reportRuntimeError } from '../../toolkit/runtime-error.ts'
import { withinRound } from '../../toolkit/within-round.ts'
import type { AudioGraphRuntime } from '../graph/audio-graph-runtime.ts'
import { type GraphSources, levelOf } from '../graph-sources.ts'
import { type FileLoop, openFileLoop } from '../loops/open-file-loop.ts'
import type { LoopRange } from '../loops/physical-file-audio-loop.ts'
import { LONGEST } from '../loops/seamless-repeat.ts'
import { brokenOff } from '../sound-element.ts'
import { createFileSound, type FileRange, type FileSound, HURRY, MOST_OFF } from './file-sound.ts'

export interface IndependentMediaAudioOptions {
  readonly document: Document
  readonly window: Window
  readonly graph: Pick<AudioGraphCoordinator, 'handle'>
  readonly sources: Pick<GraphSources, 'attach' | 'detach' | 'setRole'>
  readonly runtime: Pick<
    AudioGraphRuntime,
    | 'bindMediaElement'
    | 'earlySong'
    | 'unbindMediaElement'
    | 'bindAudioNode'
    | 'getProcessingContext'
    | 'activateProcessing'
    | 'setMaterialSuppressed'
    | 'setMediaPlaybackEnd'
    | 'pauseMediaElement'
    | 'seekMediaElement'
    | 'replaceMediaSound'
  >
  readonly bridge: Pick<
    StudioBridge,
    'overlayEvents' | 'output' | 'videoEvents' | 'audioMaterialEvents' | 'projectEvents' | 'processAudio'
  >
}

/** An overlay, or a material with how it stands: both are read alike. */
type Sounding = Readonly<Record<string, unknown>>

/** Sound that goes with a picture. */
interface Pictured {
  /** By how many seconds it has been behind its picture of late, and when it last jumped to where that was. */
  lag?: number | undefined
  jumpedAt?: number
  rate?: number
}

interface FileEntry extends Pictured {
  readonly sound: FileSound
  readonly loop?: undefined
  startedAt?: number | undefined
  materialId?: unknown
  range?: FileRange
  /** Switched on by the operator; the material's own sound is held back meanwhile. */
  independent: boolean
}

interface LoopEntry extends Pictured {
  readonly loop: FileLoop
  readonly sound?: undefined
  readonly ending: AbortController
  readonly materialId: string
  startedAt?: number | undefined
}

type Entry = FileEntry | LoopEntry

type Playing = Pick<PhysicalAudioNotice, 'playing' | 'position' | 'startedAt'>

/** Sound that can't be had at once. */
interface Opening {
  readonly materialId: string
  readonly isRepeated: boolean
  readonly ending: AbortController
}

const OVERLAY = 'overlay:'
const PHYSICAL = 'physical-audio:'
const INDEPENDENT = 'independent:'
const SOUNDING: readonly unknown[] = ['video', 'audio']

/** Seconds: so old is what is told of a picture. Each single time says little, so many count together. */
const NEWS_AGE = 0.03
const NEWS = 20
/** Seconds by which sound may still be beside its picture when it has come near enough. */
const LEAST_OFF = 0.005
/** So many seconds behind, sound jumps to its picture; that takes a moment. */
const MOST_LAG = 0.08
const JUMPING = 0.04
/** Seconds. No operator jumps as little. */
const NEAR = 0.25
/** Milliseconds between two jumps: each can be heard. */
const JUMP_PAUSE = 8_000
/** Milliseconds. Most files are ready by then, and follow what was heard before with the shortest pause. */
const HEARD_ON = 300
/** Seconds; with so much of it, sound jumps to its picture at the next news. */
const LOST = 1000

/** Materials keep it among their settings, overlays do not. */
const fieldOf = (record: Sounding, name: string): unknown => ownField(record, name) ?? ownField(record['settings'], name)
const secondsOf = (record: Sounding, name: string): number => Math.max(0, Number(fieldOf(record, name) ?? 0) || 0)
const rangeOf = (record: Sounding): FileRange => ({
  start: secondsOf(record, 'trimStart'),
  end: secondsOf(record, 'trimEnd') || Infinity,
  loop: fieldOf(record, 'loop') === true,
})
const isMuted = (record: Sounding) => fieldOf(record, 'pingPong') === true || fieldOf(record, 'muted') === true
const repeatedPart = ({ settings }: Material, { length }: Pick<FileLoop, 'length'>) => ({
  start: secondsOf(settings, 'trimStart'),
  end: Math.min(length, secondsOf(settings, 'trimEnd') || length),
  isLast: settings['loop'] !== true,
})
const isHeard = ({ sound, loop }: Entry): boolean => (sound ? !sound.element.paused && !sound.element.error : loop.isPlaying())
/** Seconds of the file. */
const placeOf = ({ sound, loop }: Entry): number => (sound ? sound.element.currentTime : loop.position())
/** Overlays lie over the studio's program, and are heard wherever that is. */
const surfaceOf = (key: string) => (key.startsWith(OVERLAY) ? 'program' : key.startsWith(PHYSICAL) ? key : 'shared')
const materialIdOf = (key: string) => key.slice(INDEPENDENT.length)

/**
 * Plays what is heard apart from Preview and Program: clips of overlays, the programs of further outputs, and materials whose
 * sound the operator lets run by itself.
 */
export function createIndependentMediaAudioController(options: IndependentMediaAudioOptions) {
  const { document, window, graph, sources, runtime, bridge } = options
  const { prepareMaterialFile, physicalFileLoop, independent } = bridge.processAudio
  const entries = new Map<string, Entry>()
  const queues = new Map<string, SerialQueue>()
  /** The newest order for each key. */
  const orders = new Map<string, number>()
  const openings = new Map<string, Opening>()
  /** The newest of each further output. */
  const notices = new Map<string, PhysicalAudioNotice>()
  const captures = new Set<string>()
  let materials: ReadonlyMap<string, Material> = new Map()
  let overlayRevision = -1
  let disposed = false

  const send = audioCommandSender(graph)
  const mute = (key: string, muted: boolean) => send(TYPES.mute, key, { muted })

  function report(error: unknown): void {
    if (disposed) return
    reportRuntimeError(document, {
      source: 'audio',
      code: 'INDEPENDENT_AUDIO_FAILED',
      message: 'Не удалось подготовить независимый звук.',
      details: { message: errorMessage(error) },
    })
  }

  function inTurn<Result>(key: string, job: () => Promise<Result>): Promise<Result | undefined> {
    const queue = queues.get(key) ?? createSerialQueue()
    queues.set(key, queue)
    const outcome = queue.run(() => (disposed ? undefined : job()))
    outcome.catch(report)
    return outcome
  }

  /** A new order for a key; answers whether it is still the newest. */
  function order(key: string): () => boolean {
    const own = (orders.get(key) ?? 0) + 1
    orders.set(key, own)
    return () => !disposed && orders.get(key) === own
  }

  const orderly = (key: string, isCurrent: () => boolean, job: () => Promise<unknown>) =>
    void inTurn(key, async () => (isCurrent() ? job() : undefined)).catch(() => undefined)

  function hush(key: string): void {
    const entry = entries.get(key)
    entry?.sound?.pause().catch(report)
    entry?.loop?.pause()
  }

  /* ------------------------------------------------------------ sources of the mixer */

  async function attach(key: string, record: Sounding): Promise<void> {
    const name = fieldOf(record, 'name')
    await sources.attach(key, {
      sourceKind: record['kind'] === 'video' ? 'video' : 'audio-material',
      bus: 'material',
      name: (isFilledText(name) ? name : 'Звук видеооверлея').slice(0, 256),
      routeKey: key,
    })
    await mute(key, true)
  }

  async function route(key: string, record: Sounding): Promise<void> {
    const wanted = ownField(record, 'audioRoutes') ?? ownField(record['settings'], 'audioRoutes')
    const routes = materialAudioRoutes({ monitor: false, conference: false, ...(wanted as object | null) })
    await sources.setRole(key, { surface: surfaceOf(key), routes })
    await send(TYPES.level, key, { level: levelOf({ volume: fieldOf(record, 'volume') ?? 100 }) })
  }

  async function remove(key: string): Promise<void> {
    const entry = entries.get(key)
    if (!entry) return
    entries.delete(key)
    if (entry.loop) {
      await entry.loop.dispose()
      runtime.unbindMediaElement(key, { node: entry.loop.output })
      try {
        await sources.detach(key)
      } finally {
        entry.ending.abort()
      }
      return
    }
    if (entry.independent) runtime.setMaterialSuppressed(materialIdOf(key), false)
    await entry.sound.pause()
    runtime.unbindMediaElement(key, { element: entry.sound.element })
    await sources.detach(key)
    entry.sound.dispose()
  }

  /* ------------------------------------------------------------ files */

  /** The sound of a film may take minutes to prepare: what was heard before ends meanwhile, and what follows doesn't wait. */
  async function preparedFile(key: string, materialId: string): Promise<string> {
    const ending = new AbortController()
    const opening = { materialId, isRepeated: false, ending }
    openings.set(key, opening)
    const silence = setTimeout(() => hush(key), HEARD_ON)
    try {
      return await untilAborted(prepareMaterialFile<string>(materialId), ending.signal)
    } finally {
      clearTimeout(silence)
      if (openings.get(key) === opening) openings.delete(key)
    }
  }

  async function fileOf(key: string, record: Sounding): Promise<string> {
    const id = record['id']
    const path =
      !key.startsWith(OVERLAY) && isFilledText(id)
        ? await preparedFile(key, id)
        : overlayFilePath(record) || ownField(record, 'sourcePath') || ownField(record, 'location')
    if (!isFilledText(path)) throw new Error('Файл звука не назначен.')
    return path
  }

  const loopOf = (source: LoopPcmSource) => (signal: AbortSignal, onError: (error: unknown) => void) =>
    openFileLoop({ context: runtime.getProcessingContext(), window, request: physicalFileLoop, source, signal, onError })

  /** By itself, a player whose file can't be read any more is only silent. */
  function followBreaks(key: string, entry: FileEntry, name: unknown): void {
    const { element, isSafe, comeBack } = entry.sound
    element.addEventListener('error', () => {
      if (disposed || element.paused || isSafe()) return
      const { code, message } = brokenOff(isFilledText(name) ? name : '')
      reportRuntimeError(document, { source: 'audio', code, message })
      if (notices.get(key)?.material?.settings['loop'] !== true) return
      // Its picture may have gone on meanwhile.
      Object.assign(entry, { lag: LOST, jumpedAt: -Infinity })
      void comeBack()
    })
  }

  async function prepareFile(key: string, record: Sounding): Promise<FileEntry> {
    const path = await fileOf(key, record)
    const known = entries.get(key)
    // Where its file broke off, a player would say that it plays, and be silent.
    if (known?.sound && known.sound.path === path && !known.sound.element.error) {
      await known.sound.ready
      return known
    }
    await remove(key)
    const duration = secondsOf(record, 'duration')
    const pictured = key.startsWith(OVERLAY) ? { openLoop: loopOf({ location: path, duration }), duration } : undefined
    const entry: FileEntry = { sound: createFileSound(document, path, runtime, pictured), independent: false }
    entries.set(key, entry)
    try {
      await entry.sound.ready
      followBreaks(key, entry, fieldOf(record, 'name'))
      await attach(key, record)
      runtime.bindMediaElement(key, entry.sound.element)
      return entry
    } catch (error) {
      if (entries.get(key) === entry) await remove(key)
      throw error
    }
  }

  /** What plays on a further output goes on as it began, wherever its file lies by now. */
  function isUnderWay(key: string, entry: Entry | undefined, { id, startedAt }: Sounding): entry is FileEntry {
    return key.startsWith(PHYSICAL) && entry?.sound !== undefined && entry.materialId === id && entry.startedAt === startedAt
  }

  async function rest(key: string, entry: FileEntry): Promise<void> {
    await entry.sound.pause()
    entry.startedAt = undefined
    await mute(key, true)
  }

  async function updateFile(key: string, record: Sounding, playing: boolean, isCurrent = () => true): Promise<void> {
    const known = entries.get(key)
    const goesOn = playing && isUnderWay(key, known, record)
    const entry = goesOn
      ? known
      : await prepareFile(key, record).catch((error: unknown) => {
          if (!isCurrent()) return
          // What was heard before has ended all the same.
          if (known?.materialId !== record['id']) hush(key)
          throw error
        })
    if (!entry || !isCurrent()) return
    entry.materialId = record['id']
    await route(key, record)
    const { sound } = entry
    if (goesOn) {
      // By itself it only falls silent at its end.
      if (!sound.element.paused) await mute(key, isMuted(record))
      return
    }
    if (!playing) {
      await rest(key, entry)
      return
    }
    const range = rangeOf(record)
    const startedAt = Number(record['startedAt']) || undefined
    const isSameRange = range.start === entry.range?.start && range.end === entry.range.end
    if (startedAt === undefined || startedAt !== entry.startedAt || !isSameRange) {
      const elapsed = startedAt === undefined ? 0 : Math.max(0, Date.now() - startedAt) / 1000
      await sound.align(range, Number(record['position'] ?? range.start), elapsed)
    }
    entry.range = range
    sound.setRange(range, () => {
      void mute(key, true).catch(report)
      // Nobody would hear it any more, whatever scene it is taken with.
      if (entry.independent) runtime.setMaterialSuppressed(materialIdOf(key), false)
    })
    await runtime.activateProcessing()
    if (!isCurrent()) return
    try {
      await sound.play()
      entry.startedAt = startedAt
      await mute(key, isMuted(record))
    } catch (error) {
      await mute(key, true)
      // Whoever paused it meanwhile wanted it so.
      if (isCurrent()) throw error
    }
  }

  /* ------------------------------------------------------------ loops of further outputs */

  async function openLoop(key: string, material: Material, isCurrent: () => boolean): Promise<LoopEntry | undefined> {
    // Samples that can't be read on are asked for once more, before the file is heard in their place.
    const beginAnew = () => {
      const notice = notices.get(key)
      if (notice) followPhysical(notice)
    }
    const ending = new AbortController()
    const opening = { materialId: material.id, isRepeated: true, ending }
    openings.set(key, opening)
    let loop: FileLoop
    try {
      loop = await loopOf({ materialId: material.id })(ending.signal, beginAnew)
    } catch (error) {
      if (isCurrent()) throw error
      return undefined
    } finally {
      if (openings.get(key) === opening) openings.delete(key)
    }
    // As a file it was heard until now. What devices have in store of that bridges the change.
    await entries.get(key)?.sound?.pause({ isHeardOut: true })
    await remove(key)
    const entry: LoopEntry = { loop, ending, materialId: material.id }
    entries.set(key, entry)
    try {
      await attach(key, { ...material })
      // A film is heard with its picture.
      runtime.bindAudioNode(key, loop.output, material.kind === 'video' ? undefined : runtime.earlySong(loop.output))
      return entry
    } catch (error) {
      await remove(key)
      throw error
    }
  }

  /** It is at this place now, and heard as soon as it is read. Where that takes longer than what was read, it begins late. */
  async function playLoop(loop: FileLoop, part: LoopRange): Promise<void> {
    const { start, end, position, isLast } = part
    const range = { ...part, position: isLast ? position : start + ((position - start) % (end - start)) }
    await loop.play(range, { joins: true }).catch(() => loop.play(range))
  }

  /** Until its samples are there, a file that is heard already goes on, and does at once what the operator wants. */
  async function leadOn(key: string, entry: FileEntry, material: Material, { position, startedAt }: Playing): Promise<void> {
    const { sound } = entry
    const record = { ...material }
    const range = rangeOf(record)
    const elapsed = (Date.now() - startedAt) / 1000
    const isMoved = entry.startedAt !== startedAt && Math.abs(sound.element.currentTime - position - elapsed) > NEAR
    if (isMoved) await sound.align(range, position, elapsed)
    sound.setRange(range, () => undefined)
    if (isHeard(entry) || sound.isReturning()) entry.startedAt = startedAt
    await route(key, record)
    await mute(key, isMuted(record))
  }

  async function updateLoop(key: string, material: Material, state: Playing, isCurrent: () => boolean): Promise<void> {
    const { playing, position, startedAt } = state
    if (entries.get(key)?.materialId !== material.id) await remove(key)
    const known = entries.get(key)
    if (playing && known?.sound) await leadOn(key, known, material, state)
    const told = () => position + (Date.now() - startedAt) / 1000
    const apart = known && isHeard(known) ? placeOf(known) - told() : Infinity
    const entry = known?.loop ? known : playing ? await openLoop(key, material, isCurrent) : undefined
    if (!entry || !isCurrent()) return
    await route(key, { ...material })
    if (!isCurrent()) return
    const { loop } = entry
    if (!playing) {
      loop.pause()
      entry.startedAt = undefined
      await mute(key, true)
      return
    }
    await mute(key, material.settings['muted'] === true)
    if (entry.startedAt === startedAt && loop.isPlaying()) return
    const part = repeatedPart(material, loop)
    await runtime.activateProcessing()
    if (!isCurrent()) return
    entry.lag = undefined
    // What is told of a place is somewhat older: what is heard near it goes on where it is.
    await playLoop(loop, { ...part, position: Math.max(part.start, told() + (Math.abs(apart) < NEAR ? apart : 0)) })
    entry.startedAt = startedAt
  }

  /* ------------------------------------------------------------ who asks for sound */

  function followOverlays({ state }: OverlayEvent): void {
    if (state.revision < overlayRevision) return
    overlayRevision = state.revision
    const wanted = new Set<string>()
    for (const layer of state.slots) {
      if (layer?.kind !== 'video' || !layer.hasAudio) continue
      const key = `${OVERLAY}${layer.slot}`
      const { visible } = layer
      wanted.add(key)
      const isCurrent = order(key)
      if (!visible) hush(key)
      orderly(key, isCurrent, () => updateFile(key, { ...layer }, visible, isCurrent))
    }
    for (const key of queues.keys()) {
      if (!key.startsWith(OVERLAY) || wanted.has(key)) continue
      order(key)
      hush(key)
      inTurn(key, () => remove(key)).catch(() => undefined)
    }
  }

  function followOpening(key: string, notice: PhysicalAudioNotice, isRepeated: boolean): void {
    const { material, playing } = notice
    const opening = openings.get(key)
    const known = entries.get(key)
    if (!opening) return
    if (!playing || material?.id !== opening.materialId || isRepeated !== opening.isRepeated) opening.ending.abort()
    // The samples get the same settings, and tell if they can't be had.
    else if (isRepeated && known?.sound) leadOn(key, known, material, notice).catch(() => undefined)
  }

  function followPhysical(notice: PhysicalAudioNotice): void {
    const { id, material, presentation, playing, position, startedAt } = notice
    const key = `${PHYSICAL}${id}`
    notices.set(key, notice)
    const isCurrent = order(key)
    const isRepeated = material?.settings['loop'] === true && !(Number(ownField(presentation, 'duration')) > LONGEST)
    followOpening(key, notice, isRepeated)
    const isSilent =
      !material ||
      !SOUNDING.includes(material.kind) ||
      (material.kind === 'video' && (material.metadata?.['hasAudio'] !== true || material.settings['pingPong'] === true))
    if (isSilent) {
      hush(key)
      orderly(key, isCurrent, () => remove(key))
      return
    }
    if (!playing) hush(key)
    orderly(key, isCurrent, () => {
      const known = entries.get(key)
      // Neither needs its file, which may be away.
      if (known?.sound && known.materialId === material.id) {
        if (!playing) return rest(key, known)
        if (known.sound.isReturning()) return leadOn(key, known, material, notice)
      }
      const record = { ...material, position, startedAt }
      const playFile = () => updateFile(key, record, playing, isCurrent)
      // What is heard as samples stays so to its end.
      const goesOn = playing && known?.loop?.isPlaying() && known.materialId === material.id
      if (!(isRepeated || goesOn) || isUnderWay(key, known, record)) return playFile()
      // Without samples a file repeats by itself, with a short silence at every turn.
      return updateLoop(key, material, notice, isCurrent).catch(() => (isCurrent() ? playFile() : undefined))
    })
  }

  async function toggleFile(key: string, material: Material): Promise<void> {
    const { id, settings } = material
    const known = entries.get(key)
    if (known?.sound && known.independent) {
      // Whatever has become of its file.
      await rest(key, known)
      runtime.setMaterialSuppressed(id, false)
      known.independent = false
      return
    }
    const entry = await prepareFile(key, { ...material })
    try {
      runtime.setMaterialSuppressed(id, true)
      await updateFile(key, { ...material, startedAt: Date.now(), muted: settings['muted'] === true }, true)
      entry.independent = true
    } catch (error) {
      runtime.setMaterialSuppressed(id, false)
      await remove(key)
      throw error
    }
  }

  function isIndependent(key: string): boolean {
    const entry = entries.get(key)
    return entry?.sound !== undefined && entry.independent
  }

  /** The picture of a further output has a clock of its own, and a busy machine holds its sound up. */
  function keepInStep({ surface, material, state }: VideoPositionEvent): void {
    const entry = entries.get(`${PHYSICAL}${surface}:1`)
    if (!entry || entry.materialId !== material.id || !state.playing) return
    const { sound, loop, lag = 0, rate = 1, jumpedAt = -Infinity } = entry
    if (!isHeard(entry)) return
    const place = state.position + NEWS_AGE
    const behind = place - placeOf(entry)
    const round = repeatedPart(material, { length: loop ? loop.length : sound.element.duration })
    // Some files don't tell where they end.
    const turnsBack = (loop !== undefined || material.settings['loop'] === true) && round.end < Infinity
    const now = turnsBack ? withinRound(behind, round) : behind
    // When the operator jumps, the picture is there first.
    entry.lag = lag + (Math.min(2 * MOST_LAG, Math.max(-2 * MOST_LAG, now)) - lag) / NEWS
    entry.rate = Math.abs(entry.lag) > (rate === 1 ? MOST_OFF : LEAST_OFF) ? 1 + Math.sign(entry.lag) * HURRY : 1
    ;(loop ?? sound).setRate(entry.rate)
    if (entry.lag < MOST_LAG || performance.now() - jumpedAt < JUMP_PAUSE) return
    const jump = loop
      ? playLoop(loop, { ...repeatedPart(material, loop), position: place })
      : sound.align(rangeOf({ ...material }), place, JUMPING)
    jump.catch(report)
    entry.lag = undefined
    entry.jumpedAt = performance.now()
  }

  /** Its card mutes a material also where that sounds by itself. */
  function followMute(material: Material): void {
    const key = `${INDEPENDENT}${material.id}`
    // One whose file is still being prepared is muted when it begins.
    if (!queues.has(key)) return
    inTurn(key, async () => {
      if (isIndependent(key)) await mute(key, isMuted({ ...material }))
    }).catch(() => undefined)
  }

  function followVideo(event: VideoEvent): void {
    if (event.type === 'video.position.changed.v1') keepInStep(event)
    if (event.type === 'video.settings.changed.v1') followMute(event.material)
  }

  function followSong(event: AudioMaterialEvent): void {
    if (event.type === 'audio-material.settings.changed.v1') followMute(event.material)
  }

  function followProject({ type, project }: { readonly type: string; readonly project?: ProjectDocument }): void {
    if (!project) return
    materials = new Map(project.workspace.materials.map((material) => [material.id, material]))
    for (const id of captures) if (type === 'project-shell.activated.v1' || !materials.has(id)) captures.delete(id)
    for (const key of queues.keys())
      if (key.startsWith(INDEPENDENT) && !materials.has(materialIdOf(key))) inTurn(key, () => remove(key)).catch(() => undefined)
  }

  const unsubscribe = [
    bridge.overlayEvents.subscribe(followOverlays),
    bridge.output.subscribeAudio(followPhysical),
    bridge.videoEvents.subscribe(followVideo),
    bridge.audioMaterialEvents.subscribe(followSong),
    bridge.projectEvents.subscribe(followProject),
  ]

  return Object.freeze({
    /** Lets a material sound by itself, or ends it. */
    async toggleMaterial(material: Material): Promise<void> {
      const { id, kind } = material
      const key = `${INDEPENDENT}${id}`
      if (SOUNDING.includes(kind)) await inTurn(key, () => toggleFile(key, material))
      else if (kind === 'capture')
        await inTurn(key, async () => {
          const enabled = !captures.has(id)
          await independent({ materialId: id, enabled })
          if (enabled) captures.add(id)
          else captures.delete(id)
        })
    },
    isEnabled: (materialId: string): boolean => captures.has(materialId) || isIndependent(`${INDEPENDENT}${materialId}`),
    snapshot: () => [...entries].map(([id, entry]) => ({ id, playing: isHeard(entry) })),
    async dispose(): Promise<void> {
      disposed = true
      for (const end of unsubscribe) end()
      for (const key of entries.keys()) hush(key)
      for (const { ending } of openings.values()) ending.abort()
      for (const queue of queues.values()) await queue.whenIdle()
      for (const key of [...entries.keys()]) await remove(key)
    },
  })
}

export type IndependentMediaAudioController = ReturnType<typeof createIndependentMediaAudioController>
