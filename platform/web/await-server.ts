import type { HostedWindow } from '../browser/browser-host.ts'
import type { PageJourney } from './page-journey.ts'

/** The browser itself tries ever more seldom to reach a server that was away, at last twice an hour. */
const RETRY_PAUSE = 10_000
/** What a gateway answers when the server behind it is away. */
const AWAY = [502, 503, 504]
/**
 * Whoever typed the address has read by then what the browser says of it: for the audience it turns black. Its warnings of doubtful
 * servers are of another kind, and wait for the operator.
 */
const HIDE_WORDS = `document.body.classList.contains('neterror') &&
  ((document.documentElement.style.background = 'black'), (document.body.hidden = true))`

/**
 * Keeps a page that loads anew to be seen as it was while its server is away, and asks for it until it is back: many ask for
 * themselves only once, and the audience has no use for the browser's words.
 */
export function awaitServer({ session, targetId }: HostedWindow, { place, isAwaited }: PageJourney): void {
  let retry: ReturnType<typeof setTimeout> | undefined

  function trySoon(): void {
    clearTimeout(retry)
    retry = setTimeout(() => void askAgain().catch(() => undefined), RETRY_PAUSE)
  }

  async function askAgain(): Promise<void> {
    const isAway = async () => (await session.send('Runtime.evaluate', { expression: HIDE_WORDS })).result.value === true
    if ((place().isReached || (await isAway())) && !isAwaited()) await session.send('Page.reload')
  }

  session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.parentId !== undefined) return
    clearTimeout(retry)
    if (frame.unreachableUrl !== undefined) trySoon()
  })
  session.on('Fetch.requestPaused', ({ requestId, frameId, resourceType, request, responseErrorReason, responseStatusCode }) => {
    if (responseErrorReason !== undefined || AWAY.includes(responseStatusCode ?? 0)) {
      session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }).catch(() => undefined)
      return trySoon()
    }
    const isPage = frameId === targetId && resourceType === 'Document'
    // Whatever is on its way now comes first.
    if (isPage) clearTimeout(retry)
    const isAgain = isPage && !isAwaited() && request.url === place().address.split('#')[0]
    const interceptResponse = isAgain && responseStatusCode === undefined
    session.send('Fetch.continueRequest', { requestId, ...(interceptResponse && { interceptResponse }) }).catch(() => undefined)
  })
}
