import { expect, test } from 'vitest'
import { codedError } from '#contracts/core/coded-error.ts'
import { explainProjectFailure } from './explain-project-failure.ts'

const notWritten = (cause: string) =>
  codedError('PROJECT_ATOMIC_WRITE_FAILED', 'Не удалось атомарно сохранить проект.', { details: { cause } })
const errno = (code: string) => codedError(code, `${code}: something, lstat '/tmp/show.lyrstudio2'`)
const invalid = Object.assign(codedError('PROJECT_PAGES_INVALID', 'workspace.catalog.pages должен быть массивом.'), {
  name: 'ProjectContractError',
})

test.each([
  [
    'project.save.v1',
    notWritten('ENOSPC: no space left on device, write'),
    /^\[PROJECT_ATOMIC_WRITE_FAILED\] Не удалось .* нет места/,
  ],
  ['project.save-as.v1', notWritten('EROFS: read-only file system, open'), /нельзя записывать/],
  ['project.save-as.v1', notWritten("EINVAL: invalid argument, open '/tmp/.19:30.tmp'"), /другое имя/],
  ['project.save.v1', notWritten('EFBIG: file too large, write'), /другой диск/],
  ['project.save.v1', codedError('ENOTDIR', "ENOTDIR: not a directory, mkdir '/tmp/Anna's/Флешка'"), /\] Проверьте диск/],
  ['project.open.v1', errno('ENOENT'), /^\[PROJECT_OPERATION_FAILED\] Файл проекта не найден/],
  ['project.open.v1', new Error('PROJECT_CANDIDATE_STALE'), /Откройте файл ещё раз\.$/],
  ['project.open.v1', invalid, /^\[PROJECT_FILE_DAMAGED\] Файл проекта повреждён/],
  ['project.open.v1', codedError('SHOW_QUEUE_INVALID', 'Не удалось прочитать шаги очереди.'), /^\[PROJECT_FILE_DAMAGED\]/],
  ['project.recover-previous.v1', errno('ENOENT'), /нет предыдущей копии/],
])('%s: %s', (type, failure, sentence) => {
  const { message } = explainProjectFailure(type, failure, { hasCopy: true }) as Error
  expect(message).toMatch(sentence)
  expect(message).not.toMatch(/\/tmp|workspace|ENO/)
})

test('a failure without advice stays as it is', () => {
  const failure = codedError('PROJECT_SAVE_SUPERSEDED', 'Проект изменился до сохранения.')
  expect(explainProjectFailure('project.save.v1', failure, { hasCopy: true })).toBe(failure)
})

test('a copy is promised only where there is one', () => {
  const { message } = explainProjectFailure('project.open.v1', invalid, { hasCopy: false }) as Error
  expect(message).toMatch(/^\[PROJECT_READ_FAILED\] .*предыдущей копии у него нет/)
})
