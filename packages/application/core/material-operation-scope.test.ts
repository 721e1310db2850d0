import { expect, test } from 'vitest'
import { createMaterialOperationScope } from './material-operation-scope.ts'

test('work belongs to the project, the epoch and the signal it began with', () => {
  let session = 1
  const scope = createMaterialOperationScope({ snapshot: () => ({ projectId: 'same' }), sessionToken: () => session })
  const request = new AbortController()
  const cancelled = scope.begin({ signal: request.signal })
  request.abort()
  expect(scope.current(cancelled)).toBe(false)

  for (const end of [() => (session += 1), scope.invalidate, scope.dispose]) {
    const token = scope.begin()
    expect(scope.current(token)).toBe(true)
    end()
    expect(() => scope.assertCurrent(token)).toThrow(
      expect.objectContaining({
        code: 'MATERIAL_OPERATION_SUPERSEDED',
        message: 'Операция материала относится к уже закрытому проекту.',
      }),
    )
  }
  expect(scope.current(scope.begin())).toBe(false)
})

test('without session tokens the open project itself counts', () => {
  let open: { projectId: string } | null = { projectId: 'a' }
  const scope = createMaterialOperationScope({ snapshot: () => open })
  const token = scope.begin()
  open = null
  expect([scope.current(token), scope.current(scope.begin())]).toEqual([false, true])
})
