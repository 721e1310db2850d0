// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { createLowerWorkspaceController, reduceLowerWorkspaceState } from './lower-workspace.ts'

const state = (mode: string, expanded = false) => ({ mode, expanded })

test.each([
  [state('none'), { type: 'show', mode: 'player' }, state('player')],
  [state('player', true), { type: 'show', mode: 'sampler' }, state('sampler', true)],
  [state('player', true), { type: 'show', mode: 'player', toggle: true }, state('none')],
  [state('player'), { type: 'show', mode: 'unknown' }, state('none')],
  [state('none', true), { type: 'expand' }, state('none')],
  [state('overlay'), { type: 'expand' }, state('overlay', true)],
] as const)('%j, then %j, is %j', (before, action, after) => expect(reduceLowerWorkspaceState(before, action)).toEqual(after))

test('modules of the caller count like the shared ones', () => {
  const [root, materialsPane, auxPane, expandButton, button, pane] = Array.from({ length: 6 }, () =>
    document.createElement('div'),
  )
  const controller = createLowerWorkspaceController({
    nodes: { root: root!, materialsPane: materialsPane!, auxPane: auxPane!, expandButton: expandButton! },
    modules: { audio: { button: button!, pane: pane!, title: 'Звук' } },
  })
  button!.click()
  expandButton!.click()
  expect(controller.getState()).toEqual(state('audio', true))
  expect([materialsPane!.hidden, auxPane!.hidden, pane!.hidden]).toEqual([true, false, false])
  expect(expandButton!.title).toBe('Вернуть материалы слева')
  controller.dispose()
  button!.click()
  expect(controller.getState().mode).toBe('audio')
})
