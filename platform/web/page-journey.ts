import { EventEmitter, once } from 'node:events'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import type { HostedWindow } from '../browser/browser-host.ts'

/** Whoever does not answer for so long hangs, or waits for an answer himself. */
const ANSWER_LIMIT = 2_000
const isInTime = async (...signs: Promise<unknown>[]) => (await Promise.race([...signs, sleep(ANSWER_LIMIT, false)])) !== false
/** Some pages never stop loading, and are there all the same. */
const LOAD_LIMIT = 5_000
const LOADED = `performance.timing.loadEventStart > 0 || new Promise((done) => addEventListener('load', done))`
/** A page that crashes again so soon would do it for ever. */
const CRASH_PAUSE = 10_000

type Answer = Partial<Protocol.Page.NavigateResponse> | void
/** Unless the server sent a file, or nothing, or the browser was told to stop. */
const bringsPage = (answer: Answer) => answer?.loaderId !== undefined && answer.errorText !== 'net::ERR_ABORTED'

/**
 * The way from one page to the next. The one before stays to be seen until the next one is there, however slow its server is; only
 * where it hangs, and would hold up the next one, it is ended.
 */
export function createPageJourney({ session, targetId, mark }: HostedWindow, changed: () => void) {
  const moves = new EventEmitter<{ request: []; arrival: []; end: []; rest: [] }>().setMaxListeners(0)
  /** What is to be seen: a page, or the browser's word that it can't be reached. */
  let place = { address: '', isReached: false }
  /** What the operator asked for last, with the address as long as he waits for it. Whatever was on its way gives way to it. */
  let newest: { awaited?: string | undefined } | undefined
  /** A server has not answered yet. Until then no page answers anything. */
  let isAsking = false
  let crashedAt = -Infinity

  function stand(address: string, isReached: boolean): void {
    const isNew = address !== place.address
    place = { address, isReached }
    if (isNew) changed()
  }
  session.on('Fetch.requestPaused', ({ frameId, resourceType, responseErrorReason, responseStatusCode }) => {
    if (frameId !== targetId || resourceType !== 'Document') return
    isAsking = !responseErrorReason && !responseStatusCode
    moves.emit('request')
  })
  session.on('Page.frameNavigated', ({ frame: { parentId, unreachableUrl, url, urlFragment = '' } }) => {
    // A new window shows an empty page, which bears its mark.
    if (parentId !== undefined || url.includes(mark)) return
    isAsking = false
    // Instead of a page that can't be reached the browser shows its own: a mistyped address stays there to be mended.
    stand(unreachableUrl ?? url + urlFragment, unreachableUrl === undefined)
    moves.emit('arrival')
  })
  session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
    if (frameId === targetId) stand(url, place.isReached)
  })
  session.on('Inspector.targetCrashed', () => {
    if (performance.now() - crashedAt > CRASH_PAUSE) session.send('Page.reload').catch(() => undefined)
    crashedAt = performance.now()
    moves.emit('end')
  })

  /** Resolves with whether the page hung, was ended, and nobody has asked for something else since. */
  async function endHanging(own: typeof newest): Promise<boolean> {
    // An empty window holds up nothing, however busy the machine is.
    if (place.address === '') return false
    const answer = session.send('Runtime.evaluate', { expression: '0' }).catch(() => undefined)
    if ((await isInTime(answer, once(moves, 'arrival'))) || own !== newest) return false
    // Nobody wants this one back.
    crashedAt = performance.now()
    // The browser ends no page that is going elsewhere.
    session.send('Page.stopLoading').catch(() => undefined)
    const refusal = session.send('Page.crash').catch(() => undefined)
    await isInTime(once(moves, 'end'), refusal)
    return own === newest
  }

  /** Has the browser go elsewhere, or load anew, and resolves when the page is there, or the browser's word instead. */
  async function go(ask: () => Promise<Answer>, awaited?: string): Promise<Answer> {
    if (isAsking || newest?.awaited) session.send('Page.stopLoading').catch(() => undefined)
    const own = (newest = { awaited })
    const rest = once(moves, 'rest')
    await endHanging(own)
    const [request, arrival] = [once(moves, 'request'), once(moves, 'arrival')]
    try {
      if (own !== newest) return
      let asked = ask()
      // Some begin to hang just as they are left: before the next server is asked, or once it has answered. Between the two the page
      // before stays to be seen, however long the server takes.
      const isLeft = (await isInTime(request, asked)) && (!bringsPage(await asked) || (await isInTime(arrival)))
      if (!isLeft && (await endHanging(own))) asked = ask()
      const answer = await asked
      if (bringsPage(answer)) await Promise.race([arrival, rest])
      if (own === newest) return answer
    } finally {
      own.awaited = undefined
      // Whoever waits for a page that gave way to another one waits for that, or until it is known to bring none.
      if (own === newest) moves.emit('rest')
      await rest
    }
  }

  const open = (url: string) => go(() => session.send('Page.navigate', { url }), url)

  async function load(url: string, tellArrival?: () => void): Promise<void> {
    const answer = await open(url)
    tellArrival?.()
    // Some lead elsewhere before they have loaded.
    const loaded = session.send('Runtime.evaluate', { expression: LOADED, awaitPromise: true }).catch(() => sleep(LOAD_LIMIT))
    await Promise.race([loaded, sleep(LOAD_LIMIT)])
    if (answer?.errorText) throw new Error(answer.errorText)
  }

  return Object.freeze({
    place: () => place,
    isAwaited: () => newest?.awaited !== undefined,
    load(url: string, tellArrival?: () => void): Promise<void> {
      const isFirst = newest === undefined
      const loading = load(url, tellArrival)
      // There is no way back to the empty page before the first one.
      return isFirst ? loading.finally(() => session.send('Page.resetNavigationHistory').catch(() => undefined)) : loading
    },
    async travel(steps: number): Promise<void> {
      const { currentIndex, entries } = await session.send('Page.getNavigationHistory')
      const entry = entries[currentIndex + steps]
      if (entry) await go(() => session.send('Page.navigateToHistoryEntry', { entryId: entry.id }))
    },
    async reload(): Promise<void> {
      // Whoever waits for a page means that one, and not the one that is still to be seen. Where it can't be reached, he reads why.
      const missing = newest?.awaited ?? (place.isReached ? undefined : place.address)
      await (missing === undefined ? go(() => session.send('Page.reload')) : open(missing))
    },
  })
}

export type PageJourney = ReturnType<typeof createPageJourney>
