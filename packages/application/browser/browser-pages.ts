import type { CaptureSourceEntry } from '#contracts/capture/capture-source.ts'
import { windowNumberOf } from '#contracts/capture/desktop-windows.ts'
import { ownField, textOf } from '#contracts/core/shape.ts'
import type { CaptureSourceCatalog } from '../capture/capture-source-catalog.ts'
import type { ManagedBrowsers } from './managed-browsers.ts'

export interface BrowserPagesOptions {
  readonly browsers: () => ManagedBrowsers | undefined
  readonly catalog: Pick<CaptureSourceCatalog, 'list' | 'thumbnail'>
  /** A picture of a window as it is now. */
  readonly snapshot: (windowNumber: number) => Promise<string>
}

/** The pages of the studio's browsers among all that can be captured. */
export function createBrowserPages({ browsers, catalog, snapshot }: BrowserPagesOptions) {
  const sourceOf = (slot: number) => browsers()?.source(slot)

  return Object.freeze({
    async list(): Promise<readonly CaptureSourceEntry[]> {
      const pages = browsers()?.openSlots().map(sourceOf) ?? []
      return (await catalog.list()).map((entry) => {
        const page = pages.find((source) => source?.id === entry.id)
        return page ? { ...entry, ...page, thumbnailUrl: entry.thumbnailUrl || page.thumbnailUrl || '' } : entry
      })
    },
    /** Of a page only while its browser shows what the material wants. */
    async thumbnail(request: unknown): Promise<string> {
      const browserSlot = Number(ownField(request, 'browserSlot')) || 0
      if (browserSlot === 0) return catalog.thumbnail(request)
      const browserUrl = textOf(ownField(request, 'browserUrl'))
      const source = sourceOf(browsers()?.slotOf({ browserSlot, browserUrl }) ?? 0)
      if (!source || source.browserUrl !== browserUrl) return ''
      return (await snapshot(windowNumberOf(source.id))) || (source.thumbnailUrl ?? '')
    },
  })
}
