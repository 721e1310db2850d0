import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { isMoving } from './is-moving.ts'

test.each([
  ['apng', 2, true],
  ['apng', 1, false],
  ['gif', 2, true],
])('a picture of %s with %i frames', async (format, frames, moves) => {
  const input = ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc2=s=64x64', '-frames:v', String(frames)]
  expect(await isMoving(execFileSync('ffmpeg', [...input, '-f', format, '-']))).toBe(moves)
})
