// node native/tests/run.mjs: the native code's own tests, under the address, undefined-behaviour and thread sanitizers.
import { execFile } from 'node:child_process'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { buildTree } from '../../tools/build-native.mjs'

const execute = promisify(execFile)

async function run(command, ...args) {
  try {
    return (await execute(command, args, { maxBuffer: 1 << 26 })).stdout
  } catch (error) {
    throw new Error(`${command} ${args.join(' ')} failed:\n${error.stdout}${error.stderr}`, { cause: error })
  }
}

async function testUnder(sanitizers) {
  const tree = buildTree(sanitizers.replace(',', '-'), [`-DLYR_SANITIZE=${sanitizers}`])
  let report = `Sanitizers: ${sanitizers}\n`
  for (const test of ['pool_test', 'picture_test', 'core_test', 'encoder_test', 'pages_test', 'window_test'])
    report += await run(join(tree, test))
  return report
}

console.log((await Promise.all(['address,undefined', 'thread'].map(testUnder))).join(''))
