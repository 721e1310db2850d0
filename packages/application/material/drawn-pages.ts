import { toNumber } from '#contracts/core/to-number.ts'
import type { FrameFile } from '#contracts/frame/frame-file.ts'
import type { MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import { createPageSessions, neighbourPage, shownPages } from './page-session.ts'
import type { PagedMaterial } from './page-shows.ts'

/** A document that makes a picture of each of its pages. */
export interface PageDrawer {
  readonly pageCount: number
  readonly hiddenPages?: ReadonlySet<number>
  renderPage(page: number): Promise<FrameFile>
  /** Somebody may soon ask for the page. */
  drawAhead(page: number): void
  /** Keeps the pictures of exactly these pages. */
  retainPages(pages: readonly number[]): void
}

/** The pages of a document as surfaces show them. */
export interface DrawnPages extends PagedMaterial {
  /** The picture of a page that somebody shows. */
  frameOf(page: number): FrameFile | undefined
  /** Another page is shown: pictures that nobody needs any more may go. */
  keepNeeded(): void
  drawNext(surface: MaterialSurface): void
}

/** A document may have fewer pages now than when the project was saved. A new one begins with its first that is not hidden. */
const savedPage = (saved: unknown, drawer: PageDrawer): number =>
  saved === undefined
    ? (neighbourPage(0, 1, drawer) ?? 1)
    : Math.min(drawer.pageCount, Math.max(1, Math.trunc(toNumber(saved)) || 1))

/** Settles when every page can be shown that surfaces stand on. */
export async function drawPages(
  id: string,
  drawer: PageDrawer,
  savedOn: (surface: MaterialSurface) => unknown,
): Promise<DrawnPages> {
  const { pageCount } = drawer
  const sessions = createPageSessions((surface) => savedPage(savedOn(surface), drawer))
  const frames = new Map<number, FrameFile>()
  const neededPages = (...others: number[]) => [...new Set([1, ...others, ...shownPages(sessions)])]

  async function prepare(page: number): Promise<void> {
    // Neither the page that is shown nor the one that comes may go meanwhile.
    drawer.retainPages(neededPages(page))
    frames.set(page, await drawer.renderPage(page))
  }

  for (const page of neededPages()) await prepare(page)
  return Object.freeze({
    id,
    pageCount,
    hiddenPages: drawer.hiddenPages,
    sessions,
    isPrepared: (page: number) => frames.has(page),
    prepare,
    frameOf: (page: number) => frames.get(page),
    keepNeeded(): void {
      const needed = neededPages()
      drawer.retainPages(needed)
      for (const page of [...frames.keys()]) if (!needed.includes(page)) frames.delete(page)
    },
    /** Speakers mostly go on to the next page: it is drawn by then. */
    drawNext(surface: MaterialSurface): void {
      const next = neighbourPage(sessions[surface].page, 1, drawer)
      if (next !== undefined) drawer.drawAhead(next)
    },
  })
}
