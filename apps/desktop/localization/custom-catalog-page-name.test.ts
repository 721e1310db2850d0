import { expect, test } from 'vitest'
import { isCustomCatalogPageName } from './custom-catalog-page-name.ts'

test.each([
  ['all-materials', 'Моё', false],
  ['compositions', 'Моё', false],
  ['page-12', 'Страница 12', false],
  ['page-12', 'Страница 1', true],
  ['page-12', 'страница 12', true],
  ['output-physical-1', 'Страница 1', true],
])('the name of page %s, "%s", is the operator’s own: %s', (id, name, expected) => {
  expect(isCustomCatalogPageName({ id, name })).toBe(expected)
})
