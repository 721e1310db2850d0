/** A streaming server as a bundle names it: without its key. */
export interface BundledDestination {
  readonly id: string
  readonly enabled: boolean
  readonly endpoint: string
}

export interface StoredDestination {
  readonly id: string
  readonly endpoint: string
  readonly secretConfigured: boolean
}

export interface DestinationChange extends BundledDestination {
  /** Where the stored key belongs: it waits until that server is back. */
  readonly secretServer?: string
}

/** Scheme, host and port, as they are written: readers of odd addresses must not disagree about where a key goes. */
export const serverOf = (endpoint: string) => /^[a-z]+:\/\/[^/?#]*/i.exec(endpoint.trim())?.[0].toLowerCase()

/**
 * What a bundle changes among the stored servers. A key belongs to the server for which it was typed: a bundle from elsewhere
 * that gives its destination another one doesn't get the key, and nothing is streamed there until the operator says so.
 */
export function takeOverDestinations(
  bundled: readonly BundledDestination[],
  stored: readonly StoredDestination[],
): readonly DestinationChange[] {
  const known = new Map(stored.map((destination) => [destination.id, destination]))
  return bundled.map(({ id, enabled, endpoint }) => {
    const own = known.get(id)
    const isSafe = !own?.secretConfigured || (serverOf(own.endpoint) ?? '') === serverOf(endpoint)
    return isSafe ? { id, enabled, endpoint } : { id, enabled: false, endpoint, secretServer: serverOf(own.endpoint) ?? '' }
  })
}
