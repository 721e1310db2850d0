import type { CaptureSourceEntry } from '#contracts/capture/capture-source.ts'
import { windowNumberOf } from '#contracts/capture/desktop-windows.ts'
import { ownField, textOf } from '#contracts/core/shape.ts'
import type { CaptureSourceCatalog } from '../capture/capture-source-catalog.ts'
import type { ManagedBrowsers } from './managed-browsers.ts'

export interface BrowserPagesOptions {
  readonly browsers: () => ManagedBrowsers | undefined
  readonly catalog: Pick<CaptureSourceCatalog, 'list' | 'thumbnail'>
  /** A picture of a window as it is now: a moment ago it may have shown another page. */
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
    /** Of a page only while its browser shows what the material wants. Nobody who looks again soon waits until it has loaded. */
    async thumbnail(request: unknown): Promise<string> {
      const browserSlot = Number(ownField(request, 'browserSlot')) || 0
      if (browserSlot === 0) return catalog.thumbnail(request)
      const browserUrl = textOf(ownField(request, 'browserUrl'))
      const slot = browsers()?.slotOf({ browserSlot, browserUrl }) ?? 0
      const shown = () => (sourceOf(slot)?.browserUrl === browserUrl ? sourceOf(slot) : undefined)
      const loading = browsers()?.loading(slot)
      if (loading && ownField(request, 'live') === true) return ''
      await loading
      const picture = await snapshot(windowNumberOf(shown()?.id ?? ''))
      // It may have been sent elsewhere meanwhile.
      return shown() ? picture : ''
    },
  })
}
