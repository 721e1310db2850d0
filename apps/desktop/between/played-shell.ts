import { errorMessage } from '#contracts/core/coded-error.ts'
import { NO_CAPABILITIES } from '#platform/capabilities.ts'
import { createNotices } from '#platform/notices.ts'
import type { PageLink } from '#platform/page/page-link.ts'
import type { Channels, Page, Sender, Shell, StudioWindow, UtilityProcess, WindowOptions } from '#platform/shell.ts'
import { createPipe } from './played-sound.ts'

/** Words arrive in their order, each as a copy and after a while. */
function createRoad(delay: () => number) {
  const words: (() => void)[] = []
  let due = 0
  return (deliver: () => void): void => {
    words.push(deliver)
    due = Math.max(due, performance.now() + delay())
    setTimeout(() => words.shift()?.(), due - performance.now())
  }
}

const CAPABILITIES = { ...NO_CAPABILITIES, nativeFrames: true, applicationAudio: true }
const SCREEN = { x: 0, y: 0, width: 1920, height: 1080 }
const DISPLAYS = [1, 2, 3].map((id) => {
  const bounds = { ...SCREEN, x: id * 1920 }
  return {
    id,
    label: `Display ${id}`,
    size: bounds,
    bounds,
    workArea: bounds,
    primary: false,
    scaleFactor: 1,
    rotation: 0,
    internal: false,
  }
})

/** A desktop that nobody sees, with the way between the studio and the operator's page. `delay` says how long a word is on it. */
export function createPlayedShell(delay: () => number, fork: () => UtilityProcess) {
  const handlers = new Map<string, Parameters<Channels['handle']>[1]>()
  const heard = createNotices<Record<string, (sender: Sender, payload: unknown) => void>>()
  const told = createNotices<Record<string, Parameters<PageLink['on']>[1]>>()
  const [toPage, toStudio] = [createRoad(delay), createRoad(delay)]
  let pages = 0

  function createWindow(
    hear: (page: Page, channel: string, payload: unknown, ports: readonly MessagePort[]) => void,
  ): StudioWindow {
    const notices = createNotices<Record<string, () => void>>()
    let isDestroyed = false
    const page: Partial<Page> = {
      id: (pages += 1),
      load: async () => {},
      send: (channel, payload, ports = []) => hear(page as Page, channel, payload, ports as readonly unknown[] as MessagePort[]),
      isDestroyed: () => isDestroyed,
      isCrashed: () => false,
      on: () => () => {},
    }
    const window: Partial<StudioWindow> = {
      page: page as Page,
      on: notices.on as StudioWindow['on'],
      bounds: () => SCREEN,
      mediaSourceId: () => '',
      isVisible: () => true,
      isDestroyed: () => isDestroyed,
      destroy() {
        isDestroyed = true
        notices.emit('closed')
      },
    }
    return window as StudioWindow
  }

  const operatorWindow = createWindow((_, channel, payload, ports) => {
    const copy = structuredClone(payload)
    toPage(() => told.emit(channel, copy, ports))
  })
  const operator: Sender = { page: operatorWindow.page, mainFrame: true }

  const link: PageLink = {
    pageArguments: ['--lyr2-final-composition', '--lyr2-native-presentation'],
    environment: { capabilities: CAPABILITIES, traceFrames: false },
    invoke: (channel, ...args) =>
      new Promise((resolve, reject) => {
        const given = structuredClone(args)
        toStudio(() => {
          const answer = (async () => structuredClone(await handlers.get(channel)?.(operator, ...given)))()
          answer.then(
            (value) => toPage(() => resolve(value)),
            (error: unknown) => toPage(() => reject(new Error(errorMessage(error)))),
          )
        })
      }),
    send(channel, payload) {
      const copy = structuredClone(payload)
      toStudio(() => heard.emit(channel, operator, copy))
    },
    on: told.on,
  }

  const shell: Partial<Shell> = {
    capabilities: CAPABILITIES,
    application: { folder: (name: string) => `/${name}`, processIds: () => [] as readonly number[] } as Shell['application'],
    secrets: {
      available: async () => true,
      encrypt: async (text) => Buffer.from(text),
      decrypt: async (sealed) => Buffer.from(sealed).toString(),
    },
    channels: {
      handle(channel, handler) {
        handlers.set(channel, handler)
        return () => void handlers.delete(channel)
      },
      removeHandler: (channel) => void handlers.delete(channel),
      on: heard.on,
    },
    /** The page of an output shows at once what it is told to. */
    createWindow: ({ page: kind }: WindowOptions) =>
      createWindow((page, channel, payload) => {
        if (kind === 'output' && channel === 'lyr2:output:presentation')
          toStudio(() =>
            heard.emit('lyr2:output:presented', { page, mainFrame: true }, (payload as { revision: number }).revision),
          )
      }),
    displays: { all: () => DISPLAYS, on: () => () => {} } as Partial<Shell['displays']> as Shell['displays'],
    surfaces: { removeKeyedNativeSurface: () => ({ ok: true }) } as Partial<Shell['surfaces']> as Shell['surfaces'],
    schemes: {} as Shell['schemes'],
    processes: { fork } as Partial<Shell['processes']> as Shell['processes'],
    createMessageChannel: createPipe,
  }
  return { shell: shell as Shell, operatorWindow, link }
}
