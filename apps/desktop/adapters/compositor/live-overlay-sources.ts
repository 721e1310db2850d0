import { codedError } from '#contracts/core/coded-error.ts'
import type { ResourceLease } from '#contracts/core/envelopes.ts'
import { isFilledText, ownField } from '#contracts/core/shape.ts'
import type { OverlayLayer } from '#contracts/overlay/overlay-state.ts'
import type { SceneSource } from '#contracts/scene/scene-source.ts'
import type { Page } from '#platform/shell.ts'
import type { NativeSourceFramePump } from '../frame/native-source-frame-pump.ts'
import { safeReport, type ReportError } from '../frame/safe-report.ts'
import type { LiveOverlaySources } from './gpu-program-compositor.ts'

export interface LiveOverlaySourceOwnerOptions {
  /** Opens a capture for overlays. */
  readonly prepareSource: (materialId: string, options: { readonly signal: AbortSignal }) => Promise<SceneSource>
  /** Tells of materials that were away and are ready now. */
  readonly lateMaterials?: { subscribe(listener: (event: { readonly materialId: string }) => void): () => void }
  readonly nativeFrames: Pick<NativeSourceFramePump, 'setConsumerScene'>
  /** Keeps a native source running for as long as the lease is held. */
  readonly retainNativeSource: (sourceId: string) => ResourceLease | Promise<ResourceLease>
  readonly consumerId?: string
  readonly onError?: ReportError
}

interface OpenSource {
  /** What the operator wants of it; a source that failed is tried again when that changes. */
  intent: string
  failed: boolean
  /** Under this name its pictures come. */
  sourceId: string | undefined
  readonly abort: AbortController
  /** Each gives something back, the last one first. */
  readonly leases: (() => unknown)[]
}

/** How each capture is shown now, by its material. */
function intentsOf(layers: readonly OverlayLayer[]): ReadonlyMap<string, string> {
  const shown = new Map<string, (readonly [slot: number, ...unknown[]])[]>()
  for (const { kind, source, slot, startedAt, effectRevision, imageFit } of layers) {
    const materialId = ownField(source, 'materialId')
    if (kind !== 'capture' || !isFilledText(materialId)) continue
    shown.set(materialId, [...(shown.get(materialId) ?? []), [slot, startedAt, effectRevision, imageFit]])
  }
  return new Map([...shown].map(([id, slots]) => [id, JSON.stringify(slots.toSorted(([a], [b]) => a - b))]))
}

/** Keeps exactly those captures open that the overlays of one compositor page show, and brings it their pictures. */
export function createLiveOverlaySourceOwner({
  prepareSource,
  lateMaterials,
  nativeFrames,
  retainNativeSource,
  consumerId = 'overlay',
  onError = () => {},
}: LiveOverlaySourceOwnerOptions): LiveOverlaySources {
  const report = safeReport(onError)
  const sources = new Map<string, OpenSource>()
  const tasks = new Set<Promise<void>>()
  let target: Page | undefined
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

  /** Tells who brings native pictures all that the overlays of this page show of them now. */
  async function synchronize(): Promise<void> {
    const destinations = [...sources].flatMap(([materialId, { sourceId }]) =>
      sourceId === undefined ? [] : [{ id: 'program', overlay: true, sourceId, materialId }],
    )
    await nativeFrames.setConsumerScene(`${consumerId}:overlays`, target, target ? destinations : [])
  }

  async function open(materialId: string, source: OpenSource): Promise<void> {
    const { leases, abort } = source
    const { signal } = abort
    try {
      const { resourceLease, presentation } = await prepareSource(materialId, { signal })
      if (resourceLease) leases.push(() => resourceLease.release())
      signal.throwIfAborted()
      const { nativeSourceId } = presentation
      if (!nativeSourceId) throw codedError('OVERLAY_CAPTURE_UNAVAILABLE', 'Источник оверлея недоступен.')
      const held = await retainNativeSource(nativeSourceId)
      leases.push(() => held.release())
      signal.throwIfAborted()
      source.sourceId = nativeSourceId
      await synchronize()
    } catch (error) {
      source.failed = true
      source.sourceId = undefined
      await release(source)
      // Nobody waits for a source that isn't shown any more.
      if (!signal.aborted) throw error
    }
  }

  /** What is still being opened gives itself back. */
  function letGo(source: OpenSource): Promise<void> {
    source.abort.abort()
    return synchronize().finally(() => release(source))
  }

  function retire(materialId: string, source: OpenSource): void {
    sources.delete(materialId)
    inBackground(materialId, letGo(source))
  }

  function show(materialId: string, intent: string): void {
    const source: OpenSource = { intent, failed: false, sourceId: undefined, abort: new AbortController(), leases: [] }
    sources.set(materialId, source)
    inBackground(materialId, open(materialId, source))
  }

  /** The source is back, perhaps from another page and under another name: until it comes the last picture stays. */
  function renew(materialId: string, former: OpenSource): void {
    const source: OpenSource = { ...former, failed: false, abort: new AbortController(), leases: [] }
    sources.set(materialId, source)
    inBackground(
      materialId,
      open(materialId, source).finally(() => letGo(former)),
    )
  }

  const unsubscribe = lateMaterials?.subscribe(({ materialId }) => {
    const known = sources.get(materialId)
    // Also one that is just being opened: the page that was asked for it may be gone.
    if (known) renew(materialId, known)
  })

  return Object.freeze({
    setLayers(layers: readonly OverlayLayer[], page: Page | undefined): void {
      if (disposed) return
      target = page
      const intents = intentsOf(layers)
      for (const [materialId, source] of [...sources]) if (!intents.has(materialId)) retire(materialId, source)
      for (const [materialId, intent] of intents) {
        const known = sources.get(materialId)
        if (known && (!known.failed || known.intent === intent)) {
          // A window at rest sends nothing by itself: an overlay that joins, or is fitted anew, needs its picture once more.
          if (known.intent !== intent) inBackground(materialId, synchronize())
          known.intent = intent
          continue
        }
        if (known) retire(materialId, known)
        show(materialId, intent)
      }
    },
    async dispose(): Promise<void> {
      disposed = true
      unsubscribe?.()
      for (const [materialId, source] of [...sources]) retire(materialId, source)
      await Promise.all(tasks)
    },
  })
}
