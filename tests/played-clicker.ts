import { appendFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'

/** Stands in place of the system's own list of input devices, and of what reads them: a keyboard that is built in, and a clicker. */
const HOOK = `
const fs = require('node:fs')
const Module = require('node:module')
const LIST = '/sys/class/input'
const KEYS = 'fffffffffffffffe'
const devices = {
  event0: { name: 'Keyboard', phys: 'isa/input0', bustype: '0011', vendor: '0001', product: '0001', key: KEYS },
  event1: { name: 'Presenter', phys: 'usb-1/input0', bustype: '0003', vendor: '046d', product: 'c540', key: KEYS },
}
const { readdirSync, readFileSync, accessSync } = fs
fs.readdirSync = (path, ...rest) => (path === LIST ? Object.keys(devices) : readdirSync(path, ...rest))
fs.readFileSync = (path, ...rest) => {
  const [, name, field] = /^.sys.class.input.(event\\d+).device.*?(\\w+)$/.exec(String(path)) ?? []
  return name === undefined ? readFileSync(path, ...rest) : devices[name][field]
}
fs.accessSync = (path, ...rest) => (/^.dev.input./.test(path) ? undefined : accessSync(path, ...rest))
Module.syncBuiltinESMExports()

class ClickerNode {
  seen = this.all().length
  all() {
    return readFileSync(__filename + '.presses', 'utf8').split('\\n').slice(0, -1)
  }
  read() {
    const all = this.all()
    const fresh = all.slice(this.seen).map((line) => JSON.parse(line))
    this.seen = all.length
    return fresh
  }
  close() {}
}
const load = Module._extensions['.node']
Module._extensions['.node'] = (module, file) =>
  file.endsWith('lyr_clicker.node') ? (module.exports = { ClickerNode }) : load(module, file)
`

/** A clicker for a studio that is started with this environment. Keys are named by the numbers that USB gives them. */
export async function playClicker(folder: string) {
  const hook = join(folder, 'played-clicker.cjs')
  const presses = `${hook}.presses`
  await writeFile(hook, HOOK)
  await writeFile(presses, '')
  return {
    environment: { NODE_OPTIONS: `--require ${hook}` },
    async press(...keys: readonly number[]): Promise<void> {
      const events = keys.flatMap((usage) => [1, 0].map((value) => JSON.stringify({ usagePage: 7, usage, value })))
      await appendFile(presses, events.map((event) => `${event}\n`).join(''))
    },
  }
}
