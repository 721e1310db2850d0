/*
 * Starts two sleeping processes under made-up names and checks that the argument ends the first,
 * while the second, whose argument merely begins the same way, lives on.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect, test } from 'vitest'
import { endProcessesWith } from './process-table.ts'

test('ends what carries the argument, also when it joined its arguments, and nobody else', async () => {
  const folder = `--user-data-dir=/tmp/left-${process.pid}`
  // All names go into one argv0, so /proc shows them joined by spaces, with no zero byte between.
  const start = (...names: readonly string[]) => spawn('sleep', ['60'], { argv0: names.join(' ') })
  const left = start('browser', folder, '--quiet')
  const other = start('browser', `${folder}-2`)
  await Promise.all([left, other].map((one) => once(one, 'spawn')))
  const ends = [left, other].map((one) => once(one, 'exit'))
  endProcessesWith(folder)
  expect(await ends[0]).toEqual([null, 'SIGKILL'])
  expect(other.exitCode ?? other.signalCode).toBe(null)
  other.kill()
  await ends[1]
})
