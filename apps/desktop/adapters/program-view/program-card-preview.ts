import { errorMessage } from '#contracts/core/coded-error.ts'
import { isRecord, isWholeNumberFrom } from '#contracts/core/shape.ts'
import type { FrameRelay } from '#native/frame-relay/index.ts'
import type { StudioWindow, WindowSurfaces } from '#platform/shell.ts'
import type { DirectionProgram } from '../program-compositor/direction-program.ts'
import { createNativeProgramPresenter, type NativeProgramPresenter } from './native-program-presenter.ts'

export interface ProgramCardPreviewOptions {
  readonly window: StudioWindow
  readonly program: Pick<DirectionProgram, 'sampleCommittedFrame'>
  readonly surfaces: WindowSurfaces
  /** Copies shrunk to the size of a card. */
  readonly createThumbnail: () => FrameRelay
  readonly onError: (error: unknown) => void
  readonly now?: () => number
}

interface CardRequest {
  readonly materialId: string
  readonly revision: number
  readonly requestId: number
  readonly layout: object
  readonly rate: 2 | 60
  /** A frame of this material stands on the card. */
  ready: boolean
  /** Of the frame copied last. */
  generation: number
}

const isRevision = isWholeNumberFrom(0)
const isRequestId = isWholeNumberFrom(1)
const BUSY = /FRAME_RELAY_READERS_BUSY|FRAME_RELAY_ADMISSION_REJECTED/
const HIDDEN = { visible: false, bounds: { x: 0, y: 0, width: 0, height: 0 } }

function readRequest(value: unknown): CardRequest | undefined {
  if (!isRecord(value)) return undefined
  const { materialId, revision, requestId, fps, layout } = value
  if (typeof materialId !== 'string' || materialId === '' || materialId.length > 128) return undefined
  if (!isRevision(revision) || !isRequestId(requestId) || !isRecord(layout)) return undefined
  return { materialId, revision, requestId, layout, rate: fps === 60 ? 60 : 2, ready: false, generation: 0 }
}

/** The live picture on the card of what is on Program: a small copy of the program, a few times a second. */
export function createProgramCardPreview({
  window,
  program,
  surfaces,
  createThumbnail,
  onError,
  now = () => performance.now(),
}: ProgramCardPreviewOptions) {
  let request: CardRequest | undefined
  let view: { readonly relay: FrameRelay; readonly presenter: NativeProgramPresenter } | undefined
  let rate = 0
  let timer: NodeJS.Timeout | undefined
  let sampling: Promise<void> | undefined
  let disposed = false

  const isVisible = () =>
    request !== undefined &&
    (request.layout as { visible?: unknown }).visible === true &&
    !window.isDestroyed() &&
    window.isVisible() &&
    !window.isMinimized()

  function applyLayout(): void {
    view?.presenter.setLayout(request ? { ...request.layout, visible: isVisible() && request.ready } : HIDDEN)
  }

  function openView(): NonNullable<typeof view> {
    const relay = createThumbnail()
    const presenter = createNativeProgramPresenter({
      window,
      surfaces,
      frameProvider: relay.handle,
      id: 'studio2:program-card',
      readyChannel: 'lyr2:program-card:native-ready',
      onError,
    })
    return { relay, presenter }
  }

  async function sample(): Promise<void> {
    const own = request
    if (disposed || !own || !isVisible()) return
    const sampled = program.sampleCommittedFrame()
    if (!sampled) return
    const { frame, metadata } = sampled
    try {
      const { materialId, sceneRevision } = metadata
      if (materialId !== own.materialId || sceneRevision < own.revision || frame.generation === own.generation) return
      view ??= openView()
      await view.relay.copy({ textureInfo: frame.textureInfo, topDown: frame.topDown })
      if (request !== own) return
      own.generation = frame.generation
      if (own.ready) return
      view.presenter.setFrameProvider(view.relay.handle)
      view.presenter.consume({ metadata })
      own.ready = true
      applyLayout()
    } finally {
      frame.release()
    }
  }

  function sampleNow(): void {
    sampling ??= sample()
      .catch((error: unknown) => {
        if (!disposed && request && !BUSY.test(errorMessage(error))) onError(error)
      })
      .finally(() => (sampling = undefined))
  }

  function plan(): void {
    const wanted = isVisible() ? (request?.rate ?? 0) : 0
    if (wanted === rate) return
    rate = wanted
    clearTimeout(timer)
    if (rate === 0) return
    const period = 1000 / rate
    let due = now() + period
    const wait = () => {
      timer = setTimeout(
        () => {
          sampleNow()
          due += Math.max(1, Math.ceil((now() - due) / period)) * period
          wait()
        },
        Math.max(1, due - now()),
      ).unref()
    }
    sampleNow()
    wait()
  }

  function followWindow(): void {
    try {
      applyLayout()
      plan()
    } catch (error) {
      onError(error)
    }
  }
  const endings = (['show', 'hide', 'minimize', 'restore'] as const).map((name) => window.on(name, followWindow))

  function set(value: unknown): void {
    const next = value === null || value === undefined ? undefined : readRequest(value)
    if (disposed || (value && !next)) return
    const isSame =
      next && request && (['requestId', 'materialId', 'revision'] as const).every((field) => next[field] === request?.[field])
    request = isSame ? { ...next, ready: request?.ready ?? false, generation: request?.generation ?? 0 } : next
    applyLayout()
    plan()
    if (!isSame && isVisible()) sampleNow()
  }

  return Object.freeze({
    set,
    async dispose(): Promise<void> {
      if (disposed) return
      set(null)
      disposed = true
      for (const end of endings) end()
      clearTimeout(timer)
      await sampling
      try {
        await view?.presenter.dispose()
      } finally {
        view?.relay.dispose()
      }
    },
  })
}

export type ProgramCardPreview = ReturnType<typeof createProgramCardPreview>
