import { setTimeout as sleep } from 'node:timers/promises'
import type { CommandEnvelope } from '#contracts/core/envelopes.ts'
import type { Studio } from '../../tests/studio.ts'

/** Who takes commands for materials that turn pages. */
export type PagedCommands = 'pdfCommands' | 'presentationCommands'

export function command(type: string, payload: object) {
  const commandId = crypto.randomUUID()
  return { type, payload, commandId, correlationId: commandId, createdAt: 'now' }
}

type Command = CommandEnvelope & ReturnType<typeof command>

const median = (values: readonly number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN

/** Takes a file into the project and shows it on Preview; answers with the id of its material. */
export async function putOnPreview({ page }: Studio, commands: PagedCommands, importing: Command): Promise<string> {
  await page.evaluate(([to, given]) => window.lyrStudio2?.[to].handle(given), [commands, importing] as const)
  const card = page.locator('.media-item.ready:visible').last()
  await card.locator('.media-preview').click()
  await page.locator('#previewFrame img[data-pdf-surface-layer]').first().waitFor()
  return (await card.getAttribute('data-material-id')) ?? ''
}

/** From the order until the page stands on Preview. */
export const turnTime = ({ page }: Studio, commands: PagedCommands, turning: Command): Promise<number> =>
  page.evaluate(
    async ([to, turn]) => {
      const frame = document.querySelector('#previewFrame')
      const shown = new Promise((resolve) => frame?.addEventListener('lyr-scene-frame-ready', resolve, { once: true }))
      const start = performance.now()
      await window.lyrStudio2?.[to].handle(turn)
      await shown
      return performance.now() - start
    },
    [commands, turning] as const,
  )

export async function medianTurn(studio: Studio, commands: PagedCommands, turns: readonly Command[]): Promise<number> {
  const times: number[] = []
  for (const turn of turns) {
    times.push(await turnTime(studio, commands, turn))
    // The page behind it is drawn ahead.
    await sleep(1000)
  }
  return median(times)
}
