import { unescape } from 'node:querystring'
import type { Protocol } from 'devtools-protocol'
import type { HostedWindow } from '../browser/browser-host.ts'
import type { ProtocolSession } from '../browser/protocol.ts'
import { SYSTEM_LANGUAGE } from './visitor-rules.ts'
import { closeQuestions, PAGE_REPORT, watchPage } from './watch-page.ts'

/** Answers for the operator all that a page would ask: the browser's own questions would stand over the page. */
export function createVisitorGuard({ sessionOf }: HostedWindow) {
  /** Name and password that came with the address. */
  let login: { readonly origin: string; readonly answer: Protocol.Fetch.AuthChallengeResponse } | undefined

  /** What holds for the page and for each frame of another site, which the browser takes for a page of its own. */
  async function guard(part: ProtocolSession): Promise<void> {
    part.on('Target.attachedToTarget', ({ sessionId }) => {
      const frame = sessionOf(sessionId)
      frame.on('Fetch.requestPaused', ({ requestId }) => {
        frame.send('Fetch.continueRequest', { requestId }).catch(() => undefined)
      })
      guard(frame).catch(() => undefined)
    })
    /** Requests that have got name and password: the browser would ask again and again for wrong ones. */
    const answered = new Set<string>()
    part.on('Fetch.authRequired', ({ requestId, authChallenge }) => {
      const answer = login?.origin === authChallenge.origin && !answered.has(requestId) ? login.answer : undefined
      answered.add(requestId)
      const authChallengeResponse = answer ?? ({ response: 'CancelAuth' } as const)
      part.send('Fetch.continueWithAuth', { requestId, authChallengeResponse }).catch(() => undefined)
    })
    // No page stays because it wants to. Nobody waits for an answer to anything else.
    part.on('Page.javascriptDialogOpening', ({ type }) => {
      part.send('Page.handleJavaScriptDialog', { accept: type === 'beforeunload' }).catch(() => undefined)
    })
    // Refused where another page of the same process has it already.
    part.send('Emulation.setLocaleOverride', { locale: SYSTEM_LANGUAGE }).catch(() => undefined)
    const { name, executionContextName: worldName } = PAGE_REPORT
    await Promise.all([
      part.send('Page.enable'),
      // Whoever asks for a file is told that nothing was chosen.
      part.send('Page.setInterceptFileChooserDialog', { enabled: true, cancel: true }),
      // The browser tells of the question for name and password only where every request was let pass.
      part.send('Fetch.enable', { handleAuthRequests: true }),
      part.send('Page.addScriptToEvaluateOnNewDocument', { source: `(${watchPage.toString()})('${name}')`, worldName }),
      part.send('Page.addScriptToEvaluateOnNewDocument', { source: `(${closeQuestions.toString()})()` }),
      part.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        // All of these stand still at their start, and would do so for ever if nobody heard of them.
        filter: ['iframe', 'worker', 'worklet'].map((type) => ({ type })),
      }),
      part.send('Runtime.runIfWaitingForDebugger'),
    ])
  }

  return Object.freeze({
    guard,
    /** With them in its own address a page can't fetch anything from its server: a scoreboard would stay without its score. */
    withoutLogin(address: string): string {
      login = undefined
      if (!URL.canParse(address)) return address
      const url = new URL(address)
      const { origin, username, password } = url
      if (username + password === '') return address
      login = { origin, answer: { response: 'ProvideCredentials', username: unescape(username), password: unescape(password) } }
      url.username = url.password = ''
      return url.href
    },
  })
}
