import type { AudioGraphState } from '#contracts/audio/audio-graph-state.ts'
import type { ProcessAudioState } from '#contracts/audio/process-audio-state.ts'
import { ownField } from '#contracts/core/shape.ts'
import type { DirectionStage } from '#contracts/output/directions.ts'
import type { Material } from '#contracts/project/project-document.ts'
import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import { dbToGain } from '#domain/audio/db-to-gain.ts'
import { compositionPresentationLeaves } from '#domain/composition/composition-presentation-leaves.ts'
import type { AudioGraphRuntime } from '../graph/audio-graph-runtime.ts'
import { isSounding, type CompositionMeterEntry, type LevelMeter, type StereoPeaks } from '../graph/level-meters.ts'
import { levelOf, type SoundSettings } from '../graph-sources.ts'
import type { StripPlace } from './level-strip.ts'
import type { MaterialSoloPort } from './material-solo.ts'
import type { StageRoles } from './stage-roles.ts'

export interface MaterialLevelsOptions {
  readonly runtime: Pick<
    AudioGraphRuntime,
    'observeSourceLevel' | 'observeProcessSourceLevel' | 'observeMaterialStream' | 'createCompositionMeter' | 'activateProcessing'
  >
  readonly roles: StageRoles
  /** Of a material as they are now. */
  readonly settingsOf: (materialId: string) => SoundSettings | undefined
  readonly solo?: MaterialSoloPort | undefined
  readonly readCaptureAudioStream: (materialId: string) => MediaStream | null | undefined
  /** The node that feeds the sound of such a stream, when it comes from a device of its own. */
  readonly nodeOf?: (stream: MediaStream) => AudioNode | null
  /** The mixer's source of a layer's sound. */
  readonly readCompositionTrackSource: (token: string, surface: DirectionStage) => string | null | undefined
  readonly readCompositionCaptureSource: (token: string, surface: DirectionStage) => string | null | undefined
  readonly report: (error: unknown) => void
}

export interface MaterialLevel {
  readonly peaks: StereoPeaks
  readonly place?: StripPlace
}

type CompositionMeter = ReturnType<AudioGraphRuntime['createCompositionMeter']>

const SILENCE: StereoPeaks = [0, 0]
const SOLO: StripPlace = { name: 'Соло', short: 'Соло' }
const STAGES = [
  ['program', { name: 'Основной экран', short: 'Основн.' }],
  ['preview', { name: 'Предпросмотр', short: 'Предпр.' }],
] as const satisfies readonly (readonly [DirectionStage, StripPlace])[]
const ON_AIR = ['program', 'stream-program'] as const

const louder = (one: StereoPeaks, other: StereoPeaks | null | undefined, factor = 1): StereoPeaks =>
  other ? [Math.max(one[0], other[0] * factor), Math.max(one[1], other[1] * factor)] : one

/** What lies between the sound of an application and what is heard of its material. */
const factorOf = (settings: SoundSettings): number => (settings['muted'] === true ? 0 : levelOf(settings))

/** The mixer's sources that carry the sound of a material. */
const graphSourcesOf = (id: string, sources: AudioGraphState['sources']): readonly string[] =>
  Object.keys(sources).filter((sourceId) => {
    const [kind = '', ...rest] = sourceId.split(':')
    if (kind === 'audio' && sources[sourceId]?.materialId === id) return true
    return ['video', 'audio', 'capture'].includes(kind) && rest.includes(id)
  })

/** Measures how loud each material is, wherever its sound comes from. */
export function createMaterialLevels(options: MaterialLevelsOptions) {
  const { runtime, roles, settingsOf, solo, readCaptureAudioStream, nodeOf = () => null, report } = options
  const applications = new Map<string, ProcessAudioState>()
  const meters = new Map<string, LevelMeter>()
  const compositions = new Map<string, CompositionMeter>()
  /** What was measured since the last tidying. */
  const used = new Set<string>()
  let previewStream: MediaStream | undefined
  let hasPreviewVideo = false

  function read(key: string, create: () => LevelMeter | undefined): StereoPeaks | undefined {
    used.add(key)
    let meter = meters.get(key)
    if (!meter) {
      try {
        meter = create()
      } catch (error) {
        report(error)
      }
      if (!meter) return undefined
      meters.set(key, meter)
    }
    const peaks = meter.read()
    if (!peaks) {
      meter.dispose()
      meters.delete(key)
    }
    return peaks
  }

  const readApplication = (sourceId: string) => read(`application ${sourceId}`, () => runtime.observeProcessSourceLevel(sourceId))

  const applicationBy = (isIts: (state: ProcessAudioState) => boolean): string | undefined =>
    [...applications.values()].find(isIts)?.sourceId
  const enabledWith = (reference: string) =>
    applicationBy(({ enabled, sourceReferences }) => enabled && sourceReferences.includes(reference))
  const observedAs = (observationId: unknown, materialId: string, surface?: string) =>
    applicationBy(({ observations = [] }) =>
      observations.some(
        (one) => one.id === observationId && one.materialId === materialId && (surface === undefined || one.surface === surface),
      ),
    )

  function applicationsOf(materialId: string): readonly string[] {
    const references = new Set([`capture:program:${materialId}`, `capture:stream-program:${materialId}`])
    for (const stage of ON_AIR) {
      const role = roles.of(stage)
      const shown = role ? [role, ...compositionPresentationLeaves(role.presentation)] : []
      for (const { materialId: id, presentation } of shown)
        if (id === materialId && presentation.nativeSourceId) references.add(`media:${presentation.nativeSourceId}`)
    }
    return [...applications.values()]
      .filter(({ enabled, independent }) => enabled && !independent)
      .filter(
        ({ materialId: own, originSurface, sourceReferences }) =>
          (own === materialId && ON_AIR.some((stage) => stage === originSurface)) ||
          sourceReferences.some((one) => references.has(one)),
      )
      .map(({ sourceId }) => sourceId)
  }

  function previewOfVideo({ id, settings }: Material): StereoPeaks | undefined {
    const role = roles.of('preview')
    const nativeSourceId = role?.presentation.nativeSourceId
    if (!solo || role?.materialId !== id || !nativeSourceId) return undefined
    hasPreviewVideo = true
    const { position, playing, observedAt } = role
    const hasAudio = ownField(role.presentation, 'hasAudio') === true
    return solo.observeVideoPreview({ materialId: id, nativeSourceId, position, playing, hasAudio, observedAt, settings })
  }

  function previewOfCapture({ id, settings }: Material): StereoPeaks | undefined {
    const role = roles.of('preview')
    if (role?.materialId !== id) return undefined
    const stream = readCaptureAudioStream(id)
    if (stream && isSounding(stream)) {
      // A new stream of the same capture needs a meter of its own.
      if (previewStream !== stream) forget('preview')
      previewStream = stream
      return louder(
        SILENCE,
        read('preview', () => runtime.observeMaterialStream(stream)),
        factorOf(settings),
      )
    }
    const sourceId = observedAs(ownField(role.presentation, 'audioObservationId'), id)
    return sourceId === undefined ? undefined : louder(SILENCE, readApplication(sourceId), factorOf(settings))
  }

  function forget(key: string): void {
    meters.get(key)?.dispose()
    meters.delete(key)
  }

  /** Where a layer of a composition sounds, with what is between there and the ear. */
  function entryOf(
    materialId: string,
    presentation: MaterialPresentation,
    surface: DirectionStage,
  ): CompositionMeterEntry | undefined {
    const { kind, nativeSourceId, audioSourceToken: token } = presentation
    const settings = settingsOf(materialId) ?? {}
    const gainDb = Number(ownField(presentation.settings, 'compositionGainDb') ?? 0)
    const gain = settings['muted'] === true ? 0 : dbToGain(gainDb)
    if (!(gain > 0)) return undefined
    const loud = gain * levelOf(settings)
    const readSource = kind === 'audio' ? options.readCompositionTrackSource : options.readCompositionCaptureSource
    const sourceId = token && (kind === 'audio' || kind === 'capture') ? readSource(token, surface) : undefined
    if (sourceId) return { gain, sourceId }
    const application = (id: string | undefined) => (id === undefined ? undefined : { gain: loud, sourceId: id, process: true })
    if (kind === 'video') return nativeSourceId ? application(enabledWith(`media:${nativeSourceId}`)) : undefined
    if (kind !== 'capture') return undefined
    const applicationToken = ownField(presentation, 'applicationAudioToken')
    if (typeof applicationToken === 'string') {
      const own = application(enabledWith(`composition-capture:${surface}:${applicationToken}`))
      if (own) return own
    }
    if (surface !== 'preview') return undefined
    const observationId = ownField(presentation, 'audioObservationId')
    if (observationId !== undefined) return application(observedAs(observationId, materialId, surface))
    const stream = readCaptureAudioStream(materialId)
    const node = stream ? nodeOf(stream) : undefined
    return node ? { gain: loud, node } : stream ? { gain: loud, stream } : undefined
  }

  function levelOfComposition({ id }: Material): MaterialLevel {
    const shown = STAGES.find(([surface]) => roles.of(surface)?.materialId === id)
    if (!shown) return { peaks: SILENCE, place: SOLO }
    const [surface, place] = shown
    const entries = compositionPresentationLeaves(roles.of(surface)?.presentation).flatMap(
      ({ materialId, presentation }) => entryOf(materialId, presentation, surface) ?? [],
    )
    if (entries.length === 0) return { peaks: SILENCE, place }
    const key = `composition ${surface} ${id}`
    used.add(key)
    let meter = compositions.get(key)
    if (!meter) {
      compositions.set(key, (meter = runtime.createCompositionMeter()))
      runtime.activateProcessing().catch(report)
    }
    meter.update(entries)
    return { peaks: meter.read() ?? SILENCE, place }
  }

  return {
    followApplication(state: ProcessAudioState): void {
      if (state.remove) applications.delete(state.sourceId)
      else applications.set(state.sourceId, state)
    },
    read(material: Material, sources: () => AudioGraphState['sources']): MaterialLevel {
      const { id, kind, settings } = material
      const alone = solo?.readMeter(id)
      if (kind === 'composition') return alone ? { peaks: alone, place: SOLO } : levelOfComposition(material)
      let peaks = louder(SILENCE, alone)
      if (kind === 'video') peaks = louder(peaks, previewOfVideo(material))
      if (kind === 'capture') peaks = louder(peaks, previewOfCapture(material))
      for (const sourceId of graphSourcesOf(id, sources()))
        peaks = louder(
          peaks,
          read(`source ${sourceId}`, () => runtime.observeSourceLevel(sourceId)),
        )
      const factor = factorOf(settings)
      for (const sourceId of applicationsOf(id)) peaks = louder(peaks, readApplication(sourceId), factor)
      return { peaks }
    },
    /** Ends what was measured for nobody since the last time. */
    tidy(): void {
      if (!hasPreviewVideo) solo?.clearPreview()
      hasPreviewVideo = false
      for (const key of [...meters.keys()]) if (!used.has(key)) forget(key)
      for (const [key, meter] of [...compositions]) {
        if (used.has(key)) continue
        compositions.delete(key)
        meter.dispose()
      }
      used.clear()
    },
  }
}
