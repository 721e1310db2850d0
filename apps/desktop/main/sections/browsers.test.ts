import { expect, test } from 'vitest'
import type { OpenedBrowser } from '#application/browser/managed-browsers.ts'
import { PROJECT_SHELL_CHANNELS as CHANNEL } from '#contracts/channels/project-shell-channels.ts'
import { testMaterial, testProject } from '#contracts/project/test-project.ts'
import type { ChildProgram } from '#ports/browser/browser-process.ts'
import type { Shell } from '#platform/shell.ts'
import { createRoot, type Services } from '../root.ts'
import { browsersSection } from './browsers.ts'

/** A browser that is ready at once. */
function playBrowser(slotId: string): ChildProgram {
  const heard: ((message: never) => void)[] = []
  return {
    pid: 1,
    isConnected: () => true,
    hasEnded: () => false,
    send: () => heard.forEach((hear) => hear({ type: 'ready', sourceId: `window:${slotId}:0` } as never)),
    signal: () => {},
    on(name: string, hear: (message: never) => void) {
      if (name === 'message') heard.push(hear)
      return () => {}
    },
  }
}

test.each([
  ['the main desk', 'main'],
  ['a further display', 'physical-1'],
  ['the stream', 'stream'],
])('on %s pages that were added with the same browser get one each, also in place of the page on Preview', async (_, place) => {
  const page = (id: string, browserSlot: number) =>
    testMaterial(id, 'capture', { source: { uri: '', captureKind: 'browser', browserSlot, browserUrl: `https://${id}.org/` } })
  const windows = ['a', 'c'].map((materialId) => ({ id: materialId, materialId }))
  const both = testMaterial('both', 'composition', { composition: { backgroundId: null, frameId: null, windows } as never })
  const project = testProject([page('a', 1), page('b', 2), page('c', 1), both])
  const scene = { previewMaterialId: 'b', programMaterialId: null }
  if (place === 'main') project.workspace.scene = scene
  else if (place === 'stream') project.workspace.streamScene = { previewMaterialId: 'b' }
  else project.workspace.directionScenes = { [place]: scene }

  const root = createRoot({
    application: { folder: () => '' },
    processes: { run: (_script: string, [, , slotId = '']: readonly string[]) => playBrowser(slotId) },
  } as unknown as Shell)
  const provide = (name: keyof Services, service: object) => root.provide(name, service as never)
  provide('interfaceLanguage', { current: () => 'ru' })
  provide('projectCoordinator', { read: (look: (document: typeof project) => unknown) => look(project) })
  provide('captureCatalog', { sources: async () => [1, 2].map((slotId) => ({ id: `window:${slotId}:0` })) })
  let coming = 'b'
  provide('directionScenes', { comingToPreview: (id: string) => (id === place ? coming : undefined) })
  provide('streamScene', { comingToPreview: () => (place === 'stream' ? coming : undefined) })
  browsersSection.steps[72]?.(root)
  const opening = root.contributions('shellRequests').find(({ channel }) => channel === CHANNEL.managedBrowserOpen)

  const open = (id: string, slotId = 1) =>
    opening?.run({ url: `${id}.org`, slotId, reuse: true } as never) as Promise<OpenedBrowser>
  await open('b', 2)
  coming = 'both'
  const layers = await Promise.all([open('a'), open('c')])
  expect(layers.map(({ source }) => source.id)).toEqual(['window:1:0', 'window:2:0'])
})
