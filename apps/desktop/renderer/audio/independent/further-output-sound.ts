import type { LoopPcmSource } from '#contracts/audio/loop-pcm.ts'
import { ownField } from '#contracts/core/shape.ts'
import type { Material } from '#contracts/project/project-document.ts'
import type { VideoPositionEvent } from '#contracts/video/video-event.ts'
import { untilAborted } from '#application/core/until-aborted.ts'
import type { PhysicalAudioNotice } from '#application/output/physical-audio-notices.ts'
import { withinRound } from '../../toolkit/within-round.ts'
import type { AudioGraphRuntime } from '../graph/audio-graph-runtime.ts'
import { LONGEST, type SeamlessRepeatOptions } from '../loops/seamless-repeat.ts'
import { createFileSound, type FileSound } from './file-sound.ts'
import { createIndependentFile, NEAR } from './independent-file.ts'
import { createIndependentLoop } from './independent-loop.ts'
import { createIndependentSource, type IndependentSourceOptions } from './independent-source.ts'
import { createOrders } from './orders.ts'
import { createPictureStep } from './picture-step.ts'
import { elapsedOf, isMuted, rangeOf, type Sounding } from './sounding.ts'

/** What is played on the output, as it began. */
type Begun = Material & Pick<PhysicalAudioNotice, 'position' | 'startedAt'>

/** Sound that can't be had at once. */
interface Opening {
  readonly materialId: string
  readonly isRepeated: boolean
  readonly ending: AbortController
}

/** Seconds: so old is what is told of a picture. */
const NEWS_AGE = 0.03
/** Seconds that a jump takes. */
const JUMPING = 0.04
/** Milliseconds. Most files are ready by then, and follow what was heard before with the shortest pause. */
const HEARD_ON = 300

const isSounding = ({ kind, metadata, settings }: Material): boolean =>
  kind === 'audio' || (kind === 'video' && metadata?.['hasAudio'] === true && settings['pingPong'] !== true)

export interface FurtherOutputSoundOptions extends IndependentSourceOptions {
  readonly document: Document
  readonly runtime: AudioGraphRuntime
  readonly openLoop: (source: LoopPcmSource) => SeamlessRepeatOptions['openLoop']
  /** Answers where the sound of a material lies. */
  readonly prepareFile: (materialId: string) => Promise<string>
  readonly report: (error: unknown) => void
}

/** Plays the sound of what a further output shows: from its file, or as samples where it repeats. */
export function createFurtherOutputSound(options: FurtherOutputSoundOptions, id: string) {
  const { document, runtime, openLoop, prepareFile, report } = options
  const key = `physical-audio:${id}`
  const source = createIndependentSource(options, key, key)
  const file = createIndependentFile({ document, runtime, source, report })
  const loop = createIndependentLoop({ runtime, source })
  const orders = createOrders(report)
  let newest: PhysicalAudioNotice | undefined
  let opening: Opening | undefined
  let step = createPictureStep()

  const materialId = () => file.loaded()?.id ?? loop.opened()?.id

  /** What is heard now, and where in it that is, in seconds. */
  function heard() {
    const samples = loop.opened()?.samples
    if (samples?.isPlaying()) return { player: samples, length: samples.length, place: samples.position() }
    const sound = file.loaded()?.sound
    if (!sound || sound.element.paused || sound.element.error) return undefined
    return { player: sound, length: sound.element.duration, place: sound.element.currentTime }
  }

  function hush(): void {
    file.loaded()?.sound.pause().catch(report)
    loop.opened()?.samples.pause()
  }

  async function remove(): Promise<void> {
    await file.remove()
    await loop.remove()
  }

  function openFile(path: string): FileSound {
    const sound = createFileSound(document, path, runtime)
    step = createPictureStep()
    sound.element.addEventListener('error', () => {
      if (sound.element.paused || newest?.material?.settings['loop'] !== true) return
      // Its picture may have gone on meanwhile.
      step.lose()
      void sound.comeBack()
    })
    return sound
  }

  /** Whoever wants something else meanwhile can end it. */
  async function untilOpened<Result>(own: Opening, result: Promise<Result>): Promise<Result> {
    opening = own
    try {
      return await result
    } finally {
      opening = undefined
    }
  }

  /** The sound of a film may take minutes to prepare: what was heard before ends meanwhile, and what follows doesn't wait. */
  async function findFile(materialId: string): Promise<string> {
    const ending = new AbortController()
    const found = untilAborted(prepareFile(materialId), ending.signal)
    const silence = setTimeout(hush, HEARD_ON)
    return untilOpened({ materialId, isRepeated: false, ending }, found).finally(() => clearTimeout(silence))
  }

  async function loadFile(record: Sounding, isCurrent: () => boolean): Promise<void> {
    try {
      const path = await findFile(record.id)
      await loop.remove()
      await file.load(record, path, () => openFile(path))
    } catch (error) {
      // What was heard before has ended all the same.
      if (isCurrent() && materialId() !== record.id) hush()
      throw error
    }
    if (isCurrent()) await source.route(record)
  }

  async function openSamples(record: Sounding): Promise<void> {
    const ending = new AbortController()
    // Samples that can't be read on are asked for once more, before the file is heard in their place.
    const asked = openLoop({ materialId: record.id })(ending.signal, () => newest && follow(newest))
    const samples = await untilOpened({ materialId: record.id, isRepeated: true, ending }, asked)
    // As a file it was heard until now. What devices have in store of that bridges the change.
    await file.loaded()?.sound.pause({ isHeardOut: true })
    await file.remove()
    step = createPictureStep()
    await loop.put(record, samples, ending)
  }

  /** It goes on as a file, wherever that lies by now. */
  function isUnderWay({ id, startedAt }: Sounding): boolean {
    const known = file.loaded()
    return known?.id === id && (known.startedAt === startedAt || known.sound.isReturning())
  }

  async function playFile(record: Begun, isCurrent: () => boolean): Promise<void> {
    if (isUnderWay(record)) return file.goOn(record)
    await loadFile(record, isCurrent)
    if (isCurrent()) await file.play(record, isCurrent)
  }

  async function playSamples(record: Begun, isCurrent: () => boolean): Promise<void> {
    if (materialId() !== record.id) await remove()
    // Until they are there, a file that is heard already does at once what the operator wants.
    await file.goOn(record)
    const told = () => record.position + elapsedOf(record)
    const apart = (heard()?.place ?? Infinity) - told()
    // Also where a newer order waits: that one would only let the file go on.
    if (!loop.opened()) await openSamples(record)
    const opened = loop.opened()
    if (!opened || !isCurrent()) return
    await source.route(record)
    if (!isCurrent()) return
    await source.mute(isMuted(record))
    if (opened.startedAt === record.startedAt && opened.samples.isPlaying()) return
    await runtime.activateProcessing()
    if (!isCurrent()) return
    step.begin()
    // What is told of a place is somewhat older: what is heard near it goes on where it is.
    const place = told() + (Math.abs(apart) < NEAR ? apart : 0)
    await loop.play(record, Math.max(rangeOf(record).start, place))
  }

  async function play(record: Begun, isRepeated: boolean, isCurrent: () => boolean): Promise<void> {
    const opened = loop.opened()
    // What is heard as samples stays so to its end.
    const goesOn = opened?.id === record.id && opened.samples.isPlaying()
    if (!(isRepeated || goesOn) || isUnderWay(record)) return playFile(record, isCurrent)
    // Without samples a file repeats by itself, with a short silence at every turn.
    return playSamples(record, isCurrent).catch(() => (isCurrent() ? playFile(record, isCurrent) : undefined))
  }

  async function rest(record: Begun, isRepeated: boolean, isCurrent: () => boolean): Promise<void> {
    // Its file may be away.
    if (file.loaded()?.id === record.id) return file.rest()
    if (!isRepeated) {
      await loadFile(record, isCurrent)
      if (isCurrent()) await file.rest()
    } else if (loop.opened()?.id === record.id) {
      await source.route(record)
      await loop.rest()
    } else await remove()
  }

  function follow(notice: PhysicalAudioNotice): void {
    newest = notice
    const { material, presentation, playing, position, startedAt } = notice
    const record = material && isSounding(material) ? { ...material, position, startedAt } : undefined
    const isRepeated = material?.settings['loop'] === true && !(Number(ownField(presentation, 'duration')) > LONGEST)
    if (!record || !playing) hush()
    const isWanted = playing && record !== undefined && record.id === opening?.materialId && isRepeated === opening.isRepeated
    if (!isWanted) opening?.ending.abort()
    // The samples get the same settings, and tell if they can't be had.
    else if (isRepeated) file.goOn(record).catch(() => undefined)
    const act = playing ? play : rest
    orders.give((isCurrent) => (record ? act(record, isRepeated, isCurrent) : remove()))
  }

  return {
    follow,
    /** Its picture has a clock of its own, and a busy machine holds the sound up. */
    keepInStep({ material, state }: VideoPositionEvent): void {
      const now = heard()
      if (!now || materialId() !== material.id || !state.playing) return
      const place = state.position + NEWS_AGE
      const range = rangeOf(material)
      const round = { start: range.start, end: Math.min(range.end, now.length) }
      // Some files don't tell where they end.
      const turnsBack = (range.loop || loop.opened() !== undefined) && round.end < Infinity
      const behind = place - now.place
      now.player.setRate(step.follow(turnsBack ? withinRound(behind, round) : behind))
      if (!step.hasToJump()) return
      const sound = file.loaded()?.sound
      const jump = sound ? sound.align(range, place, JUMPING) : loop.moveTo(material, place)
      jump.catch(report)
    },
    async dispose(): Promise<void> {
      hush()
      opening?.ending.abort()
      await orders.end()
      await remove()
    },
  }
}

export type FurtherOutputSound = ReturnType<typeof createFurtherOutputSound>
