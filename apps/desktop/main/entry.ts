import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { askPlace, unansweredQuestions } from '#adapters/files/within-reach.ts'
import { errorMessage } from '#contracts/core/coded-error.ts'
import { startShell } from '#platform/start.ts'
import { planOf, printPlan } from '../composition/composition.ts'
import { parseStudioOptions, type StudioOptions } from './options.ts'
import { ROOT_STEPS } from './plan.ts'
import { SECTIONS } from './sections/index.ts'
import { runStudio } from './studio.ts'

// Built to build/main/entry.js.
const applicationFolder = dirname(dirname(dirname(fileURLToPath(import.meta.url))))

// Many systems keep /tmp in memory, and among the studio's temporary files are copies of whole films.
process.env['TMPDIR'] ??= '/var/tmp'

const defaultUserData = () => join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'lyr-studio')

async function start(options: StudioOptions): Promise<void> {
  const shell = await startShell({
    headless: options.headless,
    userData: options.userData ?? defaultUserData(),
    pagesFolder: join(applicationFolder, 'build/pages'),
    applicationFolder,
    askPlace,
    unansweredQuestions,
    ...(options.remoteDebuggingPort === undefined ? {} : { remoteDebuggingPort: options.remoteDebuggingPort }),
  })
  await runStudio(shell)
}

try {
  const options = parseStudioOptions(process.argv.slice(2))
  if (options.printPlan) console.log(printPlan(planOf(ROOT_STEPS, SECTIONS)))
  else await start(options)
} catch (error) {
  console.error(`The studio could not start. ${errorMessage(error)}`)
  process.exit(1)
}
