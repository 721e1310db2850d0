// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { createAppTooltipController } from '../toolkit/app-tooltip.ts'
import { createOutputController } from './output-controller.ts'

test('why the output could not go on air is said only until there is a display for it', async () => {
  Object.assign(HTMLElement.prototype, { showPopover() {}, hidePopover() {} })
  const names = ['efir', 'program-blackout', 'program-calibration']
  document.body.innerHTML = names.map((name) => `<button class="${name}-btn"></button>`).join('')
  const air = document.querySelector<HTMLButtonElement>('.efir-btn')!
  const tooltip = createAppTooltipController({ document, window })
  let tell = (_event: object) => {}
  const output = createOutputController({
    document,
    bridge: {
      async command(request: { readonly type?: string }) {
        if (request.type === 'attach') throw new Error('Экран не подключён.')
        return undefined as never
      },
      subscribe(listener) {
        tell = listener as typeof tell
        return () => {}
      },
    },
    displayId: () => 'current',
  })
  await expect.poll(() => air.disabled).toBe(false)
  air.click()
  await expect.poll(() => air.title).toBe('Экран не подключён.')
  air.dispatchEvent(new MouseEvent('pointerover', { bubbles: true }))
  tell({ snapshot: { state: 'ready', cover: 'none' } })
  air.dispatchEvent(new MouseEvent('pointerout', { bubbles: true }))
  expect([air.textContent, air.title]).toEqual(['ЭФИР: ВКЛЮЧЕН', ''])
  output.dispose()
  tooltip.dispose()
})
