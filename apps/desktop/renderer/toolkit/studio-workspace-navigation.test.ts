// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest'
import { getStudioWorkspaceNavigation, type StudioWorkspaceNavigation } from './studio-workspace-navigation.ts'

let navigation: StudioWorkspaceNavigation
let release: (() => void)[]

const byId = <Type extends HTMLElement = HTMLButtonElement>(id: string) => document.getElementById(id) as Type

function add(key: string, options: { toggle?: boolean; onEnter?: () => unknown; onLeave?: () => unknown } = {}) {
  document.body.insertAdjacentHTML(
    'beforeend',
    `<button id="${key}" disabled></button><section id="${key}Pane"></section><button id="${key}Expand"></button>`,
  )
  const unregister = navigation.register(key, {
    pane: byId(`${key}Pane`),
    button: byId(key),
    expandButton: byId(`${key}Expand`),
    ...options,
  })
  release.push(unregister)
  return unregister
}

beforeEach(() => {
  for (const unregister of release ?? []) unregister()
  release = []
  document.body.innerHTML =
    '<button id="materialsModeBtn"></button><div id="lowerWorkspace"></div><section id="materialsWorkspacePane"></section>'
  navigation = getStudioWorkspaceNavigation(document)
  add('player')
  add('sources', { toggle: false })
})

test('a module button opens its pane and, pressed again, leads back, but for the sources', () => {
  byId('player').click()
  expect(byId('playerPane').hidden).toBe(false)
  byId('player').click()
  expect(navigation.snapshot().mode).toBe('none')
  byId('sources').click()
  byId('sources').click()
  expect(navigation.snapshot().mode).toBe('sources')
  expect(byId('materialsWorkspacePane').hidden).toBe(true)
})

test('only a module beside the materials can be expanded, and the next one starts small', () => {
  add('sampler')
  expect(navigation.toggleExpanded()).toEqual({ mode: 'none', expanded: false })
  byId('player').click()
  byId('playerExpand').click()
  expect(byId('playerExpand').textContent).toBe('⤡')
  expect(byId('playerExpand').getAttribute('aria-label')).toBe('Вернуть половину рабочей области')
  byId('sampler').click()
  expect(navigation.snapshot()).toEqual({ mode: 'sampler', expanded: false })
})

test('the materials button selects all materials, but not on the way back from the sources', () => {
  const selectAll = vi.fn()
  navigation.bindSelectAllMaterials(selectAll)
  byId('sources').click()
  byId('materialsModeBtn').click()
  expect(selectAll).not.toHaveBeenCalled()
  byId('player').click()
  byId('materialsModeBtn').click()
  expect(selectAll).toHaveBeenCalledOnce()
})

test('who asked first learns that another pane was opened meanwhile', async () => {
  let opened = () => {}
  add('queue', { onEnter: () => new Promise<void>((resolve) => (opened = resolve)) })
  const queue = navigation.show('queue')
  const player = navigation.show('player')
  opened()
  expect(await queue).toBe(false)
  expect(await player).toEqual({ mode: 'player', expanded: false })
})

test('a module that goes while shown leaves the materials, and its button works no more', () => {
  const onLeave = vi.fn()
  const unregister = add('overlay', { onLeave })
  expect(byId('overlay').disabled).toBe(false)
  byId('overlay').click()
  unregister()
  expect(navigation.snapshot().mode).toBe('none')
  expect(onLeave).not.toHaveBeenCalled()
  expect(byId('overlay').disabled).toBe(true)
})
