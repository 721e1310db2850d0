// @vitest-environment happy-dom
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createStageView } from './stage-view.ts'

const LISTS = ['image', 'imageFolder', 'pdf', 'presentation', 'video', 'audio', 'composition', 'capture']

test('the next take or choice ends what was said of the take before it, also when Program shows the same material', () => {
  const panels = ['preview-panel', 'program-panel'].map((name) => readFileSync(join(import.meta.dirname, `${name}.html`), 'utf8'))
  document.body.innerHTML = `${panels.join('')}<button id="sceneTake"></button>`
  for (const name of LISTS) document.body.append(Object.assign(document.createElement('div'), { id: `${name}Materials` }))
  const view = createStageView(document, { showScene() {} })
  const picture = { kind: 'image', url: 'studio://red.png', width: 160, height: 90, settings: {} } as never
  const take = (revision: number) =>
    view.renderTake({
      type: 'scene.program.committed.v1',
      scene: { revision, previewMaterialId: 'red', programMaterialId: 'red' },
      previewPresentation: picture,
      programPresentation: picture,
      transition: { type: 'cut', durationMs: 0 },
    })
  // As the frames of the compositor mark it.
  document.querySelector('#programFrame')?.setAttribute('data-material-id', 'red')
  const program = () => document.querySelector('#programMeta')?.textContent

  take(1)
  expect(program()).toBe('IMAGE · 160 × 90')
  view.renderFailure('program', 'TAKE прерван.')
  expect(program()).toBe('TAKE прерван.')
  take(2)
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
