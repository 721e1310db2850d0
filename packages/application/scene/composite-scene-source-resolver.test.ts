import { expect, test } from 'vitest'
import { createCompositeSceneSourceResolver } from './composite-scene-source-resolver.ts'
import { createPlayedLeases } from './played-studio.ts'

test('the first service that knows the material answers; nobody else is asked', async () => {
  const asked: string[] = []
  const service = (name: string, answers: boolean) => ({
    resolveSceneSource(materialId: string) {
      asked.push(name)
      return answers ? { materialId, presentation: { kind: name } } : null
    },
  })
  const services = [service('image', false), service('pdf', true), service('video', true)]
  const resolver = createCompositeSceneSourceResolver({ services })
  expect(await resolver.resolve('m', {})).toMatchObject({ presentation: { kind: 'pdf' } })
  expect(asked).toStrictEqual(['image', 'pdf'])
  const nobody = createCompositeSceneSourceResolver({ services: [service('image', false)] })
  await expect(nobody.resolve('m', {})).rejects.toMatchObject({ code: 'SCENE_SOURCE_NOT_READY' })
  expect(nobody.canRestore('m')).toBe(true)
})

test('an answer that comes after the question was taken back is released', async () => {
  const leases = createPlayedLeases()
  const question = new AbortController()
  const slow = {
    async resolveSceneSource(materialId: string) {
      question.abort(new Error('superseded'))
      return { materialId, presentation: { kind: 'image' }, resourceLease: leases.give('late') }
    },
  }
  const resolver = createCompositeSceneSourceResolver({ services: [slow] })
  await expect(resolver.resolve('m', { signal: question.signal })).rejects.toThrow('superseded')
  expect(leases.open.size).toBe(0)
})
