// npm start: installs what is missing, builds what changed, opens the studio.
import { setUp } from './setup.mjs'

setUp()
const { buildIfChanged } = await import('./build-if-changed.mjs')
await buildIfChanged()
await import('../build/main/entry.js')
