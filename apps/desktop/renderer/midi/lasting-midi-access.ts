/** The port that every Linux has and nobody plugged in. */
const THROUGH = /^midi through/i

/**
 * Linux puts the name of the card before that of its port and cuts off the end: "APC mini mk2 APC mini mk2 Contro". Devices whose
 * ports have no names of their own are called "NAME MIDI 1".
 */
export function plainPortName(name: string): string {
  const plain = name.replace(/^(.{3,}?) \1(?= |$)/, '$1').replace(/ MIDI 1$/, '')
  return plain.replace(/ Contro$/, ' Control')
}

/** The browser's ports under names and ids that stay the same, whatever socket and order they were plugged in. */
export function createLastingMidiAccess(request: (options: MIDIOptions) => Promise<MIDIAccess>) {
  const ids = new Map<string, string>()

  /** Twins get numbers, in the order in which they come; each keeps its own as long as the browser runs. */
  function idOf({ id, name, manufacturer, type }: MIDIPort): string {
    const known = ids.get(id)
    if (known !== undefined) return known
    const base = [manufacturer, plainPortName(name ?? ''), type].join('/')
    const taken = new Set(ids.values())
    let lasting = base
    for (let number = 2; taken.has(lasting); number++) lasting = `${base}/${number}`
    ids.set(id, lasting)
    return lasting
  }

  function wrap<Port extends MIDIPort>(port: Port): Port {
    const names: Readonly<Record<string, unknown>> = { id: idOf(port), name: plainPortName(port.name ?? '') }
    return new Proxy(port, {
      get(target, key) {
        if (typeof key === 'string' && Object.hasOwn(names, key)) return names[key]
        const value: unknown = Reflect.get(target, key, target)
        return typeof value === 'function' ? value.bind(target) : value
      },
    })
  }

  const wrapped = new WeakMap<MIDIPort, MIDIPort>()
  function wrapOnce<Port extends MIDIPort>(port: Port): Port {
    const known = wrapped.get(port) ?? wrap(port)
    wrapped.set(port, known)
    return known as Port
  }

  function listPorts<Port extends MIDIPort>(ports: { values(): Iterable<Port> }): ReadonlyMap<string, Port> {
    const own = [...ports.values()].filter(({ name }) => !THROUGH.test(name ?? ''))
    return new Map(own.map((port) => [port.id, wrapOnce(port)]))
  }

  return async function requestMidiAccess(options: MIDIOptions): Promise<MIDIAccess> {
    try {
      const access = await request(options)
      return new Proxy(access, {
        get(target, key) {
          if (key === 'inputs' || key === 'outputs') return listPorts<MIDIPort>(target[key] as never)
          const value: unknown = Reflect.get(target, key, target)
          return typeof value === 'function' ? value.bind(target) : value
        },
      })
    } catch (error) {
      // So the browser says that this user may not open the sequencer.
      if (error instanceof DOMException && error.name === 'InvalidStateError')
        throw new DOMException(error.message, 'NotAllowedError')
      throw error
    }
  }
}
