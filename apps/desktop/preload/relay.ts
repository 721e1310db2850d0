import type { PageLink } from '#platform/page/page-link.ts'

export interface Relay {
  readonly channel: string
  /** The type of the window message that the page's scripts wait for. */
  readonly type: string
  /** Only these fields of the notice travel on; without a list all of them do. */
  readonly fields?: readonly string[]
  /** "first": the notice means nothing without its port. */
  readonly ports: 'first' | 'all' | 'none'
}

/** Posts notices of the main process, with their ports, as messages to the page's own window. */
export function installRelays(link: PageLink, relays: readonly Relay[]): void {
  for (const { channel, type, fields, ports: wanted } of relays) {
    link.on(channel, (payload, ports) => {
      if (wanted === 'first' && ports.length === 0) return
      const all = Object.entries(payload ?? {})
      const content = fields ? all.filter(([name]) => fields.includes(name)) : all
      const travelling = { first: ports.slice(0, 1), all: [...ports], none: [] }[wanted]
      window.postMessage({ ...Object.fromEntries(content), type }, '*', travelling)
    })
  }
}
