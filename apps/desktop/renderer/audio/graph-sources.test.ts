import { expect, test } from 'vitest'
import { materialAudioRoutes } from '#contracts/audio/material-audio-routes.ts'
import { createAudioGraphCoordinator } from '#application/audio/audio-graph-coordinator.ts'
import { createGraphSources } from './graph-sources.ts'

const look = { sourceKind: 'video', bus: 'material' } as const
const routes = materialAudioRoutes({})

function openSources() {
  const done = async () => undefined
  const graph = createAudioGraphCoordinator({ runtime: { prepare: done, commit: done, rollback: done, dispose: done } as never })
  const sources = createGraphSources({ graph, idFactory: () => crypto.randomUUID(), now: () => 'now' })
  const reached = (place: 'stream' | 'custom-1') =>
    Object.fromEntries(Object.entries(graph.snapshot().sources).map(([id, { routes }]) => [id, routes?.[place]]))
  return { sources, reached }
}

test('what gets its place while another program goes on the stream has the right one in the end', async () => {
  const { sources, reached } = openSources()
  for (const id of ['known', 'moved', 'new']) await sources.attach(id, look)
  for (const id of ['known', 'moved']) await sources.setRole(id, { surface: 'program', routes })

  await Promise.all([
    sources.setRole('new', { surface: 'program', routes }),
    sources.setMode('custom'),
    sources.setRole('moved', { surface: 'shared', routes }),
  ])
  expect(reached('stream')).toEqual({ known: false, moved: true, new: false })
})

test('what a further output plays is heard there only while it shows that, and by its stream all the time', async () => {
  const { sources, reached } = openSources()
  await sources.setMode('physical-1')
  await sources.attach('first', look)
  await sources.setRole('first', { surface: 'physical-1', routes })
  await sources.setOutputHeard('physical-1', false)
  await sources.attach('next', look)
  await sources.setRole('next', { surface: 'physical-1', routes })
  expect(reached('custom-1')).toEqual({ first: false, next: false })
  expect(reached('stream')).toEqual({ first: true, next: true })
  await sources.setOutputHeard('physical-1', true)
  expect(reached('custom-1')).toEqual({ first: true, next: true })
})
