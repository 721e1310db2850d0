import { expect, test, vi } from 'vitest'
import { createImportsUnderWay } from './imports-under-way.ts'

test.each(['before', 'after'])('a file is added once that a page asked for just %s it ended', async (moment) => {
  const imports = createImportsUnderWay(() => 'project')
  const add = vi.fn(async () => 'added')
  const ask = () => imports.answer({ type: 'material.video.import.v1', payload: { location: '/film.mp4' } }, add)
  if (moment === 'after') imports.leave()
  const first = ask()
  if (moment === 'before') imports.leave()
  expect(await Promise.all([first, ask()])).toEqual(['added', 'added'])
  expect(add).toHaveBeenCalledOnce()
  // The operator may want it a second time.
  await ask()
  expect(add).toHaveBeenCalledTimes(2)
})
