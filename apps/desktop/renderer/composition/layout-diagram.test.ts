// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { createLayoutDiagram, type LayoutDiagramOptions } from './layout-diagram.ts'

test('an arrow key stays with its layer also where that has no picture to move: it turns no page on air', () => {
  document.body.innerHTML = '<div id="materialsWorkspacePane"></div>'
  const layer = { id: 'left', role: 'window', materialId: null, layout: { x: 0, y: 0, width: 50, height: 50 } }
  const moveLayer = vi.fn()
  const diagram = createLayoutDiagram({ document, findLayer: () => layer, moveLayer } as unknown as LayoutDiagramOptions)
  diagram.paint([layer as never], new Map())
  const isTaken = () =>
    !diagram.canvas.firstElementChild?.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowRight', cancelable: true }))
  for (const mode of diagram.tools.children) {
    ;(mode as HTMLElement).click()
    expect(isTaken()).toBe(true)
  }
  expect(moveLayer).toHaveBeenCalledOnce()
})
