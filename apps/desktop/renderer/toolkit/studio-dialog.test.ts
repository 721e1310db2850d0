// @vitest-environment happy-dom
import { beforeEach, expect, test } from 'vitest'
import { cancelStudioDialogs, confirmStudioAction, showStudioDialog } from './studio-dialog.ts'

let page: Document

const shown = () => page.querySelectorAll('dialog')
const find = <Type extends HTMLElement = HTMLButtonElement>(selector: string) => page.querySelector(selector) as Type

beforeEach(() => {
  cancelStudioDialogs(document)
  document.body.innerHTML = ''
  page = document.implementation.createHTMLDocument()
})

test('questions wait for each other, and each gets its own answer', async () => {
  const first = confirmStudioAction(page, 'Удалить страницу «<b>А</b>»?', { danger: true })
  const second = showStudioDialog(page, { text: 'Готово', notice: true })
  expect(shown()).toHaveLength(1)
  expect(find('.app-confirm-text').textContent).toBe('Удалить страницу «<b>А</b>»?')
  find('.app-confirm-ok.danger').click()
  expect(await first).toBe(true)
  expect(find('.app-confirm-cancel').hidden).toBe(true)
  find('dialog').dispatchEvent(new Event('cancel', { cancelable: true }))
  expect(await second).toBe(false)
  expect(shown()).toHaveLength(0)
})

test('a file needs a name', async () => {
  const answer = showStudioDialog(page, { filename: 'Форум', discardLabel: 'Закрыть без сохранения', finderLabel: 'Выбрать…' })
  const field = find<HTMLInputElement>('.app-confirm-filename input')
  const type = (text: string) => {
    field.value = text
    field.dispatchEvent(new Event('input'))
  }
  type('  ')
  expect(find('.app-confirm-ok').disabled).toBe(true)
  type(' Гала ')
  const enter = new KeyboardEvent('keydown', { key: 'Enter', cancelable: true })
  field.dispatchEvent(enter)
  expect(await answer).toEqual({ action: 'save', name: 'Гала' })
  // A browser would let the button press itself that gets the focus back.
  expect(enter.defaultPrevented).toBe(true)
})

test('when the page closes, every question ends with "no"', async () => {
  const answers = [confirmStudioAction(page, '1'), confirmStudioAction(page, '2')]
  cancelStudioDialogs(page)
  answers.push(confirmStudioAction(page, '3'))
  expect(await Promise.all(answers)).toEqual([false, false, false])
  expect(shown()).toHaveLength(0)
})
