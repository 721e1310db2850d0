// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { testMaterial } from '#contracts/project/test-project.ts'
import { createCaptureMaterialCards } from './capture-material-cards.ts'
import { CAPTURE_PROBLEM, type CaptureProblem } from './capture-problems.ts'

test('what is known of a lost source stays, also while the operator points at its card and other sources are added', () => {
  document.body.innerHTML = '<div id="captureMaterials"></div>'
  const said: string[] = []
  document.addEventListener(CAPTURE_PROBLEM, (event) => said.push((event as CustomEvent<CaptureProblem>).detail.problem))
  const source = { uri: '', captureKind: 'device', captureId: 'stage' }
  const materials = new Map([['stage', testMaterial('stage', 'capture', { source })]])
  const cards = createCaptureMaterialCards({
    document,
    materials,
    findCapture: () => ({ unavailable: true }) as never,
    findEntry: () => undefined,
    isPreparing: () => false,
    hearsScreens: async () => true,
    remove() {},
  })
  cards.render()
  cards.setHint('stage', new DOMException('Could not start video source', 'NotReadableError'))
  const known = said.at(-1)
  expect(known).toContain('занято другой программой')
  // The tooltip of the desk takes it away meanwhile.
  document.querySelector('[data-material-id=stage]')?.removeAttribute('title')
  cards.render()
  expect(said.at(-1)).toBe(known)
})
