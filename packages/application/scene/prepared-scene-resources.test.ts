import { expect, test, vi } from 'vitest'
import { createPlayedLeases } from './played-studio.ts'
import { createPreparedSceneResources } from './prepared-scene-resources.ts'

const create = () => {
  const leases = createPlayedLeases()
  const resources = createPreparedSceneResources<'preview' | 'program'>()
  return { leases, resources, source: (label: string) => ({ resourceLease: leases.give(label) }) }
}

test('a commit hands over what it names and releases everything it replaces', async () => {
  const { leases, resources, source } = create()
  resources.begin(1)
  await resources.track(1, 'preview', source('old'))
  resources.commit(1, ['preview'])
  resources.begin(2)
  await resources.track(2, 'preview', source('new'))
  await resources.track(2, 'program', source('unnamed'))
  resources.commit(2, ['preview'])
  expect(() => resources.commit(2, ['preview'])).toThrow('Кандидат сцены устарел.')
  await resources.whenIdle()
  expect([...leases.open]).toStrictEqual(['new#2'])
})

test('a change that was overtaken releases what still arrives for it', async () => {
  const { leases, resources, source } = create()
  resources.begin(1)
  await resources.track(1, 'preview', source('early'))
  resources.begin(2)
  await expect(resources.track(1, 'program', source('late'))).rejects.toMatchObject({ code: 'SCENE_CANDIDATE_STALE' })
  await resources.discard(2)
  await expect(resources.track(2, 'program', source('later'))).rejects.toThrow('Подготовка сцены уже отменена.')
  await resources.track(1, 'program', {})
  await resources.whenIdle()
  expect([leases.open.size, leases.twice]).toStrictEqual([0, []])
})

test('a lease that a source hands out again stays as long as a surface needs it', async () => {
  const { leases, resources, source } = create()
  const shared = source('shared')
  resources.begin(1)
  await resources.track(1, 'preview', shared)
  resources.commit(1, ['preview'])
  resources.begin(2)
  await resources.track(2, 'program', shared)
  await resources.discard(2)
  expect(leases.open.size).toBe(1)
  resources.begin(3)
  await resources.track(3, 'program', shared)
  resources.commit(3, ['preview', 'program'])
  await resources.whenIdle()
  expect(leases.open.size).toBe(1)
  await resources.dispose()
  expect([leases.open.size, leases.twice]).toStrictEqual([0, []])
})

test('a release that hangs is given up after 5 s and remembered', async () => {
  vi.useFakeTimers()
  try {
    const onError = vi.fn()
    const resources = createPreparedSceneResources<'preview'>({ onError })
    resources.begin(1)
    await resources.track(1, 'preview', { resourceLease: { release: () => new Promise<void>(() => {}) } })
    resources.commit(1, ['preview'])
    const closed = expect(resources.dispose()).rejects.toThrow('Не все источники сцены освободились штатно.')
    await vi.advanceTimersByTimeAsync(5_000)
    await closed
    expect(onError).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ code: 'SCENE_SOURCE_RELEASE_TIMEOUT' }))
  } finally {
    vi.useRealTimers()
  }
})
