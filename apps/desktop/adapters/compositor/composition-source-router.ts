import { codedError } from '#contracts/core/coded-error.ts'
import type { ResourceLease } from '#contracts/core/envelopes.ts'
import { ownField } from '#contracts/core/shape.ts'
import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import { createSerialQueue } from '#application/core/serial-queue.ts'
import { settleOwners } from '#application/core/settle-owners.ts'
import type { NativeSourceFramePump } from '../frame/native-source-frame-pump.ts'
import type { ExternalSourceRequest } from './gpu-program-compositor.ts'

export interface CompositionSourceRouterOptions {
  readonly nativeFrames: Pick<NativeSourceFramePump, 'setConsumerScene'>
  /** Keeps a native source running for as long as the lease is held. */
  readonly retainNativeSource: (sourceId: string) => ResourceLease | Promise<ResourceLease>
  readonly onError?: (error: unknown) => void
  readonly consumerId?: string
}

interface Entry {
  readonly request: ExternalSourceRequest
  readonly nativeSourceId: string | undefined
  /** Each gives something back. */
  readonly leases: (() => unknown)[]
}

function nativeSourceOf({ kind, nativeSourceId, captureId }: MaterialPresentation): string | undefined {
  return nativeSourceId || (kind === 'pptx' ? captureId : undefined)
}

/** Brings one compositor page the pictures that it can't draw itself, and holds their sources for as long as it shows them. */
export function createCompositionSourceRouter({
  nativeFrames,
  retainNativeSource,
  onError = () => {},
  consumerId = 'program-composition',
}: CompositionSourceRouterOptions) {
  const entries = new Map<string, Entry>()
  const synchronizations = createSerialQueue()
  let closing: Promise<void> | undefined

  const release = ({ leases }: Entry) => settleOwners(leases.splice(0))

  /** Tells who brings native pictures all that this page shows of them now. */
  const synchronize = () =>
    synchronizations.run(async () => {
      const native = [...entries.values()].flatMap(({ request, nativeSourceId: sourceId }) =>
        sourceId === undefined ? [] : [{ ...request, sourceId }],
      )
      const destinations = native.map(({ sourceId, materialId, visualGeneration, presentation, layerId, token }) => ({
        id: 'program',
        sourceId,
        materialId,
        visualGeneration,
        fps: Number(ownField(presentation, 'frameRate')) || 30,
        ...(layerId !== undefined && { compositionToken: token, layerId }),
      }))
      await nativeFrames.setConsumerScene(consumerId, native[0]?.target, destinations)
    })

  async function prepare(request: ExternalSourceRequest): Promise<void> {
    const { token, layerId = null, presentation } = request
    const key = JSON.stringify([token, layerId])
    if (closing) throw new Error('Подключение источников композитора закрыто.')
    if (entries.has(key)) throw new Error('Источник композиции уже подготовлен.')
    const entry: Entry = { request, nativeSourceId: nativeSourceOf(presentation), leases: [] }
    entries.set(key, entry)
    const isCurrent = () => entries.get(key) === entry
    const requireCurrent = () => {
      if (!isCurrent()) throw new Error('Источник композиции отменён.')
    }

    async function bringNative(sourceId: string): Promise<void> {
      const lease = await retainNativeSource(sourceId)
      entry.leases.push(() => lease.release())
      requireCurrent()
      await synchronize()
    }

    try {
      if (entry.nativeSourceId !== undefined) await bringNative(entry.nativeSourceId)
      else if (presentation.kind === 'capture')
        throw codedError('COMPOSITION_CAPTURE_SOURCE_MISSING', 'Источник захвата не подготовлен.')
      else throw new Error('Для этого материала не нужен внешний источник.')
    } catch (error) {
      if (isCurrent()) entries.delete(key)
      await synchronize().catch(onError)
      await release(entry)
      throw error
    }
  }

  async function releaseToken(token: string): Promise<void> {
    const ended = [...entries].filter(([, { request }]) => request.token === token)
    if (ended.length === 0) return
    for (const [key] of ended) entries.delete(key)
    try {
      await synchronize()
    } finally {
      await settleOwners(
        ended.map(
          ([, entry]) =>
            () =>
              release(entry),
        ),
      )
    }
  }

  async function dispose(): Promise<void> {
    const ended = [...entries.values()]
    entries.clear()
    await settleOwners([synchronize, ...ended.map((entry) => () => release(entry))], 'Не все источники композиции завершились.')
  }

  return Object.freeze({
    prepare,
    release: releaseToken,
    dispose: () => (closing ??= dispose()),
    diagnostics: () => ({ entries: entries.size, closed: closing !== undefined }),
  })
}

export type CompositionSourceRouter = ReturnType<typeof createCompositionSourceRouter>
