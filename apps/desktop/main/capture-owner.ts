import type { CaptureSource } from '#contracts/capture/capture-source.ts'
import { windowNumberOf, type WindowOwner } from '#contracts/capture/desktop-windows.ts'
import type { Root } from './root.ts'

/** The number of the window that a capture shows now, 0 while there is none. */
export async function findWindow(root: Root, source: CaptureSource): Promise<number> {
  const { captureId, browserSlot, windowIdentity } = source
  const browsers = root.find('managedBrowsers')
  if (browserSlot) return windowNumberOf(browsers?.source(browsers.slotOf(source))?.id ?? '')
  const bound = await root.find('captureCatalog')?.resolveBinding({ captureId, windowIdentity })
  return windowNumberOf(bound?.id ?? '')
}

/** Whose sound belongs to a captured window. Nothing while there is none. */
export async function findOwner(root: Root, source: CaptureSource): Promise<WindowOwner | undefined> {
  const windows = root.shell.sources?.windows
  const bundleId = source.windowIdentity?.bundleId
  const known = source.browserSlot ? undefined : await windows?.windowOwner(windowNumberOf(source.captureId))
  // A program that was closed comes back in another window, and a stranger may have got the number of its last one.
  if (known && (!bundleId || known.bundleId === bundleId)) return known
  return windows?.windowOwner(await findWindow(root, source))
}
