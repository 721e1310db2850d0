// Desktops name a program and give it its sign by an entry that they know. Without one the studio's windows are "Chromium" to them.
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { root } from './setup.mjs'

/** The class of the studio's windows, too. */
const NAME = 'lyr-studio'

/** A path as one word of a command. */
const quoted = (path) =>
  `"${path
    .replaceAll(/["`$\\]/g, '\\$&')
    .replaceAll('\\', '\\\\')
    .replaceAll('%', '%%')}"`

const entry = `[Desktop Entry]
Type=Application
Name=LYR Studio
Name[ru]=ЛИР Студия
Icon=${join(root, 'assets/morvane-studio-icon-1024.png').replaceAll('\\', '\\\\')}
Exec=${quoted(process.execPath)} ${quoted(join(root, 'tools/start.mjs'))}
StartupWMClass=${NAME}
NoDisplay=true
`

export function writeDesktopEntry() {
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), '.local/share'), 'applications')
  const file = join(folder, `${NAME}.desktop`)
  try {
    if (readFileSync(file, 'utf8') === entry) return
  } catch {
    // There is none yet.
  }
  try {
    mkdirSync(folder, { recursive: true })
    writeFileSync(file, entry)
  } catch (error) {
    console.warn(`Desktops will call the studio "Chromium": ${error.message}`)
  }
}
