import { describe, expect, it } from 'vitest'
import { build, createComposition, planOf } from './composition.ts'

const settle = (disposers: readonly (() => unknown)[]) => Promise.all(disposers.map((dispose) => dispose()))

describe('composition', () => {
  it('builds steps in their order, and a step that several fill in theirs', async () => {
    const built: string[] = []
    const step = (name: string) => () => void built.push(name)
    const steps = { 1: 'first', 2: 'second', 3: 'third' } as const
    const late = { name: 'late', steps: { 3: step('c') } }
    const early = { name: 'early', steps: { 1: step('a') } }
    const plan = planOf(steps, [late, early])
    expect(plan.map(({ section }) => section)).toEqual(['early', undefined, 'late'])
    await build(undefined, plan)
    expect(built).toEqual(['a', 'c'])
    const shared = planOf(steps, [late, { name: 'other', steps: { 3: step('x') } }])
    expect(shared.at(-1)?.section).toBe('late, other')
    built.length = 0
    await build(undefined, shared)
    expect(built).toEqual(['c', 'x'])
  })

  it('closes by place, lets neighbours close together, and ends a step at its first failure', async () => {
    const composition = createComposition<object, object, 'media' | 'project'>(settle)
    const log: string[] = []
    const slow = (name: string) => async () => {
      log.push(`${name} starts`)
      await new Promise((resolve) => setTimeout(resolve, 5))
      log.push(`${name} ends`)
    }
    composition.atShutdown('media', 2, slow('b'), { together: true })
    composition.atShutdown('media', 2, slow('c'), { together: true })
    composition.atShutdown('media', 1, slow('a'))
    composition.atShutdown('media', 3, slow('d'), { together: true })
    await composition.runShutdown('media')
    const whole = ['a starts', 'a ends', 'b starts', 'c starts', 'b ends', 'c ends', 'd starts', 'd ends']
    expect(log).toEqual(whole)

    composition.atShutdown('project', 1, () => Promise.reject(new Error('stuck')))
    composition.atShutdown('project', 2, () => log.push('never'))
    composition.atShutdown('project', 3, () => log.push('whatever happened'), { always: true })
    await expect(composition.runShutdown('project')).rejects.toThrow('stuck')
    expect(log).not.toContain('never')
    expect(log).toContain('whatever happened')
  })
})
