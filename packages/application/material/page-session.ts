import { createMaterialSurfaceStates, type MaterialSurface } from '#contracts/presentation/material-surfaces.ts'

/** What one surface shows of a material with pages. */
export interface PageSession {
  /** From 1. */
  page: number
  /** What it is turning to: quick fingers go on from there. */
  wantedPage: number | undefined
  /** Looked at while the operator searches; shown instead of the page. */
  scrubPage: number | undefined
  /** Shown again should the turn fail that is under way. */
  fallback: readonly number[]
  playing: boolean
  timer: ReturnType<typeof setTimeout> | undefined
  /** Rises whenever the show starts, stops or begins to wait anew: what an older timer began then ends without effect. */
  generation: number
  /** Rises with every selection: the latest wins. */
  selection: number
  /** Settles with the page that is being made ready. */
  preparation: Promise<unknown> | undefined
  /** What a random show has yet to turn to before it begins again. */
  shuffled: readonly number[] | undefined
}

export type PageSessions = Readonly<Record<MaterialSurface, PageSession>>

export const createPageSessions = (pageOf: (surface: MaterialSurface) => number = () => 1): PageSessions =>
  createMaterialSurfaceStates((surface) => ({
    page: pageOf(surface),
    wantedPage: undefined,
    scrubPage: undefined,
    fallback: [],
    playing: false,
    timer: undefined,
    generation: 0,
    selection: 0,
    preparation: undefined,
    shuffled: undefined,
  }))

export const shownPage = ({ page, scrubPage }: PageSession): number => scrubPage ?? page

/** How the shown page comes: one that is only looked at appears at once. */
export const turnSettings = <Settings extends object>({ scrubPage }: PageSession, settings: Settings) =>
  scrubPage === undefined ? settings : { ...settings, transitionType: 'cut', transitionDurationMs: 0 }

/** Every page that some surface shows, or may have to show again. */
export const shownPages = (sessions: PageSessions): ReadonlySet<number> =>
  new Set(Object.values(sessions).flatMap(({ page, scrubPage = page, fallback }) => [page, scrubPage, ...fallback]))

export function stopPageSession(session: PageSession): void {
  session.playing = false
  session.generation += 1
  clearTimeout(session.timer)
}

export interface PageOrder {
  readonly loop: boolean
  readonly shuffle: boolean
}

/** The next page in this direction that is not hidden; nothing when there is none. */
export function neighbourPage(
  from: number,
  step: 1 | -1,
  { pageCount, hiddenPages }: { readonly pageCount: number; readonly hiddenPages?: ReadonlySet<number> | undefined },
): number | undefined {
  for (let page = from + step; page >= 1 && page <= pageCount; page += step) if (!hiddenPages?.has(page)) return page
  return undefined
}

/** Where a playing show turns to, or nothing when it is over. A random one shows every page once before it repeats any. */
export function takeNextPage(
  session: PageSession,
  from: number,
  pages: Parameters<typeof neighbourPage>[2],
  { loop, shuffle }: PageOrder,
  random: () => number,
): number | undefined {
  if (!shuffle) {
    return neighbourPage(from, 1, pages) ?? (loop ? neighbourPage(0, 1, pages) : undefined)
  }
  const isOver = session.shuffled?.length === 0
  if (!session.shuffled || (isOver && loop)) session.shuffled = shufflePages(pages.pageCount, session.page, random)
  const [next, ...rest] = session.shuffled
  session.shuffled = rest
  return next
}

function shufflePages(pageCount: number, current: number, random: () => number): number[] {
  const pages = Array.from({ length: pageCount }, (_, index) => index + 1).filter((page) => page !== current)
  for (let last = pages.length - 1; last > 0; last--) {
    const other = Math.floor(random() * (last + 1))
    const [one = 0, two = 0] = [pages[last], pages[other]]
    pages[last] = two
    pages[other] = one
  }
  return pages
}
