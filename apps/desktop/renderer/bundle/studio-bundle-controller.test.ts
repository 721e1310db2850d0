// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { createStudioBundleController, type StudioBundleControllerOptions } from './studio-bundle-controller.ts'

const settled = () => new Promise((resolve) => setTimeout(resolve))
const dialog = () => document.querySelector('dialog')
const press = (text: string) => [...document.querySelectorAll('button')].find((one) => one.textContent === text)?.click()
const open = () => document.querySelector<HTMLElement>('.project-toolbar button')?.click()

function showDialog(options: object): void {
  document.body.innerHTML = '<div class="project-toolbar"></div>'
  createStudioBundleController({ document, profiles: [], ...options } as unknown as StudioBundleControllerOptions)
  open()
}

test('the desk is free while a set is saved, and a notice says how it ended', async () => {
  let finish: (written: boolean) => void = () => {}
  showDialog({
    preferences: { flush: async () => {} },
    bundles: { save: () => new Promise((resolve) => (finish = resolve)) },
    flush: async () => [],
  })
  press('Сохранить…')
  await settled()
  press('Закрыть')
  await settled()
  expect(dialog()).toBeNull()
  finish(true)
  await settled()
  expect(document.querySelector('.notice')?.textContent).toContain('Набор сохранён.')
})

test('the dialog stays until a set is opened, however often Escape is pressed, and can be opened again', async () => {
  let finish: (bundle: null) => void = () => {}
  showDialog({ bundles: { open: () => new Promise((resolve) => (finish = resolve)) } })
  press('Открыть…')
  // As a browser does it on the second Escape.
  dialog()?.close()
  await settled()
  expect(dialog()?.open).toBe(true)
  finish(null)
  await settled()
  press('Закрыть')
  await settled()
  expect(dialog()).toBeNull()
  open()
  expect(dialog()?.open).toBe(true)
})

test.each([
  { part: 'materials', live: ['record'], music: false, isWarned: true },
  { part: 'materials', live: [], music: true, isWarned: false },
  { part: 'player', live: [], music: true, isWarned: true },
  { part: 'player', live: ['record'], music: false, isWarned: false },
])(
  'with $live at work and music $music, a set says beforehand that its $part would end what is seen or heard: $isWarned',
  async ({ part, live, music, isWarned }) => {
    showDialog({
      bundles: { open: async () => ({ parts: { [part]: {} } }) },
      listLiveOutputs: async () => live,
      isMusicPlaying: () => music,
    })
    const isSaid = () => dialog()?.querySelector('[role=alert]:not([hidden])') !== null
    expect(isSaid()).toBe(false)
    press('Открыть…')
    await settled()
    expect(isSaid()).toBe(isWarned)
    dialog()?.querySelector<HTMLElement>(`#bundle-${part}`)?.click()
    expect(isSaid()).toBe(false)
  },
)
