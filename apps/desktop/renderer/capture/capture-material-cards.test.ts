// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { testMaterial } from '#contracts/project/test-project.ts'
import { createCaptureMaterialCards } from './capture-material-cards.ts'
import { CAPTURE_PROBLEM, followCaptureProblems, problemOnStage, type CaptureProblem } from './capture-problems.ts'

const source = { uri: '', captureKind: 'device', captureId: 'stage' }
/** Its picture is there, its sound is not. */
const stream = { getVideoTracks: () => [{ readyState: 'live' }], getAudioTracks: () => [] }

/** The card of one camera. */
function showCard(capture: object, settings = {}) {
  document.body.innerHTML = '<div id="captureMaterials"></div>'
  const problems = followCaptureProblems(document, new AbortController().signal, () => {})
  const materials = new Map([['stage', testMaterial('stage', 'capture', { source, settings })]])
  const cards = createCaptureMaterialCards({
    document,
    materials,
    findCapture: () => capture as never,
    findEntry: () => undefined,
    isPreparing: () => false,
    hearsScreens: async () => true,
    remove() {},
  })
  cards.render()
  return { cards, materials, problems }
}

test('what is known of a lost source stays, also while the operator points at its card and other sources are added', () => {
  const said: string[] = []
  document.addEventListener(CAPTURE_PROBLEM, (event) => said.push((event as CustomEvent<CaptureProblem>).detail.problem))
  const { cards } = showCard({ unavailable: true })
  cards.setHint('stage', new DOMException('Could not start video source', 'NotReadableError'))
  const known = said.at(-1)
  expect(known).toContain('занято другой программой')
  // The tooltip of the desk takes it away meanwhile.
  document.querySelector('[data-material-id=stage]')?.removeAttribute('title')
  cards.render()
  expect(said.at(-1)).toBe(known)
})

test('a card without a signal is named beside a composition that shows it', () => {
  const capture = { unavailable: false, noVideoSignal: true, stream }
  const { cards, problems } = showCard(capture)
  const layers = [{ id: 'background', materialId: 'stage', presentation: { kind: 'capture' } }]
  const presentation = { kind: 'composition', layers } as never
  const told = () => problemOnStage(document, problems, { materialId: 'both', presentation })
  expect(told()).toContain('Источник «stage» временно недоступен')
  capture.noVideoSignal = false
  cards.setHealth('stage', true)
  expect(told()).toBe('')
})

test('nothing is said of a missing microphone any more once the camera goes without one', () => {
  const { cards, materials, problems } = showCard({ unavailable: false, stream }, { audioDeviceId: 'desk' })
  expect(problems.get('stage')).toContain('Микрофон этой камеры отключён')
  const silent = testMaterial('stage', 'capture', { source })
  materials.set('stage', silent)
  cards.refresh(silent)
  expect(problems.get('stage')).toBeUndefined()
})
