import { codedError } from '#contracts/core/coded-error.ts'
import type { FrameProviderHandle, FrameTexture } from '#contracts/frame/frame-texture.ts'
import { readNativeSourceDestinations, type NativeSourceDestination } from '#contracts/frame/native-source-destination.ts'
import type { NativeSourceFrameMetadata } from '#contracts/frame/page-frame-message.ts'
import { settleOwners } from '#application/core/settle-owners.ts'
import type { OutputView } from '#native/output-view/index.ts'
import type { Page, SharedTextures } from '#platform/shell.ts'
import type { Detach, SharedGpuFrameDistributor } from './frame-distribution.ts'
import type { WaitForConsumption } from './gpu-consumption-acks.ts'
import { safeReport, type ReportError } from './safe-report.ts'
import { createSharedGpuFrameDistributor } from './shared-gpu-frame-distributor.ts'

/** The owners of native sources, as far as pages need them. */
export interface NativeSourceRuntime {
  available(): boolean
  /** Starts a source, or changes its rate. */
  ensure(sourceId: string, framesPerSecond: number, pixelFormat: 'bgra', cropTop: number): Promise<unknown>
  stop(sourceId: string): Promise<unknown>
  getFrameProviderHandle(sourceId: string): FrameProviderHandle | null
}

export interface NativeSourceFramePumpOptions {
  readonly runtime: NativeSourceRuntime
  readonly nativeOutput: Pick<OutputView, 'acquireFrameProviderSharedTexture'> | undefined
  readonly sharedTexture: SharedTextures | undefined
  readonly waitForConsumption: WaitForConsumption
  /** The operator's page. */
  readonly getRenderer: () => Page | undefined
  /** A picture of an owner that keeps its newest one himself. */
  readonly acquireFrame?: (sourceId: string) => FrameTexture | null | undefined
  /** Calls back whenever such an owner has a new one. */
  readonly subscribeFrames?: (listener: (sourceId: string) => void) => () => void
  readonly onError?: ReportError
  readonly now?: () => number
}

/** What one page shows of native sources. */
interface Scene {
  readonly target: () => Page | undefined
  readonly destinations: readonly NativeSourceDestination[]
}

interface Binding {
  readonly target: Page
  readonly detach: Detach
}

/** By the name of the page that they are in. */
type Places = ReadonlyMap<string, readonly NativeSourceDestination[]>

interface Source {
  readonly distributor: SharedGpuFrameDistributor<NativeSourceFrameMetadata>
  readonly bindings: Map<string, Binding>
  places: Places
  framesPerSecond: number
  due: number
  /** The picture sent last; none when it has to be sent again, since it is for other places now. */
  sent: number | undefined
}

const OPERATOR = 'operator'
const TICK_MS = 8
/** A timer that comes a little early counts as in time. */
const EARLY_MS = 1
const DEFAULT_RATE = { program: 30, preview: 5 } as const

/** Brings the pictures of native sources to all pages that show them, at the rate that the fastest of them wants. */
export function createNativeSourceFramePump({
  runtime,
  nativeOutput,
  sharedTexture,
  waitForConsumption,
  getRenderer,
  acquireFrame = () => null,
  subscribeFrames = () => () => {},
  onError = () => {},
  now = () => performance.now(),
}: NativeSourceFramePumpOptions) {
  const report = safeReport(onError)
  const scenes = new Map<string, Scene>()
  const sources = new Map<string, Source>()
  /** Those that were asked to run. */
  const running = new Set<string>()
  let generation = 0
  let reconciling: Promise<boolean> | undefined
  let timer: NodeJS.Timeout | undefined
  let closed = false
  const unsubscribe = subscribeFrames((sourceId) => {
    const source = sources.get(sourceId)
    if (source) pump(sourceId, source)
  })

  const available = () => nativeOutput !== undefined && runtime.available()

  function change(): Promise<boolean> {
    generation++
    return (reconciling ??= reconcile())
  }

  async function reconcile(): Promise<boolean> {
    for (let seen = -1; seen !== generation && !closed;) {
      seen = generation
      await followScenes(seen)
    }
    reconciling = undefined
    return !closed
  }

  /** Where a source is shown, by the name of the page. */
  function placesOf(sourceId: string): Places {
    const places = [...scenes].map(([name, { destinations }]) => {
      return [name, destinations.filter((one) => one.sourceId === sourceId)] as const
    })
    return new Map(places.filter(([, destinations]) => destinations.length > 0))
  }

  async function followScenes(seen: number): Promise<void> {
    const wanted = new Set([...scenes.values()].flatMap(({ destinations }) => destinations.map(({ sourceId }) => sourceId)))
    // A source that doesn't start takes nothing from the others.
    await Promise.all([...wanted].map((sourceId) => start(sourceId, () => !closed && seen === generation)))
    if (seen !== generation) return
    for (const sourceId of [...running].filter((one) => !wanted.has(one)))
      end(sourceId).catch((error: unknown) => report(error, { operation: 'stop-native-source', sourceId }))
  }

  async function start(sourceId: string, isCurrent: () => boolean): Promise<void> {
    const places = placesOf(sourceId)
    const destinations = [...places.values()].flat()
    const framesPerSecond = Math.max(...destinations.map(({ id, fps }) => fps ?? DEFAULT_RATE[id]))
    try {
      if (!available()) throw codedError('NATIVE_FRAME_SOURCE_UNAVAILABLE', 'Нативный кадровый источник недоступен.')
      running.add(sourceId)
      await runtime.ensure(sourceId, framesPerSecond, 'bgra', destinations[0]?.cropTop ?? 0)
      if (!isCurrent()) return
      const source = sources.get(sourceId) ?? open(sourceId)
      Object.assign(source, { places, framesPerSecond, sent: undefined })
      for (const name of source.distributor.diagnostics().failedConsumers) unbind(source, name)
    } catch (error) {
      if (isCurrent()) report(error, { operation: 'prepare-native-scene', sourceId, destinations })
    }
  }

  function open(sourceId: string): Source {
    const distributor = createSharedGpuFrameDistributor<NativeSourceFrameMetadata>({
      sharedTexture,
      waitForConsumption,
      deferNativeImport: true,
      maxImportedFrames: 2,
      onError: (error, context) => report(error, { ...context, sourceId }),
    })
    const source: Source = {
      distributor,
      bindings: new Map(),
      places: new Map(),
      framesPerSecond: 1,
      due: now(),
      sent: undefined,
    }
    sources.set(sourceId, source)
    timer ??= setInterval(tick, TICK_MS).unref()
    return source
  }

  async function end(sourceId: string): Promise<void> {
    running.delete(sourceId)
    sources.get(sourceId)?.distributor.dispose()
    sources.delete(sourceId)
    if (sources.size === 0) {
      clearInterval(timer)
      timer = undefined
    }
    await runtime.stop(sourceId)
  }

  function unbind({ bindings }: Source, name: string): void {
    bindings.get(name)?.detach()
    bindings.delete(name)
  }

  /** Every page that shows the source and lives gets its pictures, each with the places in that page. */
  function bindPages(source: Source): void {
    for (const name of [...source.bindings.keys()]) if (!source.places.has(name)) unbind(source, name)
    for (const name of source.places.keys()) {
      const page = scenes.get(name)?.target()
      const target = page?.isDestroyed() ? undefined : page
      if (target && source.bindings.get(name)?.target === target) continue
      unbind(source, name)
      if (!target) continue
      const projectMetadata = (metadata: NativeSourceFrameMetadata) => ({
        ...metadata,
        destinations: source.places.get(name) ?? [],
      })
      source.bindings.set(name, { target, detach: source.distributor.attach(name, target, { projectMetadata }) })
    }
  }

  function newestFrame(sourceId: string): FrameTexture | null | undefined {
    const own = acquireFrame(sourceId)
    if (own) return own
    const handle = runtime.getFrameProviderHandle(sourceId)
    return handle === null ? null : nativeOutput?.acquireFrameProviderSharedTexture(handle)
  }

  function pump(sourceId: string, source: Source): void {
    try {
      bindPages(source)
      const frame = source.bindings.size > 0 ? newestFrame(sourceId) : undefined
      if (!frame) return
      const { generation: number } = frame
      if (number === source.sent) return frame.release()
      source.sent = number
      const destinations = [...source.places.values()].flat()
      const metadata = { kind: 'native-source-frame', sourceId, generation: number, destinations } as const
      source.distributor.publish(frame, metadata)
    } catch (error) {
      report(error, { operation: 'native-frame-pump', sourceId })
    }
  }

  /** Keeps to a grid: a late beat is left out and doesn't shift the ones after it. */
  function isDue(source: Source): boolean {
    const late = now() - source.due
    if (late < -EARLY_MS) return false
    const interval = 1000 / source.framesPerSecond
    source.due += interval * (Math.max(0, Math.floor(late / interval)) + 1)
    return true
  }

  function tick(): void {
    for (const [sourceId, source] of sources) if (isDue(source)) pump(sourceId, source)
  }

  function setScene(name: string, target: Scene['target'], wanted: unknown): Promise<boolean> {
    if (closed) return Promise.resolve(false)
    const destinations = readNativeSourceDestinations(wanted)
    if (destinations.length > 0) scenes.set(name, { target, destinations })
    else scenes.delete(name)
    return change()
  }

  async function dispose(): Promise<void> {
    closed = true
    unsubscribe()
    await reconciling
    scenes.clear()
    await settleOwners(
      [...running].map((sourceId) => () => end(sourceId)),
      'Не все нативные источники завершились штатно.',
    )
  }

  return Object.freeze({
    available,
    /** What the operator's page shows. Resolves when the sources have followed. */
    setScene: (destinations: unknown) => setScene(OPERATOR, getRenderer, destinations),
    /** The same for another page, under a name of its own. Nothing to show ends it. */
    setConsumerScene(name: string, target: Page | undefined, destinations: unknown): Promise<boolean> {
      if (name === '' || name === OPERATOR) throw new TypeError('Нужно отдельное имя получателя кадров.')
      if (!target && readNativeSourceDestinations(destinations).length > 0) throw new Error('Нужно окно получателя кадров.')
      return setScene(name, () => target, destinations)
    },
    /** A page that had been given up lives on: it gets the current picture again. */
    resumeConsumer(sourceId: string): boolean {
      const source = sources.get(sourceId)
      if (!source) return false
      for (const name of [...source.bindings.keys()]) unbind(source, name)
      source.sent = undefined
      return true
    },
    dispose,
    diagnostics: () => ({ sources: sources.size, closed }),
  })
}

export type NativeSourceFramePump = ReturnType<typeof createNativeSourceFramePump>
