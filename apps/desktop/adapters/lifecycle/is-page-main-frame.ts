import type { Sender, StudioWindow } from '#platform/shell.ts'

/** Whether a message comes from this window's page and from its main frame, not from a frame or window of others. */
export function isPageMainFrame(sender: Sender, window: StudioWindow | undefined): boolean {
  return window !== undefined && !window.isDestroyed() && sender.page === window.page && sender.mainFrame
}
