import { codedError } from '#contracts/core/coded-error.ts'
import { isFilledText, ownField } from '#contracts/core/shape.ts'
import type { OverlayLayer } from '#contracts/overlay/overlay-state.ts'
import type { SceneSource } from '#contracts/scene/scene-source.ts'
import type { MessagePort } from '#platform/shell.ts'
import { safeReport, type ReportError } from '../frame/safe-report.ts'
import type { RequestCaptureFrames } from './composition-source-router.ts'
import type { AttachOverlaySource, LiveOverlaySources } from './gpu-program-compositor.ts'

export interface LiveOverlaySourceOwnerOptions {
  /** Opens a capture for overlays. */
  readonly prepareSource: (materialId: string, options: { readonly signal: AbortSignal }) => Promise<SceneSource>
  readonly requestFrames: RequestCaptureFrames
  readonly consumerId?: string
  readonly onError?: ReportError
}

interface OpenSource {
  /** What the operator wants of it; a source that failed is tried again when that changes. */
  intent: string
  failed: boolean
  readonly abort: AbortController
  /** Each gives something back, the last one first. */
  readonly leases: (() => unknown)[]
}

/** How each capture is shown now, by its material. */
function intentsOf(layers: readonly OverlayLayer[]): ReadonlyMap<string, string> {
  const shown = new Map<string, (readonly [slot: number, startedAt: number, effectRevision: number])[]>()
  for (const { kind, source, slot, startedAt, effectRevision } of layers) {
    const materialId = ownField(source, 'materialId')
    if (kind !== 'capture' || !isFilledText(materialId)) continue
    shown.set(materialId, [...(shown.get(materialId) ?? []), [slot, startedAt, effectRevision]])
  }
  return new Map([...shown].map(([id, slots]) => [id, JSON.stringify(slots.toSorted(([a], [b]) => a - b))]))
}

/** Keeps exactly those captures open that the overlays of one compositor page show. */
export function createLiveOverlaySourceOwner({
  prepareSource,
  requestFrames,
  consumerId = 'overlay',
  onError = () => {},
}: LiveOverlaySourceOwnerOptions): LiveOverlaySources {
  const report = safeReport(onError)
  const sources = new Map<string, OpenSource>()
  const tasks = new Set<Promise<void>>()
  let disposed = false

  function inBackground(materialId: string, task: Promise<void>): void {
    const running = task
      .catch((error: unknown) => report(error, { operation: 'capture-overlay', materialId }))
      .finally(() => tasks.delete(running))
    tasks.add(running)
  }

  async function release({ leases }: Pick<OpenSource, 'leases'>): Promise<void> {
    const giveBack = leases.pop()
    if (!giveBack) return
    try {
      await giveBack()
    } finally {
      await release({ leases })
    }
  }

  async function open(materialId: string, source: OpenSource, attachPort: AttachOverlaySource): Promise<void> {
    const { leases, abort } = source
    const { signal } = abort
    try {
      const { resourceLease, presentation } = await prepareSource(materialId, { signal })
      if (resourceLease) leases.push(() => resourceLease.release())
      signal.throwIfAborted()
      const sourceId = ownField(presentation, 'frameSourceId')
      if (!isFilledText(sourceId)) throw codedError('OVERLAY_CAPTURE_UNAVAILABLE', 'Источник оверлея недоступен.')
      const attach = (port: MessagePort) => {
        if (!signal.aborted) return attachPort(materialId, sourceId, port)
        port.close()
        return false
      }
      const frames = await requestFrames({ sourceId, consumerId: `${consumerId}:${materialId}`, signal, attach })
      leases.push(() => frames.dispose())
      signal.throwIfAborted()
    } catch (error) {
      source.failed = true
      await release(source)
      // Nobody waits for a source that isn't shown any more.
      if (!signal.aborted) throw error
    }
  }

  function retire(materialId: string, source: OpenSource): void {
    sources.delete(materialId)
    source.abort.abort()
    inBackground(materialId, release(source))
  }

  return Object.freeze({
    setLayers(layers: readonly OverlayLayer[], attach: AttachOverlaySource): void {
      if (disposed) return
      const intents = intentsOf(layers)
      for (const [materialId, source] of [...sources]) if (!intents.has(materialId)) retire(materialId, source)
      for (const [materialId, intent] of intents) {
        const known = sources.get(materialId)
        if (known && (!known.failed || known.intent === intent)) {
          known.intent = intent
          continue
        }
        if (known) retire(materialId, known)
        const source: OpenSource = { intent, failed: false, abort: new AbortController(), leases: [] }
        sources.set(materialId, source)
        inBackground(materialId, open(materialId, source, attach))
      }
    },
    async dispose(): Promise<void> {
      disposed = true
      for (const [materialId, source] of [...sources]) retire(materialId, source)
      await Promise.all(tasks)
    },
  })
}
