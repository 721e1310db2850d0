import type { Page } from 'playwright-core'

/** Drags files from outside the studio onto the cards. */
export async function dropFiles(page: Page, files: readonly string[]): Promise<void> {
  // What can be seen of the cards, however far they are scrolled.
  const field = await page.locator('.materials-card-field').boundingBox()
  const session = await page.context().newCDPSession(page)
  const place = { x: (field?.x ?? 0) + 60, y: (field?.y ?? 0) + 60 }
  const data = { items: [], files: [...files], dragOperationsMask: 1 }
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await session.send('Input.dispatchDragEvent', { type, ...place, data })
  }
}
