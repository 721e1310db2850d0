import { execFile } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'

test('the native code keeps its promises under the sanitizers', { timeout: 300_000 }, async () => {
  const { stdout } = await promisify(execFile)(process.execPath, [fileURLToPath(new URL('run.mjs', import.meta.url))])
  expect(stdout.match(/all promises kept/g)).toHaveLength(12)
})
