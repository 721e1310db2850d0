// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { testMaterial } from '#contracts/project/test-project.ts'
import { createCaptureMaterialCards } from './capture-material-cards.ts'
import { CAPTURE_PROBLEM, followCaptureProblems, problemOnStage, type CaptureProblem } from './capture-problems.ts'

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

test('a card without a signal is named beside a composition that shows it', () => {
  document.body.innerHTML = '<div id="captureMaterials"></div>'
  const problems = followCaptureProblems(document, new AbortController().signal, () => {})
  const source = { uri: '', captureKind: 'device', captureId: 'hdmi' }
  const stream = { getVideoTracks: () => [{ readyState: 'live' }], getAudioTracks: () => [] }
  const capture = { unavailable: false, noVideoSignal: true, stream }
  const cards = createCaptureMaterialCards({
    document,
    materials: new Map([['hdmi', testMaterial('hdmi', 'capture', { source })]]),
    findCapture: () => capture as never,
    findEntry: () => undefined,
    isPreparing: () => false,
    hearsScreens: async () => true,
    remove() {},
  })
  cards.render()
  const layers = [{ id: 'background', materialId: 'hdmi', presentation: { kind: 'capture' } }]
  const presentation = { kind: 'composition', layers } as never
  const told = () => problemOnStage(document, problems, { materialId: 'both', presentation })
  expect(told()).toContain('Источник «hdmi» временно недоступен')
  capture.noVideoSignal = false
  cards.setHealth('hdmi', true)
  expect(told()).toBe('')
})
