// @vitest-environment happy-dom
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { bindPlayerSettingsForm } from './player-settings-form.ts'

test('who closes the settings by keyboard is back on the button that opened them', () => {
  document.body.innerHTML = readFileSync(join(import.meta.dirname, 'player-pane.html'), 'utf8')
  bindPlayerSettingsForm(document, { onChange() {}, signal: new AbortController().signal })
  const find = (selector: string) => document.querySelector<HTMLElement>(selector)!
  find('#musicSettingsBtn').click()
  find('#musicAutoAdvanceEnabled').focus()
  find('#musicAutoAdvanceEnabled').dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }))
  expect(find('#musicSettings').hidden).toBe(true)
  expect(document.activeElement).toBe(find('#musicSettingsBtn'))
})
