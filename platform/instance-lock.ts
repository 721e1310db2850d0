import { createHash } from 'node:crypto'
import { connect, createServer, type Server } from 'node:net'

const LONGEST_MESSAGE = 64 * 1024
const HANDOVER_LIMIT = 2_000

export interface Launch {
  readonly argv: readonly string[]
  readonly workingFolder: string
}

function parseLaunch(text: string): Launch | undefined {
  try {
    const launch = JSON.parse(text) as Partial<Launch>
    const { argv, workingFolder } = launch
    const valid = Array.isArray(argv) && argv.every((word) => typeof word === 'string') && typeof workingFolder === 'string'
    return valid ? { argv, workingFolder } : undefined
  } catch {
    return undefined
  }
}

/**
 * One running studio for a folder. The lock is a name that the system itself takes back when its holder ends, however
 * it ends: nothing stale can be left.
 */
export function createInstanceLock(onLaunch: (launch: Launch) => void) {
  let held: Server | undefined
  let handover: Promise<void> = Promise.resolve()

  function request(folder: string, launch: Launch): boolean {
    if (held) return true
    const name = `\0lyr-studio-${createHash('sha256').update(`${process.getuid?.()} ${folder}`).digest('hex')}`
    const attempt = createServer((caller) => {
      let text = ''
      caller.setEncoding('utf8')
      caller.on('data', (chunk: string) => {
        text += chunk
        if (text.length > LONGEST_MESSAGE) caller.destroy()
      })
      caller.on('error', () => undefined)
      caller.on('end', () => {
        const refused = parseLaunch(text)
        if (refused) onLaunch(refused)
        caller.end()
      })
    })
    // Such names are taken at once; the error, told later, only repeats what `listening` says.
    attempt.on('error', () => undefined)
    attempt.listen(name)
    if (attempt.listening) {
      attempt.unref()
      held = attempt
      return true
    }
    handover = tellHolder(name, launch)
    return false
  }

  function tellHolder(name: string, launch: Launch): Promise<void> {
    return new Promise((resolve) => {
      const holder = connect(name)
      holder.setTimeout(HANDOVER_LIMIT, () => holder.destroy())
      holder.on('error', () => undefined)
      holder.on('close', () => resolve())
      holder.resume()
      holder.end(JSON.stringify(launch))
    })
  }

  return Object.freeze({
    request,
    /** Resolves when the holder has heard of the refused launch. */
    handedOver: () => handover,
    /** Lets others in before this process has ended. */
    release(): void {
      held?.close()
      held = undefined
    },
  })
}
