import type { Material } from '#contracts/project/project-document.ts'
import { createSerialQueue } from '#application/core/serial-queue.ts'

export interface TrimPreviewOptions {
  readonly window: Window
  readonly opened: () => Material | undefined
  /** Shows a moment of the film in the panel, in seconds. */
  readonly show: (position: number) => void
  /** Says which moment it is. */
  readonly tell: (position: number) => void
  readonly isOnPreview: (materialId: string) => boolean
  readonly seek: (materialId: string, position: number, purpose: 'trim-preview' | 'trim-preview-end') => Promise<unknown>
}

interface Moment {
  readonly materialId: string
  readonly position: number
}

/** Shows the frame under a trim handle while it moves: one at a time, and always the latest. */
export function createTrimPreview({ window, opened, show, tell, isOnPreview, seek }: TrimPreviewOptions) {
  const seeks = createSerialQueue()
  let wanted: Moment | undefined
  let frame: number | undefined
  let next: Moment | undefined
  /** Where a handle stands since it moved. */
  let latest: Moment | undefined

  async function seekNext(): Promise<void> {
    const moment = next
    next = undefined
    if (moment && isOnPreview(moment.materialId)) await seek(moment.materialId, moment.position, 'trim-preview')
  }

  function draw(): void {
    frame = undefined
    const moment = wanted
    wanted = undefined
    if (!moment || opened()?.id !== moment.materialId) return
    show(moment.position)
    latest = moment
    seekSoon(moment)
  }

  function seekSoon(moment: Moment): void {
    if (!isOnPreview(moment.materialId)) return
    const isWaiting = next !== undefined
    next = moment
    if (!isWaiting) void seeks.run(seekNext)
  }

  return Object.freeze({
    look(position: number): void {
      const material = opened()
      if (!material) return
      wanted = { materialId: material.id, position }
      tell(position)
      frame ??= window.requestAnimationFrame(draw)
    },
    /** A film that takes over its new range may come back with a picture from before. */
    lookAgain(materialId: string): void {
      if (latest?.materialId === materialId) seekSoon(latest)
    },
    /** Leads a film back into its range, once everything before is done. */
    end(materialId: string, before: () => Promise<void>): void {
      next = undefined
      latest = undefined
      const finish = async () => {
        await before()
        await seeks.run(() => seek(materialId, 0, 'trim-preview-end'))
      }
      finish().catch((error: unknown) => console.error('[LYR2 VIDEO EDITOR CLOSE FAILED]', error))
    },
    dispose(): void {
      if (frame !== undefined) window.cancelAnimationFrame(frame)
    },
  })
}
