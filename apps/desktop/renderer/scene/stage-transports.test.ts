// @vitest-environment happy-dom
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { createStageTransports } from './stage-transports.ts'

const settled = () => new Promise((resolve) => setTimeout(resolve))

/** A show of 99 pictures on Program, whose pages come when the test lets them. */
function desk() {
  const panels = ['preview-panel', 'program-panel'].map((name) => readFileSync(join(import.meta.dirname, `${name}.html`), 'utf8'))
  document.body.innerHTML = `${panels.join('')}<div id="audioMaterials"></div>`
  const transports = createStageTransports(document, new AbortController().signal)
  const asked: { readonly page: number; readonly preview: boolean; readonly arrive: () => void }[] = []
  const show = (index: number, materialId = 'trip') =>
    transports.renderImageFolderTransport({ preview: null, program: { materialId, index, count: 99, playing: false } })
  transports.bindDiscreteTransport('image-folder', {
    transport() {},
    seek: (_surface, page, { preview }) =>
      new Promise<void>((resolve) => {
        const arrive = () => {
          show(page)
          resolve()
        }
        asked.push({ page, preview, arrive })
      }),
  })
  transports.showScene({ previewMaterialId: null, programMaterialId: 'trip' })
  show(1)

  const bar = document.querySelector<HTMLInputElement>('#programProgress') ?? expect.fail()
  const move = (steps: number, type = 'input') => {
    bar.value = String(Number(bar.value) + steps)
    bar.dispatchEvent(new Event(type))
  }
  return { transports, show, asked, bar, move }
}

test('a drag ends at the picture where the operator lets go, however late the others come', async () => {
  const { asked, bar, move, show } = desk()
  bar.dispatchEvent(new PointerEvent('pointerdown'))
  // The press takes the focus from whatever was used before.
  document.querySelector('button')?.dispatchEvent(new FocusEvent('blur'))
  await settled()
  show(9)
  expect(bar.value).toBe('1')
  for (let step = 0; step < 3; step++) move(10)
  asked[0]?.arrive()
  await settled()
  expect(bar.value).toBe('31')
  window.dispatchEvent(new PointerEvent('pointerup'))
  move(0, 'change')
  expect(asked.at(-1)).toMatchObject({ page: 31, preview: false })
  for (const { arrive } of asked.slice(1)) {
    expect(bar.value).toBe('31')
    arrive()
    await settled()
  }
  expect(bar.value).toBe('31')
})

test('quick steps of the wheel add up, and a bar whose search is over follows the stage again', async () => {
  const { asked, bar, move, show, transports } = desk()
  move(1, 'change')
  move(1, 'change')
  asked[0]?.arrive()
  await settled()
  move(1, 'change')
  expect(asked.map(({ page }) => page)).toEqual([2, 3, 4])
  // A take brings another show meanwhile.
  transports.showScene({ previewMaterialId: null, programMaterialId: 'other' })
  show(70, 'other')
  expect(bar.value).toBe('70')
  transports.showScene({ previewMaterialId: null, programMaterialId: 'trip' })
  asked[2]?.arrive()
  await settled()
  show(50)
  expect(bar.value).toBe('50')
})

test('the bar follows a button pressed while a chosen picture is still awaited, and the same picture can be chosen again', async () => {
  const { asked, bar, move, show } = desk()
  move(98, 'change')
  expect(bar.value).toBe('99')
  document.querySelector<HTMLElement>('.lyr-program-panel [data-transport-action="restart"]')?.click()
  show(1)
  expect(bar.value).toBe('1')
  move(98, 'change')
  asked[0]?.arrive()
  await settled()
  expect(asked.map(({ page }) => page)).toEqual([99, 99])
})

test('a clicker turns the pages on from the one that was chosen on the bar', () => {
  const { bar } = desk()
  const next = vi.fn()
  document.querySelector('.lyr-program-panel [data-transport-action="next"]')?.addEventListener('click', next)
  for (const key of ['ArrowRight', 'PageDown']) bar.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))
  expect(next).toHaveBeenCalledOnce()
})

test('the keys turn pages on from whatever was clicked meanwhile, but no film that has come on air since', () => {
  const { transports } = desk()
  const next = vi.fn()
  document.querySelector('.lyr-program-panel [data-transport-action="next"]')?.addEventListener('click', next)
  document.body.insertAdjacentHTML(
    'beforeend',
    '<div class="media-item" tabindex="0"></div><button>Play a song</button><input /><dialog open><button>Yes</button></dialog>',
  )
  const turnsFrom = (selector: string, key = 'ArrowRight') => {
    const clicked = document.querySelector<HTMLElement>(selector) ?? expect.fail()
    clicked.focus()
    next.mockClear()
    clicked.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }))
    return next.mock.calls.length === 1
  }
  expect(turnsFrom('.media-item')).toBe(false)
  transports.takeKeys('program')
  expect(['.media-item', 'body > input', 'dialog > button', 'body > button', 'body'].map((one) => turnsFrom(one))).toEqual([
    true,
    false,
    false,
    true,
    true,
  ])
  expect(turnsFrom('body > input', 'PageDown')).toBe(true)

  // Whoever goes on by keyboard may want to scroll.
  document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Tab', bubbles: true }))
  expect(turnsFrom('.media-item')).toBe(false)
  document.body.dispatchEvent(new PointerEvent('pointerdown'))
  expect(turnsFrom('.media-item')).toBe(true)

  // A workspace that was closed may be opened for another display.
  const panel = document.querySelector<HTMLElement>('.lyr-program-panel') ?? expect.fail()
  panel.hidden = true
  document.querySelector<HTMLElement>('body > button')?.focus()
  panel.hidden = false
  expect(turnsFrom('.media-item')).toBe(false)
  // Opened again for the display whose surtitles were turned before, it turns them on.
  const turnsFor = (display: string) => {
    panel.dataset['directionId'] = display
    return turnsFrom('.media-item')
  }
  panel.dataset['directionId'] = 'surtitles'
  transports.takeKeys('program')
  panel.hidden = true
  document.querySelector<HTMLElement>('body > button')?.focus()
  panel.hidden = false
  expect(['foyer', 'surtitles'].map(turnsFor)).toEqual([false, true])

  transports.renderVideoTransport({ preview: null, program: { materialId: 'film', position: 0, duration: 9, playing: true } })
  transports.showScene({ previewMaterialId: null, programMaterialId: 'film' })
  expect(turnsFrom('.media-item')).toBe(false)
  transports.takeKeys('program')
  expect(turnsFrom('[data-transport-surface="program"]')).toBe(false)
})

test('pages that come on air under the desk of another display leave the keys to that', () => {
  const { transports } = desk()
  const pictures = { materialId: 'trip', index: 1, count: 99, playing: false }
  transports.showScene({ previewMaterialId: 'trip', programMaterialId: 'trip' })
  transports.renderImageFolderTransport({ preview: pictures, program: pictures })
  const next = vi.fn()
  document.querySelector('.lyr-preview-panel [data-transport-action="next"]')?.addEventListener('click', next)
  transports.takeKeys('preview')
  const card = Object.assign(document.createElement('div'), { className: 'media-item', tabIndex: 0 })
  document.body.append(card)
  card.focus()
  document.querySelector<HTMLElement>('.lyr-program-panel')!.inert = true
  transports.offerKeys(true)
  card.dispatchEvent(new KeyboardEvent('keydown', { key: 'PageDown', bubbles: true }))
  expect(next).toHaveBeenCalledOnce()
})
