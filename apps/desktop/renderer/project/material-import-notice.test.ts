// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { createMaterialImportNotice } from './material-import-notice.ts'

test('files are named with the reason for which they failed, and those that failed for another are counted apart', () => {
  const notice = createMaterialImportNotice(document)
  const fail = (location: string, code: string) => notice.show({ ok: false, location, error: { code, message: code } })
  fail('/a.png', 'ENOENT')
  fail('/b.png', 'IMAGE_IMPORT_FAILED')
  fail('/c.png', 'ENOENT')
  const lines = [...document.querySelectorAll('[data-material-import-notice] p')].map(({ textContent }) => textContent)
  expect(lines).toEqual([
    'Файл не найден. Подключите диск или выберите файл заново.',
    '«a.png», «c.png»',
    'По другим причинам не добавлено: 1',
  ])
  notice.dispose()
})
