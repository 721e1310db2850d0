// @vitest-environment happy-dom
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { CAPTURE_PROBLEM } from '../capture/capture-problems.ts'
import { createStageView } from './stage-view.ts'

const LISTS = ['image', 'imageFolder', 'pdf', 'presentation', 'video', 'audio', 'composition', 'capture']

function showDesk() {
  const panels = ['preview-panel', 'program-panel'].map((name) => readFileSync(join(import.meta.dirname, `${name}.html`), 'utf8'))
  document.body.innerHTML = `${panels.join('')}<button id="sceneTake"></button><button data-take-effect="blinds"></button>`
  for (const name of LISTS) document.body.append(Object.assign(document.createElement('div'), { id: `${name}Materials` }))
  const view = createStageView(document, { showScene() {} })
  const picture = { kind: 'image', url: 'studio://red.png', width: 160, height: 90, settings: {} } as never
  const take = (revision: number, how: object = { transition: { type: 'cut', durationMs: 0 } }) =>
    view.renderTake({
      type: 'scene.program.committed.v1',
      scene: { revision, previewMaterialId: 'red', programMaterialId: 'red' },
      previewPresentation: picture,
      programPresentation: picture,
      ...how,
    })
  return { view, take }
}

test('the next take or choice ends what was said of the take before it, and a source that is back what was said of it', () => {
  const { view, take } = showDesk()
  // As the frames of the compositor mark it.
  document.querySelector('#programFrame')?.setAttribute('data-material-id', 'red')
  const program = () => document.querySelector('#programMeta')?.textContent

  take(1)
  expect(program()).toBe('IMAGE · 160 × 90')
  view.renderFailure('program', 'TAKE прерван.')
  expect(program()).toBe('TAKE прерван.')
  take(2)
  expect(program()).toBe('IMAGE · 160 × 90')
  view.renderFailure('program', 'Источник недоступен.')
  take(3, { refreshedMaterialId: 'red' })
  expect(program()).toBe('IMAGE · 160 × 90')

  // It may take long until a pressed one is finished.
  view.bindPreviewActions({ assign() {}, take() {} })
  const card = Object.assign(document.createElement('div'), { className: 'media-item' })
  card.dataset['materialId'] = 'blue'
  document.querySelector('#imageMaterials')?.append(card)
  for (const pressed of [document.querySelector<HTMLElement>('#sceneTake'), card]) {
    view.renderFailure('program', 'TAKE прерван.')
    pressed?.click()
    expect(program()).toBe('IMAGE · 160 × 90')
  }
})

test('a take by mouse gives the keys to pages that came on air; one by a controller leaves them where they are', () => {
  const { view, take } = showDesk()
  const deck = { materialId: 'red', kind: 'presentation', page: 1, pageCount: 3, playing: false } as const
  const film = { materialId: 'red', position: 0, duration: 9, playing: true }
  const press = (selector: string, detail: number) => {
    const button = document.querySelector<HTMLElement>(selector)!
    button.focus()
    button.dispatchEvent(new MouseEvent('click', { detail }))
    return button
  }
  const hasKeys = () => document.activeElement?.getAttribute('data-transport-surface')

  for (const selector of ['#sceneTake', '[data-take-effect]']) {
    press(selector, 1)
    take(1)
    view.renderPresentationTransport({ preview: null, program: deck })
    expect(hasKeys()).toBe('program')
    view.renderPresentationTransport({ preview: null, program: null })
  }

  press('#sceneTake', 1)
  view.renderVideoTransport({ preview: null, program: film })
  take(2)
  expect(document.activeElement).toBe(document.body)
  view.renderVideoTransport({ preview: null, program: null })

  const button = press('#sceneTake', 0)
  take(3)
  view.renderPresentationTransport({ preview: null, program: deck })
  expect(document.activeElement).toBe(button)
  // Who took by keyboard turns pages from there, whatever Tab had led him to it.
  button.dispatchEvent(new KeyboardEvent('keydown', { key: 'Tab', bubbles: true }))
  const next = vi.fn()
  document.querySelector('.lyr-program-panel [data-transport-action="next"]')?.addEventListener('click', next)
  button.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowRight', bubbles: true, cancelable: true }))
  expect(next).toHaveBeenCalledOnce()

  // Who has looked for a slide on Preview, and clicks the next card before the take has come, turns pages on air from there.
  view.takeKeys('preview')
  press('#sceneTake', 1)
  const card = Object.assign(document.createElement('div'), { className: 'media-item', tabIndex: 0 })
  document.body.append(card)
  card.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  card.focus()
  take(4)
  card.dispatchEvent(new KeyboardEvent('keydown', { key: 'PageDown', bubbles: true, cancelable: true }))
  expect([document.activeElement, next.mock.calls.length]).toEqual([card, 2])
})

test('slides that come back to Preview alone can be taken and turned', () => {
  const { view, take } = showDesk()
  const buttons = ['#sceneTake', '[data-transport-surface="preview"] [data-transport-action="next"]']
  const areDisabled = () => buttons.map((selector) => document.querySelector(selector)?.matches(':disabled'))
  const scene = { revision: 1, previewMaterialId: null, programMaterialId: null }
  take(1, { scene, previewPresentation: null, programPresentation: null })
  view.renderPresentationTransport({ preview: { materialId: 'deck', page: 1, pageCount: 3, playing: false }, program: null })
  expect(areDisabled()).toEqual([true, true])

  const presentation = { kind: 'pptx-static', url: 'studio://1.png', settings: {} } as never
  const back = { surface: 'preview', materialId: 'deck', presentation, recoveredMaterialId: 'deck' } as const
  view.renderSurface({ type: 'scene.surface.refreshed.v1', scene: { ...scene, previewMaterialId: 'deck' }, ...back })
  expect(areDisabled()).toEqual([false, false])
})

test.each([
  ['Камера', false],
  ['Композиция 1', true],
])('beside the stages "%s" is translated: %s', (name, isTranslated) => {
  const { take } = showDesk()
  const card = Object.assign(document.createElement('div'), { className: 'media-item' })
  card.dataset['materialId'] = 'red'
  card.append(Object.assign(document.createElement('span'), { className: 'media-title-name', textContent: name }))
  document.body.append(card)
  take(1)
  const meta = document.querySelector<HTMLElement>('#programMeta')
  expect([meta?.textContent, meta?.translate]).toEqual([`IMAGE · 160 × 90 · ${name}`, isTranslated])
})

test('what is lost within a composition is told beside the stage until it is back', () => {
  const { view } = showDesk()
  const layers = [
    { id: 'window:1', materialId: 'camera', presentation: { kind: 'capture' } },
    { id: 'window:2', materialId: 'slides', presentation: { kind: 'pptx' } },
  ]
  view.renderTake({
    type: 'scene.program.committed.v1',
    scene: { revision: 1, previewMaterialId: null, programMaterialId: 'both' },
    previewPresentation: null,
    programPresentation: { kind: 'composition', width: 1920, height: 1080, settings: {}, layers } as never,
  })
  const card = Object.assign(document.createElement('div'), { className: 'media-item' })
  card.dataset['materialId'] = 'camera'
  card.innerHTML = '<span class="media-title-name">Сцена</span>'
  document.querySelector('#captureMaterials')?.append(card)
  const saysOf = (problem: string, isLost: boolean, materialId = 'camera') => {
    card.classList.toggle('unavailable', isLost)
    document.dispatchEvent(new CustomEvent(CAPTURE_PROBLEM, { detail: { materialId, problem } }))
    return document.querySelector('#programMeta')?.textContent
  }
  const shown = 'COMPOSITION · 1920 × 1080'
  expect(saysOf('Источник отключён.', true)).toBe('Источник «Сцена» временно недоступен. Восстанавливаем изображение.')
  // Few compositions let their cameras be heard.
  expect(saysOf('Микрофон отключён.', false)).toBe(shown)
  expect(saysOf('', false)).toBe(shown)
  expect(saysOf('Показ закрыт.', false, 'slides')).toBe('Показ закрыт.')
  expect(saysOf('', false, 'slides')).toBe(shown)
})
