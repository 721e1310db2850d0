import type { Page } from 'playwright-core'

/** Drags files from outside the studio onto the cards. */
export async function dropFiles(page: Page, files: readonly string[]): Promise<void> {
  const tray = await page.locator('.media-tray').boundingBox()
  const session = await page.context().newCDPSession(page)
  const place = { x: (tray?.x ?? 0) + 60, y: (tray?.y ?? 0) + 60 }
  const data = { items: [], files: [...files], dragOperationsMask: 1 }
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await session.send('Input.dispatchDragEvent', { type, ...place, data })
  }
}
