// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { testMaterial } from '#contracts/project/test-project.ts'
import type { PagedEvent } from '../material/paged-library-controller.ts'
import type { MaterialCardEntry } from '../project/material-card.ts'
import { createPresentationLibraryController, type PresentationActions } from './presentation-library-controller.ts'

function feed<Event>() {
  const listeners = new Set<(event: Event) => void>()
  return {
    subscribe(listener: (event: Event) => void) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    /** Only what the test is about has to be said. */
    tell(event: object): void {
      for (const listener of listeners) listener(event as Event)
    },
  }
}

const deck = (id: string, route: string) => ({ ...testMaterial(id, 'presentation'), metadata: { route } })
const still = deck('still', 'quicklook-pdf')
const live = deck('live', 'powerpoint-capture')
const frame = { slide: 2, slideCount: 9 }

/** Every command that is sent, with what matters of it. */
function desk(exportPdf: (materialId: string) => Promise<unknown> = async () => null) {
  const events = feed<PagedEvent>()
  const scenes = feed<never>()
  const sent: unknown[] = []
  /** What the next commands fail with. */
  const failures: Error[] = []
  async function handle({ type, payload }: { type?: string; payload?: object }): Promise<void> {
    const failure = failures.shift()
    if (failure) throw failure
    sent.push([type, payload])
  }
  const port = { handle }
  const report = vi.fn()
  const renderPresentations = vi.fn<(entries: readonly MaterialCardEntry[]) => void>()
  const renderPresentationTransport = vi.fn<(stages: object) => void>()
  let actions: PresentationActions | undefined
  const controller = createPresentationLibraryController({
    document,
    view: {
      renderPresentations,
      renderPresentationTransport,
      showPresentationExport() {},
      bindPresentationActions: (given) => void (actions = given),
      takeKeys: (stage) => void sent.push(`keys for ${stage}`),
    },
    commandPort: port,
    sceneCommands: port,
    events,
    sceneEvents: scenes,
    report,
    exportPdf,
    idFactory: () => 'id',
    now: () => 'now',
  })
  return {
    ...{ events, sent, failures, report, renderPresentationTransport, dispose: controller.dispose },
    actions: actions ?? expect.fail(),
    cards: () => renderPresentations.mock.lastCall?.[0].map(({ material, status }) => `${material.name}: ${status}`),
    errors: () => renderPresentations.mock.lastCall?.[0].map(({ error }) => error?.message),
    show: (previewMaterialId: string | null, programMaterialId: string | null) =>
      scenes.tell({ type: 'scene.surface.refreshed.v1', scene: { previewMaterialId, programMaterialId } }),
  }
}

test('the card of a show follows it from its import to its end', () => {
  const { events, cards } = desk()
  const say = (name: string, more: object = {}) => {
    events.tell({ type: `pptx.${name}.v1`, materialId: 'live', ...more })
    return cards()
  }
  expect(say('ready', { material: live, frame, deferred: true })).toEqual(['live: needs-prepare'])
  expect(say('preparing')).toEqual(['live: preparing'])
  expect(say('failed', { error: { code: 'PPTX_APP_UNAVAILABLE', message: 'X' } })).toEqual(['live: failed'])
  expect(say('opened', { material: live, frame })).toEqual(['live: ready'])
  expect(say('failed', { materialId: 'gone' })).toEqual(['live: ready', 'Презентация недоступна: failed'])
  expect(say('library.reset')).toEqual([])
})

test('why a slide did not come stands on the card until another one comes', () => {
  const { events, errors } = desk()
  const onProgram = { material: still, surface: 'program', frame }
  events.tell({ type: 'pptx.failed.v1', materialId: 'still', surface: 'program', error: { code: 'X', message: 'Late' } })
  events.tell({ type: 'pptx.playback.changed.v1', ...onProgram })
  expect(errors()).toEqual(['Late'])
  events.tell({ type: 'pptx.slide.changed.v1', ...onProgram })
  expect(errors()).toEqual([undefined])
})

test('the buttons ask the owner for the next slide, in a running show beyond its last one, too', async () => {
  const { events, sent, actions, show, renderPresentationTransport } = desk()
  events.tell({ type: 'pptx.ready.v1', material: still, frame })
  events.tell({ type: 'pptx.ready.v1', material: live, frame: { slide: 9, slideCount: 9 } })
  show('still', 'live')
  const place = { kind: 'presentation', pageCount: 9, playing: false }
  expect(renderPresentationTransport).toHaveBeenLastCalledWith({
    preview: { ...place, materialId: 'still', page: 2 },
    program: { ...place, materialId: 'live', page: 9, stepsItself: true },
  })
  await actions.transport('preview', 'next')
  await actions.transport('preview', 'restart')
  await actions.transport('program', 'next')
  await actions.seek('program', 4, { preview: false })
  const [onPreview, onProgram] = [
    { materialId: 'still', surface: 'preview' },
    { materialId: 'live', surface: 'program' },
  ]
  expect(sent).toEqual([
    ['pptx.playback.control.v1', { ...onPreview, action: 'next' }],
    ['pptx.playback.control.v1', { ...onPreview, action: 'first' }],
    ['pptx.playback.control.v1', { ...onProgram, action: 'next' }],
    ['pptx.slide.change.v1', { ...onProgram, slide: 4, purpose: 'navigation' }],
  ])
})

test('the operator hears of a slide that does not come, but not of one that he passed over', async () => {
  const { events, actions, show, failures, report, cards } = desk()
  events.tell({ type: 'pptx.ready.v1', material: still, frame })
  show(null, 'still')
  for (const message of ['[PPTX_SELECTION_SUPERSEDED] Выбор слайда устарел.', '[ENOSPC] no space left on device']) {
    failures.push(new Error(message))
    await actions.transport('program', 'next')
  }
  const failure = { code: 'ENOSPC', message: expect.stringContaining('закончилось место') as string }
  expect(report.mock.calls).toMatchObject([[failure, 'program']])
  expect(cards()).toEqual(['still: ready'])
})

const [assign, take, enter] = [
  ['scene.preview.assign.v1', { materialId: 'live' }],
  ['scene.take.v1', { transition: { type: 'cut', durationMs: 0 } }],
  ['pptx.control.enter.v1', { materialId: 'live' }],
]
test.each([
  [null, null, [assign, take, enter]],
  ['live', 'still', [take, enter]],
  [null, 'live', [enter]],
])('whoever enters a show has it on air first: with %s on Preview and %s on Program', async (preview, program, expected) => {
  const { sent, actions, show } = desk()
  show(preview, program)
  await actions.enter('live')
  expect(sent).toEqual([...expected, 'keys for program'])
})

test('a protected show is opened as the operator answers', async () => {
  const { events, sent } = desk()
  for (const label of ['Открыть для чтения', 'Отмена']) {
    events.tell({ type: 'pptx.readonly.required.v1', materialId: 'live', material: live })
    expect(document.querySelector('.app-confirm-text')?.textContent).toContain('«live» защищена от изменения')
    const button = [...document.querySelectorAll<HTMLElement>('dialog button')].find(({ textContent }) => textContent === label)
    button?.click()
    await vi.waitFor(() => expect(document.querySelector('dialog')).toBeNull())
  }
  await vi.waitFor(() => expect(sent).toHaveLength(2))
  const answer = (accepted: boolean) => ['pptx.readonly.confirm.v1', { materialId: 'live', accepted }]
  expect(sent).toEqual([answer(true), answer(false)])
})

test('two quick presses save one document, and its failure is told', async () => {
  const exportPdf = vi.fn(async () => Promise.reject(new Error('Диск не отвечает.')))
  const { actions } = desk(exportPdf)
  await Promise.all([actions.exportPdf('still'), actions.exportPdf('still')])
  expect(exportPdf).toHaveBeenCalledTimes(1)
  expect(document.querySelector('.app-confirm-text')?.textContent).toBe('Диск не отвечает.')
})
