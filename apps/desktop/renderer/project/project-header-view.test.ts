// @vitest-environment happy-dom
import { readFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { createProjectHeaderView } from './project-header-view.ts'
import type { ProjectShellSnapshot } from './project-shell-read-model.ts'

const READY: ProjectShellSnapshot = {
  status: 'ready',
  generation: 1,
  projectId: 'a',
  title: 'Форум',
  revision: 3,
  location: '/Показ/Форум.lyrstudio2',
  canSave: true,
  catalog: {},
  recentProjects: [],
  error: null,
  warning: null,
}
const FULL = { code: 'FULL', message: 'Диск полон.' }

test('a problem stands in the status line and reaches the journal once, until it is gone and comes back', () => {
  document.body.innerHTML = readFileSync('apps/desktop/renderer/project/project-header.html', 'utf8')
  vi.useFakeTimers()
  const told: unknown[] = []
  document.addEventListener('lyr-runtime-error', (event) => told.push((event as CustomEvent).detail))
  const header = createProjectHeaderView(document)
  const status = () => document.querySelector('#projectStatus')?.textContent

  header.render({ ...READY, error: FULL })
  header.render({ ...READY, status: 'busy', warning: FULL })
  expect([status(), told]).toMatchObject(['Диск полон.', [{ source: 'project', ...FULL }]])
  vi.advanceTimersByTime(300)
  expect(status()).toBe('Выполняется…')
  header.render({ ...READY, runtimeStatus: 'restoring' })
  expect(status()).toBe('Восстановление источников…')
  header.render({ ...READY, warning: FULL })
  expect([status(), told.length]).toEqual(['Диск полон.', 2])
  const message = 'Проект сохранён. Недоступные файлы не скопированы: Форум -1743.'
  header.render({ ...READY, warning: { code: 'PROJECT_FILES_NOT_COPIED', message } })
  expect([status(), told.at(-1)]).toMatchObject([message, { message, isReadable: true }])
  expect(document.querySelector('#projectMeta')?.textContent).toBe('/Показ/Форум.lyrstudio2 · ревизия 3')
})

test('saving by keyboard leaves the keyboard where it was', () => {
  document.body.innerHTML = readFileSync('apps/desktop/renderer/project/project-header.html', 'utf8')
  vi.useFakeTimers()
  const header = createProjectHeaderView(document)
  const save = document.querySelector<HTMLButtonElement>('#projectSave')
  header.render(READY)
  save?.focus()
  header.render({ ...READY, status: 'busy' })
  vi.advanceTimersByTime(300)
  expect(save?.disabled).toBe(true)
  // As a browser does it.
  save?.blur()
  header.render(READY)
  expect(document.activeElement).toBe(save)
})

test('an old project tells what did not come along beside the files that are missing', () => {
  document.body.innerHTML = readFileSync('apps/desktop/renderer/project/project-header.html', 'utf8')
  const header = createProjectHeaderView(document)
  const missing = { code: 'PROJECT_FILES_UNAVAILABLE', message: '', details: [{ name: 'a.mp4' }] }
  const failed = { code: 'PROJECT_RUNTIME_RESTORE_FAILED', message: '', details: { failures: [missing] } }
  const converted = { code: 'LEGACY_PROJECT_IMPORTED', message: 'Копия.', details: { sessionSources: 2, notes: ['Без пути.'] } }
  header.render({ ...READY, warning: failed })
  header.render({ ...READY, warning: converted })
  const lines = [...document.querySelectorAll('.notice:not([hidden]) p')].map(({ textContent }) => textContent)
  const captures = 'Камеры и захваты не перенесены: 2. Добавьте их заново.'
  expect(lines).toEqual(['Недоступные файлы: a.mp4.', 'Копия.', captures, 'Без пути.'])
})

test('recent projects of the same name are told apart by their folders', () => {
  document.body.innerHTML = readFileSync('apps/desktop/renderer/project/project-header.html', 'utf8')
  const header = createProjectHeaderView(document)
  const recent = (location: string, title = 'Новый проект') => ({ location, title, openedAt: '' })
  const recentProjects = [recent('/1/Спектакль.lyrstudio2'), recent('/Маска/Спектакль.lyrstudio2'), recent('/1/Дом.lyrstudio2')]
  header.render({ ...READY, recentProjects })
  const texts = [...document.querySelectorAll('#recentProjects button')].map(({ textContent }) => textContent)
  expect(texts).toEqual(['Спектакль · 1', 'Спектакль · Маска', 'Дом'])
})
