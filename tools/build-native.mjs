// Builds the C++ components of native/ into build/native. Costs a blink when there is nothing to do.
import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { createRequire } from 'node:module'
import { availableParallelism } from 'node:os'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { markDone, NODE_HEADERS, root } from './setup.mjs'

/** Builds native/ in a tree of its own, which it answers. Costs a blink when there is nothing to do. */
export function buildTree(name, options) {
  const tree = join(root, 'build/cmake', name)
  function run(...command) {
    // Two builds at once, say of a test run and of the studio, would leave half a library behind.
    const { status, stdout, stderr } = spawnSync('flock', [join(tree, 'lock'), ...command], {
      encoding: 'utf8',
      maxBuffer: 1 << 26,
    })
    if (status !== 0) throw new Error(`The native components could not be built:\n${stdout ?? ''}${stderr ?? ''}`)
  }
  mkdirSync(tree, { recursive: true })
  // The build tree looks after changed sources and build files by itself, not after another Node or another place.
  const stampFile = join(tree, 'built')
  const stamp = [tree, ...options].join('\n')
  // A folder that was moved or copied brings a tree that still knows the old place.
  if (!existsSync(stampFile) || readFileSync(stampFile, 'utf8') !== stamp)
    run('cmake', '--fresh', '-S', join(root, 'native'), '-B', tree, ...options)
  // A build that is killed leaves empty files, which the next one would take for whole: films were missing from then on. Without its
  // stamp that one begins anew. After a mistake in a source it goes on.
  rmSync(stampFile, { force: true })
  try {
    run('cmake', '--build', tree, '--parallel', String(availableParallelism()))
  } finally {
    markDone(stampFile, stamp)
  }
  return tree
}

export function buildNative() {
  buildTree('components', [
    `-DNODE_INCLUDE_DIR=${NODE_HEADERS.find((folder) => existsSync(join(folder, 'node_api.h')))}`,
    `-DNODE_ADDON_API_DIR=${dirname(createRequire(import.meta.url).resolve('node-addon-api'))}`,
    `-DCMAKE_LIBRARY_OUTPUT_DIRECTORY=${join(root, 'build/native')}`,
  ])
}

if (process.argv[1] === fileURLToPath(import.meta.url)) buildNative()
