import { expect, test, vi } from 'vitest'
import { testProject } from '#contracts/project/test-project.ts'
import type { UnsavedWork } from './project-application-service.ts'
import { createUnsavedWorkKeeper } from './unsaved-work.ts'

/** A studio with an open project that has no changes of its own. */
function setUp(stored: UnsavedWork | null = null, refreshMs = 30_000) {
  let tell: (event: { type: string }) => void = () => {}
  const project = testProject()
  const saved: (UnsavedWork | null)[] = []
  let isFull = false
  const onFailure = vi.fn()
  const keeper = createUnsavedWorkKeeper({
    service: {
      unsavedWork: ({ hasMore = false } = {}) => (hasMore ? { location: '/show', project } : null),
      resume: () => tell({ type: 'project.created.v1' }),
      subscribe: () => () => {},
    },
    coordinator: {
      snapshot: () => project,
      subscribe: (listener) => ((tell = listener as typeof tell), () => void (tell = () => {})),
      hasUnsavedChanges: () => false,
    },
    file: {
      load: async () => stored,
      async save(work) {
        if (isFull) throw new Error('ENOSPC')
        saved.push(work)
      },
      remove: async () => void saved.push(null),
    },
    onFailure,
    pauseMs: 0,
    refreshMs,
  })
  const settled = () => new Promise((resolve) => setTimeout(resolve, 5))
  return { keeper, saved, settled, onFailure, tell: (type: string) => tell({ type }), fill: () => (isFull = true) }
}

test('what panes have not finished is kept with the project, comes back with it, and ends with it', async () => {
  const { keeper, saved, settled, tell } = setUp()
  keeper.keepUnfinished('drafts', [1])
  await settled()
  expect(saved.splice(0)).toMatchObject([{ location: '/show', unfinished: { drafts: [1] } }])
  tell('project.saved.v1')
  expect(keeper.unfinished()).toEqual({ drafts: [1] })
  tell('project.committed.v1')
  expect(keeper.unfinished()).toEqual({})

  const next = setUp({ location: '/show', project: testProject(), unfinished: { drafts: [2] } })
  await next.keeper.resume()
  await next.settled()
  expect(next.saved).toMatchObject([{ unfinished: { drafts: [2] } }])
})

test('unsaved work is kept anew while nobody changes it: its films move on', async () => {
  const { keeper, saved } = setUp(null, 5)
  keeper.keepUnfinished('drafts', [1])
  await expect.poll(() => saved.filter((work) => work !== null).length).toBeGreaterThan(2)
  await keeper.finish({ decided: true })
})

test('work that can not be kept is told once', async () => {
  const { keeper, settled, onFailure, fill } = setUp()
  fill()
  for (const value of [1, 2]) {
    keeper.keepUnfinished('drafts', value)
    await settled()
  }
  expect(onFailure).toHaveBeenCalledOnce()
})

test('a save that ends only while the studio does leaves nothing to bring back', async () => {
  const { keeper, saved, settled, tell } = setUp()
  await keeper.finish({ decided: false })
  saved.length = 0
  tell('project.saved.v1')
  await settled()
  expect(saved).toEqual([null])
})
