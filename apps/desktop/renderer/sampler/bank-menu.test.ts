// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { loadSamplerSet } from '#domain/sampler/load-sampler-set.ts'
import { createBankMenu } from './bank-menu.ts'

test('Escape drops the new name of a bank and leaves the menu open', () => {
  const opener = document.body.appendChild(document.createElement('button'))
  const rename = vi.fn()
  const nothing = () => {}
  const { signal } = new AbortController()
  const banks = createBankMenu({ document, opener, select: nothing, rename, reorder: nothing, add: nothing, signal })
  document.body.append(banks.menu)
  banks.draw(loadSamplerSet({}, 64))
  opener.click()
  banks.menu.querySelector<HTMLElement>('.icon-button')?.click()
  const field = banks.menu.querySelector('input') ?? expect.fail()
  field.value = 'Half a na'
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
  field.blur()
  expect(rename).not.toHaveBeenCalled()
  expect(banks.menu.hidden).toBe(false)
})
