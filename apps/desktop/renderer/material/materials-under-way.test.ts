import { expect, test } from 'vitest'
import { createMaterialsUnderWay } from './materials-under-way.ts'

test('files that the project before was to get are no work of the open one', async () => {
  let session = 'a:1'
  const underWay = createMaterialsUnderWay(undefined, () => session)
  const before = underWay.begin({ catalogScope: 'studio' }, ['/film.ts'])
  session = 'b:2'
  expect([underWay.isBusy(), underWay.waiting(), await underWay.whenDone()]).toEqual([false, [], []])
  const own = underWay.begin({ catalogScope: 'studio' }, ['/song.mp3'])
  const added = underWay.whenDone()
  before.failed({ ok: false, error: { code: 'REPLACED', message: 'Проект изменился.' } })
  before.end()
  own.end()
  expect(await added).toEqual([])
})
