import type { PixelOrder, PixelSize } from '#adapters/image/write-pixels.ts'
import type { UtilityProcess } from '#platform/shell.ts'

/** What the process that reads pictures can be asked for, each with its answer. */
export interface PictureOrders {
  readonly pixels: { readonly order: PixelOrder; readonly answer: PixelSize }
  /** A smaller copy of a large picture, as a file for pages. Nothing where the picture itself serves as well. */
  readonly copy: { readonly order: { readonly path: string }; readonly answer: Uint8Array | null }
}

export type PictureMessage = {
  readonly [Kind in keyof PictureOrders]: {
    readonly id: number
    readonly kind: Kind
    readonly order: PictureOrders[Kind]['order']
  }
}[keyof PictureOrders]

export type PictureAnswer = { readonly id: number } & ({ readonly answer: unknown } | { readonly fault: string })

interface Waiting {
  resolve(answer: never): void
  reject(error: Error): void
}

/** Reads pictures in a process of its own, started when it is needed: a damaged file must not end more than that. */
export function createPictureReader(start: () => UtilityProcess) {
  const waiting = new Map<number, Waiting>()
  let reader: UtilityProcess | undefined
  let lastOrder = 0

  function running(): UtilityProcess {
    if (reader) return reader
    const own = (reader = start())
    own.on('message', (message) => {
      const { id, ...outcome } = message as PictureAnswer
      const order = waiting.get(id)
      waiting.delete(id)
      if ('fault' in outcome) order?.reject(new Error(outcome.fault))
      else order?.resolve(outcome.answer as never)
    })
    own.on('exit', () => {
      if (reader === own) reader = undefined
      for (const { reject } of waiting.values()) reject(new Error('The picture has ended its reader'))
      waiting.clear()
    })
    return own
  }

  return Object.freeze({
    read<Kind extends keyof PictureOrders>(
      kind: Kind,
      order: PictureOrders[Kind]['order'],
    ): Promise<PictureOrders[Kind]['answer']> {
      return new Promise((resolve, reject) => {
        const id = ++lastOrder
        waiting.set(id, { resolve, reject })
        running().postMessage({ id, kind, order })
      })
    },
    dispose: () => reader?.kill(),
  })
}

export type PictureReader = ReturnType<typeof createPictureReader>
