// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { createPublisher } from '#application/core/publisher.ts'
import type { DomainEvent } from '#contracts/core/envelopes.ts'
import { testMaterial } from '#contracts/project/test-project.ts'
import { createCaptureSourcesController } from './capture-sources-controller.ts'

/** Whatever is asked of it answers with nothing. */
const silent = (own: object = {}): never =>
  new Proxy(own, { get: (_, name) => Reflect.get(own, name) ?? silent(() => () => {}) }) as never

test('a card keeps its name and says that its camera is muted when another one comes, whatever a stage still shows', async () => {
  document.body.innerHTML = '<div id="captureMaterials"></div><div id="videoInputHealth"></div><div id="lowerWorkspace"></div>'
  Object.assign(navigator, { mediaDevices: Object.assign(new EventTarget(), { enumerateDevices: async () => [] }) })
  const captureEvents = createPublisher<DomainEvent>()
  const materialSettingsEvents = createPublisher<DomainEvent>()
  const sceneEvents = createPublisher<DomainEvent>()
  createCaptureSourcesController({
    ...{ document, window, videos: undefined, idFactory: () => '', now: () => '' },
    ...{ audioContext: silent(), openReceiver: silent(), audioGraph: silent(), navigation: silent() },
    bridge: silent({ captureEvents, materialSettingsEvents, sceneEvents }),
  })
  const named = (id: string, name: string, muted = false) => ({
    material: { ...testMaterial(id, 'capture', { settings: { muted } }), name },
    frame: {},
  })
  captureEvents.publish({ type: 'capture.ready.v1', ...named('left', 'USB Video') })
  materialSettingsEvents.publish({ type: 'material.settings.changed.v1', ...named('left', 'Ведущий', true) })
  const previewPresentation = { kind: 'capture', settings: { muted: false } }
  sceneEvents.publish({ type: 'scene.program.committed.v1', scene: { previewMaterialId: 'left' }, previewPresentation })
  await Promise.resolve()
  captureEvents.publish({ type: 'capture.ready.v1', ...named('right', 'USB Video') })
  const names = [...document.querySelectorAll('.media-title-name')].map(({ textContent }) => textContent)
  expect(names).toEqual(['Ведущий', 'USB Video'])
  const sounds = [...document.querySelectorAll('[data-capture-mute]')].map((button) => button.getAttribute('aria-pressed'))
  expect(sounds).toEqual(['false', 'true'])
})
