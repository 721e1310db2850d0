/*
 * Checks the defaults of a new project, including catalogue fields that `createEmptyProject` does
 * not pass itself.
 */
import { expect, test } from 'vitest'
import { createEmptyProject } from './empty-project.ts'

test('a new project has five pages, one time for both its dates, and a catalogue in order', () => {
  // Each call gives another time, so reading the clock twice would show up as `time 2`.
  let clock = 0
  const project = createEmptyProject({ projectId: 'p', now: () => `time ${(clock += 1)}` })
  expect(project).toMatchObject({ title: 'Новый проект', revision: 0, createdAt: 'time 1', updatedAt: 'time 1' })
  const { catalog } = project.workspace
  expect(catalog.pages.map(({ id, name }) => `${id} ${name}`).at(-1)).toBe('page-5 Страница 5')
  expect(catalog).toMatchObject({ activePageId: 'all-materials', nextPageNumber: 6, outputPages: {}, materialOrder: [] })
})
