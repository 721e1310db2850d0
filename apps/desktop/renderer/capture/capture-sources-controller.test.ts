// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { createPublisher } from '#application/core/publisher.ts'
import type { DomainEvent } from '#contracts/core/envelopes.ts'
import { testMaterial } from '#contracts/project/test-project.ts'
import { createCaptureSourcesController } from './capture-sources-controller.ts'

/** Whatever is asked of it answers with nothing. */
const silent = (own: object = {}): never =>
  new Proxy(own, { get: (_, name) => Reflect.get(own, name) ?? silent(() => () => {}) }) as never

test('a camera keeps the name that the operator has given it when another device comes', () => {
  document.body.innerHTML = '<div id="captureMaterials"></div><div id="videoInputHealth"></div><div id="lowerWorkspace"></div>'
  Object.assign(navigator, { mediaDevices: Object.assign(new EventTarget(), { enumerateDevices: async () => [] }) })
  const [captureEvents, materialSettingsEvents] = [createPublisher<DomainEvent>(), createPublisher<DomainEvent>()]
  createCaptureSourcesController({
    ...{ document, window, videos: undefined, idFactory: () => '', now: () => '' },
    ...{ audioContext: silent(), openReceiver: silent(), audioGraph: silent(), navigation: silent() },
    bridge: silent({ captureEvents, materialSettingsEvents }),
  })
  const named = (id: string, name: string) => ({ material: { ...testMaterial(id, 'capture'), name }, frame: {} })
  captureEvents.publish({ type: 'capture.ready.v1', ...named('left', 'USB Video') })
  materialSettingsEvents.publish({ type: 'material.settings.changed.v1', ...named('left', 'Ведущий') })
  captureEvents.publish({ type: 'capture.ready.v1', ...named('right', 'USB Video') })
  const names = [...document.querySelectorAll('.media-title-name')].map(({ textContent }) => textContent)
  expect(names).toEqual(['Ведущий', 'USB Video'])
})
