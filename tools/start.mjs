// npm start: installs what is missing, builds what changed, opens the studio.
import { writeDesktopEntry } from './desktop-entry.mjs'
import { setUp } from './setup.mjs'

setUp()
writeDesktopEntry()
const { buildIfChanged } = await import('./build-if-changed.mjs')
await buildIfChanged()
await import('../build/main/entry.js')
