import { expect, test } from 'vitest'
import { materialAudioRoutes } from '#contracts/audio/material-audio-routes.ts'
import { createAudioGraphCoordinator } from '#application/audio/audio-graph-coordinator.ts'
import { createGraphSources } from './graph-sources.ts'

test('what gets its place while another program goes on the stream has the right one in the end', async () => {
  const done = async () => undefined
  const graph = createAudioGraphCoordinator({ runtime: { prepare: done, commit: done, rollback: done, dispose: done } as never })
  const sources = createGraphSources({ graph, idFactory: () => crypto.randomUUID(), now: () => 'now' })
  const look = { sourceKind: 'video', bus: 'material' } as const
  const isStreamed = () =>
    Object.fromEntries(Object.entries(graph.snapshot().sources).map(([id, { routes }]) => [id, routes?.stream]))
  for (const id of ['known', 'moved', 'new']) await sources.attach(id, look)
  const routes = materialAudioRoutes({})
  for (const id of ['known', 'moved']) await sources.setRole(id, { surface: 'program', routes })

  await Promise.all([
    sources.setRole('new', { surface: 'program', routes }),
    sources.setMode('custom'),
    sources.setRole('moved', { surface: 'shared', routes }),
  ])
  expect(isStreamed()).toEqual({ known: false, moved: true, new: false })
})
