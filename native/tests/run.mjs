// node native/tests/run.mjs: the native code's own tests, under the address, undefined-behaviour and thread sanitizers.
import { execFile } from 'node:child_process'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'

const native = dirname(dirname(fileURLToPath(import.meta.url)))
const execute = promisify(execFile)

async function run(command, ...args) {
  try {
    return (await execute(command, args, { maxBuffer: 1 << 26 })).stdout
  } catch (error) {
    throw new Error(`${command} ${args.join(' ')} failed:\n${error.stdout}${error.stderr}`, { cause: error })
  }
}

async function testUnder(sanitizers) {
  const folder = join(native, '../build/cmake', sanitizers.replace(',', '-'))
  await run('cmake', '-S', native, '-B', folder, `-DLYR_SANITIZE=${sanitizers}`)
  await run('cmake', '--build', folder, '--parallel', '4')
  let report = `Sanitizers: ${sanitizers}\n`
  for (const test of ['pool_test', 'picture_test', 'core_test', 'encoder_test', 'pages_test', 'window_test'])
    report += await run(join(folder, test))
  return report
}

console.log((await Promise.all(['address,undefined', 'thread'].map(testUnder))).join(''))
