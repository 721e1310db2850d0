/** A port as the browser tells of it. */
export interface NamedPort {
  readonly id: string
  readonly name?: string | null
  readonly manufacturer?: string | null
}

const plain = (text: string | null | undefined) => (text ?? '').trim().toLowerCase()

/** The name that the input and the output of a device have in common. */
export const normalizedPortName = ({ name }: Pick<NamedPort, 'name'>): string =>
  plain(name)
    .replace(/\s+(?:midi\s+)?(?:input|output|in|out)$/, '')
    .trim()

/** The same for all ports of one device, and for its twins. */
export const portGroup = (port: NamedPort): string => `${plain(port.manufacturer)}::${normalizedPortName(port) || 'device'}`

export const stableMidiIdentity = (port: NamedPort): string =>
  `midi:${encodeURIComponent(portGroup(port))}:${encodeURIComponent(port.id)}`

export function legacyMidiIdentity(port: NamedPort): string {
  const name = normalizedPortName(port)
    .replace(/\s+(?:control|notes)$/, '')
    .trim()
  return `midi:${encodeURIComponent(`${plain(port.manufacturer)}::${name || 'device'}`)}`
}

/** Maker and name of a device that nothing but its identity is left of. */
export function deviceOfIdentity(identity: string): { readonly manufacturer: string; readonly name: string } | undefined {
  const [, group] = /^midi:([^:]*):/.exec(identity) ?? []
  if (group === undefined) return undefined
  try {
    const text = decodeURIComponent(group)
    const at = text.indexOf('::')
    return at < 0 ? undefined : { manufacturer: text.slice(0, at), name: text.slice(at + 2) }
  } catch {
    return undefined
  }
}
