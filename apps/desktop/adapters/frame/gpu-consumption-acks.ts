import { codedError } from '#contracts/core/coded-error.ts'
import { isFilledText, ownField } from '#contracts/core/shape.ts'
import type { Channels, Page, Sender } from '#platform/shell.ts'

/** A picture that was sent to a page. */
export interface PageDelivery {
  readonly deliveryId: string
  /** Only this page may answer for it. */
  readonly target: Page
  /** As the page got it. */
  readonly metadata: unknown
}

/** Resolves when the page has handled the picture. */
export type WaitForConsumption = (delivery: PageDelivery) => Promise<void>

export interface GpuConsumptionAcksOptions {
  readonly channels: Pick<Channels, 'on'>
  readonly timeoutMs?: number
  /** A page that had been given up did handle its picture. Gets the metadata of that picture. */
  readonly onRecovered?: (metadata: unknown) => void
}

interface Pending extends PageDelivery {
  settle(failure?: Error): void
}

/** Late answers are only worth knowing of pages that may still come back. */
const MOST_TARDY = 128
const ENDED = 'Подтверждение GPU-кадров завершено.'

/** Matches what pages say of the pictures they got with the deliveries of those pictures. */
export function createGpuConsumptionAcks({ channels, timeoutMs = 5000, onRecovered = () => {} }: GpuConsumptionAcksOptions) {
  const pending = new Map<string, Pending>()
  const tardy = new Map<string, PageDelivery>()
  let closed = false

  function rememberTardy(delivery: PageDelivery): void {
    tardy.set(delivery.deliveryId, delivery)
    const [oldest] = tardy.keys()
    if (tardy.size > MOST_TARDY && oldest !== undefined) tardy.delete(oldest)
  }

  const wait: WaitForConsumption = ({ deliveryId, target, metadata }) =>
    new Promise((resolve, reject) => {
      if (closed) throw new Error(ENDED)
      if (pending.has(deliveryId)) throw new Error('GPU_DELIVERY_DUPLICATE')
      const delivery = { deliveryId, target, metadata }
      const settle = (failure?: Error) => {
        clearTimeout(timer)
        pending.delete(deliveryId)
        if (failure) reject(failure)
        else resolve()
      }
      const timer = setTimeout(() => {
        rememberTardy(delivery)
        settle(codedError('GPU_FRAME_CONSUMPTION_TIMEOUT', 'Окно не подтвердило обработку GPU-кадра.'))
      }, timeoutMs)
      pending.set(deliveryId, { ...delivery, settle })
    })

  function acknowledge({ page, mainFrame }: Sender, answer: unknown): void {
    const deliveryId = String(ownField(answer, 'deliveryId'))
    const delivery = pending.get(deliveryId) ?? tardy.get(deliveryId)
    if (!mainFrame || delivery?.target !== page) return
    const ok = ownField(answer, 'ok') !== false
    const message = ownField(answer, 'message')
    const waiting = pending.get(deliveryId)
    if (waiting) {
      const text = isFilledText(message) ? message : 'Не удалось обработать GPU-кадр.'
      waiting.settle(ok ? undefined : codedError('GPU_FRAME_DRAW_FAILED', text))
    } else if (tardy.delete(deliveryId) && ok) onRecovered(delivery.metadata)
  }
  const silence = channels.on('lyr2:gpu:consumed', acknowledge)

  return Object.freeze({
    wait,
    dispose(): void {
      closed = true
      silence()
      for (const { settle } of [...pending.values()]) settle(new Error(ENDED))
      tardy.clear()
    },
    diagnostics: () => ({ pending: pending.size, closed }),
  })
}

export type GpuConsumptionAcks = ReturnType<typeof createGpuConsumptionAcks>
