// Finds out what this machine lacks to run, build or test the studio, and installs it.
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { accessSync, constants, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const root = dirname(dirname(fileURLToPath(import.meta.url)))

const MINIMUM_NODE = [20, 19]

/** Where the headers of Node lie: most builds bring their own, Debian's come in a package. */
export const NODE_HEADERS = [join(dirname(dirname(process.execPath)), 'include/node'), '/usr/include/node']

/** Debian package to what proves that it is there: a command, or a file of any of the given paths. */
const RUN_PACKAGES = {
  chromium: ['chromium', 'chromium-browser', 'google-chrome'],
  ffmpeg: ['ffmpeg'],
  'libvips-tools': ['vips'],
  'pulseaudio-utils': ['pactl'],
  'libsecret-tools': ['secret-tool'],
  'xdg-utils': ['xdg-open'],
  // Slide decks with animations run on a screen that nobody sees.
  xvfb: ['Xvfb'],
  // People name their files and pages with them.
  'fonts-noto-color-emoji': [
    '/usr/share/fonts/truetype/noto/NotoColorEmoji.ttf',
    '/usr/share/fonts/google-noto-color-emoji-fonts/NotoColorEmoji.ttf',
    '/usr/share/fonts/noto/NotoColorEmoji.ttf',
  ],
  // Documents leave out Arial, Times and Calibri: letters as wide as theirs keep lines and words as they were set.
  'fonts-liberation': [
    '/usr/share/fonts/truetype/liberation/LiberationSans-Regular.ttf',
    '/usr/share/fonts/truetype/liberation2/LiberationSans-Regular.ttf',
    '/usr/share/fonts/liberation-sans/LiberationSans-Regular.ttf',
    '/usr/share/fonts/liberation/LiberationSans-Regular.ttf',
  ],
  'fonts-crosextra-carlito': [
    '/usr/share/fonts/truetype/crosextra/Carlito-Regular.ttf',
    '/usr/share/fonts/google-carlito-fonts/Carlito-Regular.ttf',
    '/usr/share/fonts/TTF/Carlito-Regular.ttf',
  ],
}
const BUILD_PACKAGES = {
  'g++': ['g++'],
  make: ['make'],
  cmake: ['cmake'],
  'libnode-dev': NODE_HEADERS.map((folder) => join(folder, 'node_api.h')),
  'libmpv-dev': ['/usr/include/mpv/client.h'],
  'libasound2-dev': ['/usr/include/alsa/pcm_external.h'],
  'libpulse-dev': ['/usr/include/pulse/pulseaudio.h'],
  'libpng-dev': ['/usr/include/png.h'],
  'libx264-dev': ['/usr/include/x264.h'],
  'libx265-dev': ['/usr/include/x265.h'],
  'libxcb-shm0-dev': ['/usr/include/xcb/shm.h'],
  'libxcb-present-dev': ['/usr/include/xcb/present.h'],
  'libxcb-composite0-dev': ['/usr/include/xcb/composite.h'],
  'libxcb-damage0-dev': ['/usr/include/xcb/damage.h'],
  'libxcb-xfixes0-dev': ['/usr/include/xcb/xfixes.h'],
}
const TEST_PACKAGES = {
  // Several monitors without a desk.
  'xserver-xorg-core': ['/usr/lib/xorg/Xorg'],
  'xserver-xorg-video-dummy': ['/usr/lib/xorg/modules/drivers/dummy_drv.so'],
  'x11-xserver-utils': ['xrandr'],
  openbox: ['openbox'],
  xdotool: ['xdotool'],
  pulseaudio: ['pulseaudio'],
  'gnome-keyring': ['gnome-keyring-daemon'],
  dbus: ['dbus-run-session'],
  // Certificates of servers that are not what they claim to be.
  openssl: ['openssl'],
  // Draws and runs slide decks. Studios that show none do without.
  'libreoffice-impress': ['/usr/lib/libreoffice/program/libsdlo.so'],
  'libreoffice-gtk3': ['/usr/lib/libreoffice/program/libvclplug_gtk3lo.so'],
  'python3-uno': ['/usr/lib/python3/dist-packages/uno.py'],
  // The films and the sound of slide decks. Without the first a film covers its whole slide.
  'gstreamer1.0-gtk3': ['x86_64', 'aarch64'].map((kind) => `/usr/lib/${kind}-linux-gnu/gstreamer-1.0/libgstgtk.so`),
  'gstreamer1.0-plugins-good': ['x86_64', 'aarch64'].map(
    (kind) => `/usr/lib/${kind}-linux-gnu/gstreamer-1.0/libgstpulseaudio.so`,
  ),
  'fonts-crosextra-caladea': ['/usr/share/fonts/truetype/crosextra/Caladea-Regular.ttf'],
}

function there(probe) {
  const places = probe.startsWith('/') ? [probe] : (process.env.PATH ?? '').split(delimiter).map((folder) => join(folder, probe))
  return places.some((place) => {
    try {
      accessSync(place, probe.startsWith('/') ? constants.R_OK : constants.X_OK)
      return true
    } catch {
      return false
    }
  })
}

function run(command, args, options = {}) {
  return spawnSync(command, args, { cwd: root, stdio: 'inherit', ...options }).status === 0
}

function giveUp(text) {
  console.error(text)
  process.exit(1)
}

function installSystemPackages(wanted) {
  const missing = Object.entries(wanted)
    .filter(([, probes]) => !probes.some(there))
    .map(([name]) => name)
  if (missing.length === 0) return
  const byHand = `apt-get install --no-install-recommends ${missing.join(' ')}`
  if (!there('apt-get')) giveUp(`The studio needs these programs and libraries, please install them: ${missing.join(', ')}`)
  const asRoot = process.getuid?.() === 0 ? [] : there('sudo') ? ['sudo'] : undefined
  if (!asRoot) giveUp(`The studio needs a few system packages. As root, run:\n  ${byHand}`)
  console.log(`Installing system packages: ${missing.join(' ')}`)
  const apt = (...args) => {
    const [command, ...rest] = [...asRoot, 'env', 'DEBIAN_FRONTEND=noninteractive', 'apt-get', ...args]
    return run(command, rest)
  }
  // Fresh lists are needed, but one source that does not answer must not stop what the others have.
  apt('update')
  if (!apt('install', '-y', '--no-install-recommends', ...missing))
    giveUp(`Some system packages could not be installed. Please run:\n  ${byHand}`)
}

function installNodePackages() {
  const lock = readFileSync(join(root, 'package-lock.json'))
  const stamp = createHash('sha256').update(lock).update(process.version).digest('hex')
  const stampFile = join(root, 'node_modules/.studio-stamp')
  if (existsSync(stampFile) && readFileSync(stampFile, 'utf8') === stamp) return
  console.log('Installing npm packages')
  // No package needs a script of its own to run here.
  if (!run('npm', ['ci', '--include=dev', '--ignore-scripts', '--no-progress']))
    giveUp('The npm packages could not be installed; the lines above say why.')
  mkdirSync(dirname(stampFile), { recursive: true })
  writeFileSync(stampFile, stamp)
}

/** Makes sure that everything is there; costs a few milliseconds when it is. */
export function setUp({ tests = false } = {}) {
  const [major, minor] = process.versions.node.split('.').map(Number)
  if (major < MINIMUM_NODE[0] || (major === MINIMUM_NODE[0] && minor < MINIMUM_NODE[1]))
    giveUp(`The studio needs Node.js ${MINIMUM_NODE.join('.')} or newer; this is ${process.versions.node}.`)
  installSystemPackages({ ...RUN_PACKAGES, ...BUILD_PACKAGES, ...(tests ? TEST_PACKAGES : {}) })
  installNodePackages()
}

if (process.argv[1] === fileURLToPath(import.meta.url)) setUp({ tests: process.argv.includes('--tests') })
