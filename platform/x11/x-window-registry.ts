import { existsSync } from 'node:fs'
import type { DesktopWindow, WindowRegistry } from '#contracts/capture/desktop-windows.ts'
import { AS_TOOL, windowManagerOf } from './tell-window-manager.ts'
import { CAPTURED_WINDOW } from './x-box.ts'
import { findExtension, words, type XConnection } from './x-connection.ts'
import { createXProperties } from './x-properties.ts'

const GET_WINDOW_ATTRIBUTES = 3
const MAP_WINDOW = 8
const ICONIC = 3
const VIEWABLE = 2
const ALL_DESKTOPS = 0xffffffff

/** Asks for the process behind a window, whether or not its program tells it. */
const QUERY_CLIENT_IDS = 4
const PROCESS_ID = 2

const text = (value: Buffer): string => value.toString('utf8').replaceAll('\0', '')

/** The windows of all programs on a screen. */
export async function openXWindowRegistry(x: XConnection): Promise<WindowRegistry> {
  const properties = createXProperties(x)
  const { atom, readProperty, readNumbers } = properties
  const tellManager = windowManagerOf(x, properties)
  const resources = await findExtension(x, 'X-Resource')

  const stateAtoms = await Promise.all(['_NET_WM_STATE_HIDDEN', '_NET_WM_STATE_SKIP_TASKBAR'].map(atom))
  const [hidden = 0, offTaskbar = 0] = stateAtoms
  const ordinaryTypes = await Promise.all(['_NET_WM_WINDOW_TYPE_NORMAL', '_NET_WM_WINDOW_TYPE_DIALOG'].map(atom))

  async function processOf(window: number): Promise<number> {
    const [told] = await readNumbers(window, '_NET_WM_PID')
    if (told !== undefined || !resources) return told ?? 0
    const answer = await x.ask(resources.opcode, QUERY_CLIENT_IDS, words(1, window, PROCESS_ID))
    return answer.readUInt32LE(8) > 0 && answer.length >= 48 ? answer.readUInt32LE(44) : 0
  }

  async function titleOf(window: number): Promise<string> {
    return text(await readProperty(window, '_NET_WM_NAME')) || text(await readProperty(window, 'WM_NAME'))
  }

  async function describe(windowId: number): Promise<DesktopWindow> {
    const [title, names, pid, [state], states, [type], attributes] = await Promise.all([
      titleOf(windowId),
      readProperty(windowId, 'WM_CLASS'),
      processOf(windowId),
      readNumbers(windowId, 'WM_STATE'),
      readNumbers(windowId, '_NET_WM_STATE'),
      readNumbers(windowId, '_NET_WM_WINDOW_TYPE'),
      x.ask(GET_WINDOW_ATTRIBUTES, 0, words(windowId)),
    ])
    const [instance = '', name = instance] = names.toString('utf8').split('\0')
    return {
      windowId,
      pid,
      title,
      ownerName: name,
      bundleId: name,
      onScreen: state !== ICONIC && !states.includes(hidden),
      isPainted: attributes[26] === VIEWABLE,
      regularApplication: !states.includes(offTaskbar) && (type === undefined || ordinaryTypes.includes(type)),
    }
  }

  /** A browser of the studio offers its pages alone, which are painted on while it is minimised. */
  async function describeCaptured(id: number): Promise<DesktopWindow> {
    const [window, [captured]] = await Promise.all([describe(id), readNumbers(id, CAPTURED_WINDOW)])
    return captured === undefined ? window : { ...window, windowId: captured, onScreen: true, isPainted: true }
  }

  async function listWindows(): Promise<readonly DesktopWindow[]> {
    const ids = await readNumbers(x.root, '_NET_CLIENT_LIST')
    // A window may close while it is looked at.
    const described = await Promise.all(ids.map((id) => describeCaptured(id).catch(() => undefined)))
    return described.filter((window) => window !== undefined)
  }

  /** What stands on another desktop is not painted either. */
  async function bringToDesktop(windowId: number): Promise<void> {
    const [[current], [own]] = await Promise.all([
      readNumbers(x.root, '_NET_CURRENT_DESKTOP'),
      readNumbers(windowId, '_NET_WM_DESKTOP'),
    ])
    if (current === undefined || own === undefined || own === current || own === ALL_DESKTOPS) return
    await tellManager(windowId, '_NET_WM_DESKTOP', current, AS_TOOL)
  }

  return Object.freeze({
    listWindows,
    async windowOwner(windowId: number) {
      const { pid, bundleId, ownerName } = (await describe(windowId).catch(() => undefined)) ?? {}
      // A program on another machine tells the number that it has there.
      return pid && existsSync(`/proc/${pid}`) ? { pid, bundleId: bundleId ?? '', name: ownerName ?? '' } : undefined
    },
    async keepWindowVisible(windowId: number) {
      const isThere = (await readNumbers(x.root, '_NET_CLIENT_LIST')).includes(windowId)
      if (!isThere) return { ok: false, reason: 'WINDOW_GONE', minimizedStatus: '' } as const
      await bringToDesktop(windowId)
      // The window manager takes this for the wish to have it back.
      x.send(MAP_WINDOW, 0, words(windowId))
      return { ok: true } as const
    },
    // Windows are painted here as soon as they are back, whoever stands in front.
    activateApplication: async (pid: number) => (await listWindows()).some((window) => window.pid === pid),
  } satisfies WindowRegistry)
}
