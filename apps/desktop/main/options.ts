import { resolve } from 'node:path'
import { parseArgs } from 'node:util'

export interface StudioOptions {
  readonly headless: boolean
  readonly userData: string | undefined
  readonly remoteDebuggingPort: number | undefined
  readonly printPlan: boolean
}

/** Reads the command line. Anything that can't be understood is one clear sentence, not a half-configured studio. */
export function parseStudioOptions(argv: readonly string[]): StudioOptions {
  const { values } = parseArgs({
    args: [...argv],
    options: {
      headless: { type: 'boolean', default: false },
      'user-data': { type: 'string' },
      'remote-debugging-port': { type: 'string' },
      'print-plan': { type: 'boolean', default: false },
    },
  })
  const port = values['remote-debugging-port']
  if (port !== undefined && !(/^\d{1,5}$/.test(port) && Number(port) <= 65_535))
    throw new Error(`--remote-debugging-port wants a port number, not "${port}".`)
  return {
    headless: values.headless,
    userData: values['user-data'] === undefined ? undefined : resolve(values['user-data']),
    remoteDebuggingPort: port === undefined ? undefined : Number(port),
    printPlan: values['print-plan'],
  }
}
