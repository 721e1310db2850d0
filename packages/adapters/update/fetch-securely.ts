import type { IncomingMessage } from 'node:http'
import { get } from 'node:https'

export interface SecureFetchOptions {
  readonly signal?: AbortSignal
  /** Called when the connection stays silent for so long. */
  readonly idle?: { readonly milliseconds: number; readonly error: () => Error }
}

const MOST_REDIRECTS = 4
const AGENT = 'LYR-Zazodo-Updater/1'

const request = (address: URL, { signal, idle }: SecureFetchOptions) =>
  new Promise<IncomingMessage>((resolve, reject) => {
    const options = { agent: false as const, headers: { 'User-Agent': AGENT }, ...(signal && { signal }) }
    let response: IncomingMessage | undefined
    const asked = get(address, options, (answer) => resolve((response = answer)))
    asked.on('error', reject)
    // Whoever reads the response hears the reason only from the response.
    if (idle) asked.setTimeout(idle.milliseconds, () => (response ?? asked).destroy(idle.error()))
  })

/** Asks over HTTPS and nothing else, wherever the way leads. */
export async function fetchSecurely(address: URL, options: SecureFetchOptions = {}): Promise<IncomingMessage> {
  let place = address
  for (let redirects = 0; ; redirects++) {
    const response = await request(place, options)
    const { statusCode = 0, headers } = response
    if (statusCode < 300 || statusCode >= 400 || !headers.location || redirects === MOST_REDIRECTS) return response
    response.resume()
    place = new URL(headers.location, place)
  }
}
