// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { createStudioBundleController, type StudioBundleControllerOptions } from './studio-bundle-controller.ts'

test('the dialog stays until a set is saved, however often Escape is pressed, and can be opened again', async () => {
  document.body.innerHTML = '<div class="project-toolbar"></div>'
  let finish: (written: boolean) => void = () => {}
  createStudioBundleController({
    document,
    preferences: { flush: async () => {} },
    profiles: [],
    bundles: { save: () => new Promise((resolve) => (finish = resolve)) },
    flush: async () => [],
  } as unknown as StudioBundleControllerOptions)
  const settled = () => new Promise((resolve) => setTimeout(resolve))
  const dialog = () => document.querySelector('dialog')
  const press = (text: string) => [...document.querySelectorAll('button')].find((one) => one.textContent === text)?.click()
  const open = () => document.querySelector<HTMLElement>('.project-toolbar button')?.click()

  open()
  press('Сохранить…')
  await settled()
  // As a browser does it on the second Escape.
  dialog()?.close()
  await settled()
  expect(dialog()?.open).toBe(true)
  finish(true)
  await settled()
  expect(dialog()?.querySelector('[role=status]')?.textContent).toBe('Набор сохранён.')
  press('Закрыть')
  await settled()
  expect(dialog()).toBeNull()
  open()
  expect(dialog()?.open).toBe(true)
})
