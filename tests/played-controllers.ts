import { chromium } from 'playwright-core'
import type { Studio } from './studio.ts'

export interface ControllerDesk {
  /** `id`: the browser's own, which changes with the socket. */
  plug(id: string, name: string): void
  unplug(id: string): void
  /** Messages as they come from the controller, so many milliseconds apart. */
  say(id: string, messages: readonly (readonly number[])[], pause?: number): Promise<void>
  /** What the controller was told since the last time. */
  heard(id: string): readonly (readonly number[])[]
}

type Desk = typeof globalThis & { readonly controllers: ControllerDesk }

/** Runs in the page before it starts, in place of what the browser knows of controllers. */
function installControllers(): void {
  class Port extends EventTarget {
    state = 'connected'
    sent: number[][] = []
    readonly manufacturer = 'AKAI professional'
    readonly id: string
    readonly name: string
    readonly type: string
    constructor(id: string, name: string, type: string) {
      super()
      this.id = id
      this.name = name
      this.type = type
    }
    async open() {}
    async close() {}
    send(bytes: Iterable<number>) {
      this.sent.push([...bytes])
    }
  }
  const inputs = new Map<string, Port>()
  const outputs = new Map<string, Port>()
  const access = Object.assign(new EventTarget(), { inputs, outputs })
  const changed = () => void access.dispatchEvent(new Event('statechange'))
  const desk: ControllerDesk = {
    plug(id, name) {
      const ports = [inputs.get(id) ?? new Port(id, name, 'input'), outputs.get(id) ?? new Port(id, name, 'output')] as const
      for (const port of ports) port.state = 'connected'
      inputs.set(id, ports[0])
      outputs.set(id, ports[1])
      changed()
    },
    unplug(id) {
      for (const port of [inputs.get(id), outputs.get(id)]) if (port) port.state = 'disconnected'
      changed()
    },
    async say(id, messages, pause = 0) {
      const start = performance.now()
      for (const [index, message] of messages.entries()) {
        while (performance.now() < start + index * pause) await new Promise((resolve) => setTimeout(resolve))
        const event = Object.assign(new Event('midimessage'), { data: Uint8Array.from(message) })
        inputs.get(id)?.dispatchEvent(event)
      }
    },
    heard: (id) => outputs.get(id)?.sent.splice(0) ?? [],
  }
  Object.assign(globalThis, { controllers: desk })
  Object.defineProperty(navigator, 'requestMIDIAccess', { value: async () => access })
}

/** Gives the operator's page controllers of our own. It asks for them when it starts: so it has to start once more. */
export async function playControllers(studio: Studio) {
  const port = studio.process.spawnargs.join(' ').match(/remote-debugging-port=(\d+)/)?.[1]
  // A connection of its own: the script goes with it.
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  const pages = browser.contexts().flatMap((context) => context.pages())
  const before = pages.find((one) => one.url().includes('/operator/'))
  if (!before) throw new Error("The operator's page is not there")
  const session = await before.context().newCDPSession(before)
  await session.send('Page.enable')
  await session.send('Page.addScriptToEvaluateOnNewDocument', { source: `(${installControllers.toString()})()` })
  await session.send('Page.crash').catch(() => undefined)
  const page = await studio.reconnect()
  const desk = <Name extends keyof ControllerDesk>(
    name: Name,
    ...values: Parameters<ControllerDesk[Name]>
  ): Promise<Awaited<ReturnType<ControllerDesk[Name]>>> =>
    page.evaluate(([action, given]) => (globalThis as Desk).controllers[action as 'heard'](...(given as [string])) as never, [
      name,
      values,
    ] as const)
  return { page, desk }
}
