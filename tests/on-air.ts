import type { Page } from 'playwright-core'
import { until } from './studio.ts'

/** Puts the main output on its display. A machine that is too busy refuses after a while: then once more, as an operator would. */
export async function goOnAir(page: Page): Promise<void> {
  const air = page.locator('.efir-btn')
  await until(
    async () => {
      if ((await air.innerText()) === 'ЭФИР: ВКЛЮЧЕН') return true
      if (await air.isEnabled()) await air.click()
      await page.locator('.efir-btn:enabled').waitFor({ timeout: 60_000 })
      return false
    },
    { limit: 150_000, what: 'Going on air' },
  )
}
