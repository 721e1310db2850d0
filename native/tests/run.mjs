// node native/tests/run.mjs: the native code's own tests, under the address, undefined-behaviour and thread sanitizers.
import { spawnSync } from 'node:child_process'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

const native = dirname(dirname(fileURLToPath(import.meta.url)))

function run(command, ...args) {
  const { status, signal } = spawnSync(command, args, { stdio: ['ignore', 'inherit', 'inherit'] })
  if (status !== 0) throw new Error(`${command} ${args[0] ?? ''} ended with ${signal ?? status}`)
}

for (const sanitizers of ['address,undefined', 'thread']) {
  const folder = join(native, '../build/cmake', sanitizers.replace(',', '-'))
  run('cmake', '-S', native, '-B', folder, `-DLYR_SANITIZE=${sanitizers}`, '--log-level=WARNING')
  run('cmake', '--build', folder, '--parallel', '4', '--', '--quiet')
  console.log(`Sanitizers: ${sanitizers}`)
  for (const test of ['pool_test', 'core_test']) run(join(folder, test))
}
