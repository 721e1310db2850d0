// npm start: installs what is missing, builds what changed, opens the studio.
import { writeDesktopEntry } from './desktop-entry.mjs'
import { setUp } from './setup.mjs'

const endTurn = setUp()
writeDesktopEntry()
const { buildIfChanged } = await import('./build-if-changed.mjs')
await buildIfChanged()
endTurn()
await import('../build/main/entry.js')
