import { deepCopy } from '#contracts/core/deep-copy.ts'
import type { TextureInfo } from '#contracts/frame/frame-texture.ts'
import type { ImportedTexture, Page, SharedTextures } from '#platform/shell.ts'
import type {
  ConsumeFrame,
  Detach,
  FrameMetadata,
  HeldPicture,
  NativeConsumerOptions,
  PageConsumerOptions,
  SharedGpuFrameDistributor,
  StagedFrame,
} from './frame-distribution.ts'
import type { WaitForConsumption } from './gpu-consumption-acks.ts'
import { safeReport, type ReportError } from './safe-report.ts'

export interface SharedGpuFrameDistributorOptions {
  /** Without it nothing can reach a page, and the distributor can't be made. */
  readonly sharedTexture: SharedTextures | undefined
  /** Without it a delivery ends when the page has the picture. */
  readonly waitForConsumption?: WaitForConsumption
  /** Brings a picture on its way to pages only when one of them wants it. */
  readonly deferNativeImport?: boolean
  readonly maxImportedFrames?: number
  /** How many frames wait for a consumer who wants all of them in order. */
  readonly orderedQueueLimit?: number
  readonly onError?: ReportError
}

interface Frame<Metadata> {
  readonly textureInfo: TextureInfo
  readonly metadata: Metadata
  readonly epoch: number
  readonly release: () => void
  imported?: ImportedTexture
  /** 0 until it is committed. */
  sequence: number
  prepared: boolean
  /** Deliveries and places in queues. */
  uses: number
}

interface Consumer<Metadata> {
  readonly id: string
  readonly deliver: (frame: Frame<Metadata>, deliveryId: string) => unknown
  readonly wantsImport: boolean
  readonly ordered: boolean
  readonly queue: Frame<Metadata>[]
  active: boolean
  busy: boolean
  failed: boolean
  lastSequence: number
}

export function createSharedGpuFrameDistributor<Metadata extends FrameMetadata>({
  sharedTexture,
  waitForConsumption,
  deferNativeImport = false,
  maxImportedFrames = Infinity,
  orderedQueueLimit = 2,
  onError = () => {},
}: SharedGpuFrameDistributorOptions): SharedGpuFrameDistributor<Metadata> {
  if (!sharedTexture) throw new TypeError('Общий GPU-кадр недоступен.')
  const textures = sharedTexture
  const distributorId = crypto.randomUUID()
  const consumers = new Map<string, Consumer<Metadata>>()
  /** All that were not given back yet. */
  const frames = new Set<Frame<Metadata>>()
  let current: Frame<Metadata> | undefined
  let importedFrames = 0
  let sequence = 0
  let deliveries = 0
  let epoch = 0
  let orderedSkipped = 0
  let closed = false
  const report = safeReport(onError)

  /** Gives a picture back once nobody has anything more to do with it. */
  function settle(frame: Frame<Metadata>): void {
    if (frame === current || frame.prepared || frame.uses > 0 || !frames.delete(frame)) return
    try {
      if (frame.imported) frame.imported.release()
      else frame.release()
    } catch (error) {
      report(error, { operation: 'release', sequence: frame.sequence })
    }
  }

  function endUse(frame: Frame<Metadata>): void {
    frame.uses--
    settle(frame)
  }

  function importOf(frame: Frame<Metadata>): ImportedTexture {
    frame.imported ??= importNow(frame)
    return frame.imported
  }

  function importNow({ textureInfo, release }: Frame<Metadata>): ImportedTexture {
    const imported = textures.import(textureInfo, () => {
      importedFrames--
      release()
      // Somebody may have waited for the place.
      setImmediate(pumpAll)
    })
    importedFrames++
    return imported
  }

  function prepare({ textureInfo, release }: HeldPicture, metadata: Metadata): StagedFrame | null {
    const refuse = (error?: unknown, operation?: string): null => {
      release()
      if (operation !== undefined) report(error, { operation })
      return null
    }
    if (closed) return refuse()
    let copy: Metadata
    try {
      copy = deepCopy(metadata)
    } catch (error) {
      return refuse(error, 'metadata')
    }
    const frame: Frame<Metadata> = { textureInfo, metadata: copy, epoch, release, sequence: 0, prepared: true, uses: 0 }
    try {
      if (!deferNativeImport) importOf(frame)
    } catch (error) {
      return refuse(error, 'import')
    }
    frames.add(frame)
    return Object.freeze({
      commit: () => frame.prepared && show(frame),
      discard() {
        frame.prepared = false
        settle(frame)
      },
    })
  }

  function show(frame: Frame<Metadata>): true {
    const former = current
    frame.prepared = false
    frame.sequence = ++sequence
    current = frame
    if (former) settle(former)
    for (const consumer of consumers.values()) if (consumer.ordered && consumer.active) enqueue(consumer, frame)
    pumpAll()
    return true
  }

  function enqueue({ queue }: Consumer<Metadata>, frame: Frame<Metadata>): void {
    const oldest = queue.length >= orderedQueueLimit ? queue.shift() : undefined
    if (oldest) {
      orderedSkipped++
      endUse(oldest)
    }
    frame.uses++
    queue.push(frame)
  }

  function pumpAll(): void {
    for (const consumer of [...consumers.values()]) pump(consumer)
  }

  /** Hands a free consumer the next frame that he does not know yet. */
  function pump(consumer: Consumer<Metadata>): void {
    const frame = consumer.queue[0] ?? current
    if (!consumer.active || consumer.busy || !frame || consumer.lastSequence >= frame.sequence) return
    if (consumer.wantsImport && !frame.imported && importedFrames >= maxImportedFrames) return
    consumer.busy = true
    consumer.lastSequence = frame.sequence
    // Its place in the queue becomes the delivery's use.
    if (!consumer.queue.shift()) frame.uses++
    void deliver(consumer, frame)
  }

  async function deliver(consumer: Consumer<Metadata>, frame: Frame<Metadata>): Promise<void> {
    try {
      await consumer.deliver(frame, `${distributorId}:${++deliveries}`)
    } catch (error) {
      // Nobody waits any more for what a former consumer makes of its last frame.
      if (consumer.active) {
        retire(consumer)
        consumer.failed = true
        report(error, { operation: 'deliver', consumerId: consumer.id, sequence: frame.sequence })
      }
    }
    consumer.busy = false
    endUse(frame)
    pump(consumer)
  }

  function retire(consumer: Consumer<Metadata>): void {
    consumer.active = false
    for (const frame of consumer.queue.splice(0)) endUse(frame)
  }

  function bind(wish: Pick<Consumer<Metadata>, 'id' | 'deliver' | 'wantsImport' | 'ordered'>): Detach {
    if (closed) throw new Error('Распределитель кадров закрыт.')
    const { id } = wish
    const former = consumers.get(id)
    if (former) retire(former)
    const consumer = { ...wish, queue: [], active: true, busy: false, failed: false, lastSequence: 0 }
    consumers.set(id, consumer)
    pump(consumer)
    return () => {
      retire(consumer)
      if (consumers.get(id) === consumer) consumers.delete(id)
    }
  }

  function attach(id: string, target: Page, options: PageConsumerOptions<Metadata> = {}): Detach {
    const { projectMetadata, ordered = false, isSmall = false } = options
    async function deliverToPage(frame: Frame<Metadata>, gpuDeliveryId: string): Promise<void> {
      const texture = importOf(frame)
      const own = projectMetadata ? projectMetadata(deepCopy(frame.metadata)) : frame.metadata
      const metadata = { ...own, frameSequence: frame.sequence, sessionEpoch: frame.epoch, gpuDeliveryId }
      await Promise.all([
        waitForConsumption?.({ deliveryId: gpuDeliveryId, target, metadata }),
        textures.send(texture, target, metadata, isSmall),
      ])
    }
    return bind({ id, deliver: deliverToPage, wantsImport: true, ordered })
  }

  function attachNative(id: string, consume: ConsumeFrame<Metadata>, { ordered = false }: NativeConsumerOptions = {}): Detach {
    const deliverHere = ({ textureInfo, metadata, ...frame }: Frame<Metadata>) =>
      consume({ textureInfo, metadata: { ...metadata, frameSequence: frame.sequence, sessionEpoch: frame.epoch } })
    return bind({ id, deliver: deliverHere, wantsImport: false, ordered })
  }

  function reset(): void {
    epoch++
    current = undefined
    for (const { queue } of consumers.values()) for (const frame of queue.splice(0)) frame.uses--
    for (const frame of [...frames]) {
      frame.prepared = false
      settle(frame)
    }
  }

  return Object.freeze({
    prepare,
    publish: (picture, metadata) => prepare(picture, metadata)?.commit() ?? false,
    attach,
    attachNative,
    reset,
    dispose() {
      closed = true
      for (const consumer of consumers.values()) retire(consumer)
      consumers.clear()
      reset()
    },
    diagnostics: () =>
      Object.freeze({
        closed,
        importedFrames,
        sessionEpoch: epoch,
        frameSequence: sequence,
        consumers: consumers.size,
        retainedFrames: frames.size,
        orderedSkipped,
        failedConsumers: [...consumers.values()].flatMap(({ id, failed }) => (failed ? [id] : [])),
        inFlight: [...frames].reduce((sum, { uses }) => sum + uses, 0),
      }),
  } satisfies SharedGpuFrameDistributor<Metadata>)
}
