import { expect, test, vi } from 'vitest'
import { settleOwners } from './settle-owners.ts'

test('all owners are disposed before their failures are reported together', async () => {
  const last = vi.fn(() => new Promise((resolve) => setTimeout(resolve, 5)))
  const now = new Error('now')
  const later = new Error('later')
  const disposers = [
    () => {
      throw now
    },
    () => Promise.reject(later),
    last,
  ]
  const failed = { message: 'Не все ресурсы завершились штатно.', errors: [now, later] }
  await expect(settleOwners(disposers)).rejects.toMatchObject(failed)
  await expect(last.mock.results[0]?.value).resolves.toBeUndefined()
  await expect(settleOwners(disposers, 'Окна.')).rejects.toThrow('Окна.')
  await expect(settleOwners([last])).resolves.toBeUndefined()
})
