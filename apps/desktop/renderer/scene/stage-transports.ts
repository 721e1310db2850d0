import { errorCode } from '#contracts/core/coded-error.ts'
import { DIRECTION_STAGES, type DirectionStage } from '#contracts/output/directions.ts'
import type { StoredScene } from '#contracts/project/project-document.ts'
import { paintAudioCardProgress } from '../material/audio-card-progress.ts'
import { pageElement } from '../toolkit/page-element.ts'
import { reportRuntimeError } from '../toolkit/runtime-error.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'
import { createBarHold } from './bar-hold.ts'
import { bindDiscreteTransportProgress, type DiscreteSeek } from './bind-discrete-transport-progress.ts'
import { createStageTransportBar } from './stage-transport-bar.ts'
import {
  isTimed,
  type DiscreteKind,
  type PageTransport,
  type PictureTransport,
  type StageTransport,
  type StageTransports,
  type TimeTransport,
} from './stage-transport-state.ts'
import { VIDEO_CLOCK, type VideoClock } from './stage-video.ts'
import { bindVideoTransportScrub, holdsVideoProgress } from './video-transport-scrub.ts'

export interface DiscreteTransportActions {
  readonly transport: (surface: DirectionStage, action: string) => unknown
  readonly seek: (surface: DirectionStage, page: number, options: DiscreteSeek) => unknown
}

export interface VideoTransportActions {
  readonly transport: (surface: DirectionStage, action: string) => unknown
  readonly seek: (surface: DirectionStage, position: number) => unknown
  /** A film that this page plays has come further. */
  readonly observe: (surface: DirectionStage, position: number, playing: boolean) => unknown
}

export interface AudioTransportActions {
  readonly playback: (surface: DirectionStage, action: string) => unknown
  readonly seek: (surface: DirectionStage, position: number) => unknown
}

/** When several say that they know the material of a stage, the first of these is believed. */
const TRANSPORT_KINDS = ['presentation', 'imageFolder', 'pdf', 'video', 'audio'] as const
type TransportKind = (typeof TRANSPORT_KINDS)[number]

/** The transports under the stages. Each shows and steers whatever stands above it, whoever owns that. */
export function createStageTransports(document: Document, signal: AbortSignal) {
  const audioList = pageElement(document, '#audioMaterials')
  const bars = {
    preview: createStageTransportBar(document, 'preview', signal),
    program: createStageTransportBar(document, 'program', signal),
  }
  const holds = {
    preview: createBarHold(bars.preview.range, draw, signal),
    program: createBarHold(bars.program.range, draw, signal),
  }
  for (const surface of DIRECTION_STAGES) bars[surface].onAction(holds[surface].letGo)
  const transports = new Map<TransportKind, StageTransports<StageTransport>>()
  let shown: Readonly<Record<DirectionStage, string | null>> = { preview: null, program: null }
  /** Whose place the bars show. */
  const drawn: Record<DirectionStage, string | null> = { preview: null, program: null }
  let paintedCards: ReadonlySet<HTMLElement> = new Set()
  /** Until it is known what stands on Program. */
  let awaitsKeys = false

  function transportOf(surface: DirectionStage): StageTransport | null {
    for (const kind of TRANSPORT_KINDS) {
      const transport = transports.get(kind)?.[surface]
      if (transport && transport.materialId === shown[surface]) return transport
    }
    return null
  }

  function timeOn(surface: DirectionStage, kind: 'video' | 'audio'): TimeTransport | null {
    const transport = transports.get(kind)?.[surface]
    return transport && isTimed(transport) && transport.materialId === shown[surface] ? transport : null
  }

  function drawAudioCards(): void {
    const painted = new Set<HTMLElement>()
    for (const transport of DIRECTION_STAGES.map((surface) => timeOn(surface, 'audio'))) {
      const card = transport && `[data-material-id="${CSS.escape(transport.materialId)}"] > .media-preview`
      const area = card && audioList.querySelector<HTMLElement>(card)
      if (!area) continue
      paintAudioCardProgress(area, transport)
      painted.add(area)
    }
    for (const area of paintedCards) if (!painted.has(area)) paintAudioCardProgress(area)
    paintedCards = painted
  }

  function draw(): void {
    for (const surface of DIRECTION_STAGES) {
      const bar = bars[surface]
      const transport = transportOf(surface)
      // A bar that gets another material begins anew, whatever the operator does with it.
      const stays = transport !== null && transport.materialId === drawn[surface]
      drawn[surface] = transport?.materialId ?? null
      const isHeld = transport !== null && holdsVideoProgress(bar.range, transport.materialId)
      bar.draw(transport, isHeld || (stays && holds[surface].isHeld()))
    }
    drawAudioCards()
    const transport = transportOf('program')
    if (!awaitsKeys || !transport) return
    awaitsKeys = false
    if (!isTimed(transport)) bars.program.offerKeys()
  }

  const keep =
    <Transport extends StageTransport>(kind: TransportKind) =>
    (state: StageTransports<Transport>): void => {
      transports.set(kind, state)
      draw()
    }

  function onTransportAction(act: (surface: DirectionStage, action: string) => unknown): void {
    for (const surface of DIRECTION_STAGES) bars[surface].onAction((action) => act(surface, action))
  }

  function bindDiscreteTransport(kind: DiscreteKind, { transport, seek }: DiscreteTransportActions): void {
    onTransportAction(transport)
    bindDiscreteTransportProgress({
      document,
      kind,
      seek: (surface, page, options) => holds[surface].until(seek(surface, page, options)),
      signal,
    })
  }

  return {
    showScene({ previewMaterialId, programMaterialId }: StoredScene): void {
      shown = { preview: previewMaterialId, program: programMaterialId }
      draw()
    },

    /** From now on the keys turn the pages there, until the operator turns to something else. */
    takeKeys: (surface: DirectionStage): void => bars[surface].takeKeys(),
    /** The same for Program, if something with pages has come there and nobody else has the keys. */
    offerKeys(isWanted: boolean): void {
      awaitsKeys = isWanted
      draw()
    },

    renderPresentationTransport: keep<PageTransport>('presentation'),
    renderPdfTransport: keep<PageTransport>('pdf'),
    renderImageFolderTransport: keep<PictureTransport>('imageFolder'),
    renderVideoTransport: keep<TimeTransport>('video'),
    renderAudioTransport: keep<TimeTransport>('audio'),

    bindDiscreteTransport,
    bindVideoTransport({ transport, seek, observe }: VideoTransportActions): void {
      onTransportAction(transport)
      for (const surface of DIRECTION_STAGES) {
        const unbind = bindVideoTransportScrub({
          range: bars[surface].range,
          getMaterialId: () => timeOn(surface, 'video')?.materialId ?? null,
          seek: (position) => seek(surface, position),
          onRelease: draw,
          report: (error) =>
            reportRuntimeError(document, {
              source: 'video',
              code: errorCode(error) ?? 'VIDEO_SEEK_FAILED',
              message: userFacingError(error),
            }),
        })
        signal.addEventListener('abort', unbind)
      }
      document.addEventListener(
        VIDEO_CLOCK,
        (event) => {
          const { surface, materialId, position, playing } = (event as CustomEvent<VideoClock>).detail
          if (shown[surface] === materialId) observe(surface, position, playing)
        },
        { signal },
      )
    },
    bindAudioTransport({ playback, seek }: AudioTransportActions): void {
      const words: Readonly<Record<string, string>> = { previous: 'restart', next: 'stop' }
      onTransportAction((surface, action) => {
        if (timeOn(surface, 'audio')) playback(surface, words[action] ?? action)
      })
      for (const surface of DIRECTION_STAGES) {
        const { range } = bars[surface]
        range.addEventListener(
          'change',
          () => {
            if (timeOn(surface, 'audio')) void holds[surface].until(seek(surface, Number(range.value)))
          },
          { signal },
        )
      }
    },
  }
}
