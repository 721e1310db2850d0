import { spawn } from 'node:child_process'
import { codedError } from '#contracts/core/coded-error.ts'
import type { Desktop } from './shell.ts'

/** Some programs are only handed over, others keep the opener waiting until they end: by then they stand open. */
const OPENED_AFTER = 3_000

const PUBLIC_ADDRESS = /^(https?|mailto):/i

function open(target: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const fail = (cause?: unknown) =>
      reject(codedError('DESKTOP_OPEN_FAILED', `This desktop has no program to open "${target}" with.`, { cause }))
    const opener = spawn('xdg-open', [target], { stdio: 'ignore', detached: true })
    opener.unref()
    opener.once('error', fail)
    opener.once('exit', (code) => (code === 0 ? resolve() : fail(code)))
    setTimeout(resolve, OPENED_AFTER).unref()
  })
}

/** Hands files and addresses to the programs that this desktop has for them. */
export const desktop: Desktop = Object.freeze({
  openPath: (path: string) => open(path),
  async openExternal(address: string) {
    // Anything else could start a program with the address as its order.
    if (!PUBLIC_ADDRESS.test(address)) throw codedError('ADDRESS_NOT_PUBLIC', `"${address}" is no address of the web.`)
    await open(address)
  },
})
