import type { Readable, Writable } from 'node:stream'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events
type Unsubscribe = () => void

/** One conversation with the browser: with all of it, or with one of its pages. */
export interface ProtocolSession {
  readonly id: string | undefined
  /** Rejects when the browser refuses the command or goes away before it answers. */
  send<Method extends keyof Commands>(
    method: Method,
    ...parameters: Commands[Method]['paramsType']
  ): Promise<Commands[Method]['returnType']>
  on<Name extends keyof Events>(name: Name, listener: (event: Events[Name][0]) => void): Unsubscribe
}

export interface ProtocolConnection {
  readonly browser: ProtocolSession
  session(id: string): ProtocolSession
  /** Forgets a page's conversation; its open commands fail. */
  drop(id: string): void
  /** Whether the browser still hears. */
  isOpen(): boolean
  dispose(): void
}

interface PendingCommand {
  readonly sessionId: string | undefined
  readonly method: string
  readonly resolve: (result: never) => void
  readonly reject: (error: Error) => void
}

interface Incoming {
  readonly id?: number
  readonly sessionId?: string
  readonly method?: string
  readonly params?: unknown
  readonly result?: unknown
  readonly error?: { readonly message: string }
}

/** Speaks the browser's debugging protocol over its pipe: JSON messages, each closed by a zero byte. */
export function connectProtocol(input: Readable, output: Writable): ProtocolConnection {
  const pending = new Map<number, PendingCommand>()
  const listeners = new Map<string, Set<(event: never) => void>>()
  const parts: Buffer[] = []
  let nextId = 1
  let open = true

  const listenerKey = (sessionId: string | undefined, name: string) => `${sessionId ?? ''} ${name}`

  function openSession(sessionId: string | undefined): ProtocolSession {
    return {
      id: sessionId,
      send(method, ...[params]) {
        if (!open) return Promise.reject(new Error(`${method}: the browser is gone`))
        const id = nextId++
        return new Promise((resolve, reject) => {
          pending.set(id, { sessionId, method, resolve, reject })
          output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
        })
      },
      on(name, listener) {
        const key = listenerKey(sessionId, name)
        const set = listeners.get(key) ?? new Set()
        listeners.set(key, set.add(listener))
        return () => {
          set.delete(listener)
          if (set.size === 0 && listeners.get(key) === set) listeners.delete(key)
        }
      },
    }
  }

  function failPending(belongs: (command: PendingCommand) => boolean, reason: string): void {
    for (const [id, command] of pending) {
      if (!belongs(command)) continue
      pending.delete(id)
      command.reject(new Error(`${command.method}: ${reason}`))
    }
  }

  function receive(text: string): void {
    const message = JSON.parse(text) as Incoming
    if (message.id !== undefined) {
      const command = pending.get(message.id)
      if (command === undefined) return
      pending.delete(message.id)
      if (message.error) command.reject(new Error(`${command.method}: ${message.error.message}`))
      else command.resolve(message.result as never)
      return
    }
    const set = listeners.get(listenerKey(message.sessionId, message.method ?? ''))
    if (set) for (const listener of Array.from(set)) listener(message.params as never)
  }

  function onData(chunk: Buffer): void {
    let start = 0
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      parts.push(chunk.subarray(start, end))
      const text = Buffer.concat(parts).toString('utf8')
      parts.length = 0
      start = end + 1
      receive(text)
    }
    if (start < chunk.length) parts.push(chunk.subarray(start))
  }

  function dispose(): void {
    if (!open) return
    open = false
    failPending(() => true, 'the browser is gone')
    listeners.clear()
    input.destroy()
    output.destroy()
  }

  input.on('data', onData)
  input.on('close', dispose)
  input.on('error', dispose)
  output.on('error', dispose)

  return {
    browser: openSession(undefined),
    session: openSession,
    drop(id) {
      failPending((command) => command.sessionId === id, 'the page is gone')
      for (const key of listeners.keys()) if (key.startsWith(`${id} `)) listeners.delete(key)
    },
    isOpen: () => open,
    dispose,
  }
}
