import { expect, test, vi } from 'vitest'
import { createOnce } from './once.ts'

test('what is needed by many is done once, and tried again after a failure', async () => {
  const task = vi.fn().mockRejectedValueOnce(new Error('full')).mockResolvedValue('folder')
  const folder = createOnce<string>(task)

  expect(await folder.result()).toBeUndefined()
  const first = await Promise.allSettled([folder.run(), folder.run(), folder.result()])
  expect(first.map(({ status }) => status)).toEqual(['rejected', 'rejected', 'fulfilled'])
  expect(await Promise.all([folder.run(), folder.run(), folder.result()])).toEqual(['folder', 'folder', 'folder'])
  expect(task).toHaveBeenCalledTimes(2)
})
