// Finds out what this machine lacks to run, build or test the studio, and installs it.
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import {
  accessSync,
  closeSync,
  constants,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const root = dirname(dirname(fileURLToPath(import.meta.url)))

const MINIMUM_NODE = [20, 19]

/** Where the headers of Node lie: most builds bring their own, Debian's come in a package. */
export const NODE_HEADERS = [join(dirname(dirname(process.execPath)), 'include/node'), '/usr/include/node']

/** Debian package to what proves that it is there, any of these: a command, the path of a file, a function that asks. */
const RUN_PACKAGES = {
  chromium: ['chromium', 'chromium-browser', 'google-chrome'],
  ffmpeg: ['ffmpeg'],
  'libvips-tools': ['vips'],
  'pulseaudio-utils': ['pactl'],
  'libsecret-tools': ['secret-tool'],
  'xdg-utils': ['xdg-open'],
  // Slide decks with animations run on a screen that nobody sees.
  xvfb: ['Xvfb'],
}
const gstreamer = (name) =>
  ['lib/x86_64-linux-gnu', 'lib/aarch64-linux-gnu', 'lib64', 'lib'].map((place) => `/usr/${place}/gstreamer-1.0/libgst${name}.so`)

/** A file of the office, wherever the studio looks for one. */
function office(name) {
  const packed = existsSync('/opt') ? readdirSync('/opt').filter((folder) => folder.startsWith('libreoffice')) : []
  const folders = ['/usr/lib/libreoffice', '/usr/lib64/libreoffice', ...packed.map((folder) => join('/opt', folder))]
  return folders.map((folder) => join(folder, 'program', name))
}

const answers = (command, ...args) => spawnSync(command, args, { encoding: 'utf8' }).stdout?.trim()
/** Systems keep their fonts in many places; this program knows them all. */
const fonts =
  (...patterns) =>
  () =>
    patterns.every((pattern) => answers('fc-list', pattern))

/** What the studio starts without, too: then decks, the clicker or the letters of a language are missing. */
const EXTRA_PACKAGES = {
  // Draws and runs slide decks.
  'libreoffice-impress': office('libsdlo.so'),
  'libreoffice-gtk3': office('libvclplug_gtk3lo.so'),
  'python3-uno': [
    '/usr/lib/python3/dist-packages/uno.py',
    ...office('python'),
    () => answers('/usr/bin/python3', '-c', 'import uno; print(uno)'),
  ],
  // The films and the sound of slide decks. Without the first a film covers its whole slide.
  'gstreamer1.0-gtk3': gstreamer('gtk'),
  'gstreamer1.0-plugins-good': gstreamer('pulseaudio'),
  'gstreamer1.0-libav': gstreamer('libav'),
  // Asks for the right to take a clicker. Debian's KDE comes without it.
  pkexec: ['pkexec'],
  // The studio speaks Japanese, Korean and Chinese.
  'fonts-noto-cjk': ['/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc', fonts(':lang=ja', ':lang=ko', ':lang=zh-cn')],
  // Slides, pages and names come in Hindi, Thai, Amharic and many more.
  'fonts-noto-core': [
    '/usr/share/fonts/truetype/noto/NotoSansDevanagari-Regular.ttf',
    fonts(':lang=hi', ':lang=bn', ':lang=th', ':lang=am'),
  ],
  // People name their files and pages with them.
  'fonts-noto-color-emoji': ['/usr/share/fonts/truetype/noto/NotoColorEmoji.ttf', fonts(':lang=und-zsye')],
  // Documents leave out Arial, Times and Calibri: letters as wide as theirs keep lines and words as they were set.
  'fonts-liberation': ['/usr/share/fonts/truetype/liberation/LiberationSans-Regular.ttf', fonts('Liberation Sans')],
  // Headlines in Arial Narrow and Impact. Older systems have them in the package before.
  'fonts-liberation-sans-narrow': [
    '/usr/share/fonts/truetype/liberation/LiberationSansNarrow-Regular.ttf',
    fonts('Liberation Sans Narrow'),
    () => !answers('apt-cache', 'show', 'fonts-liberation-sans-narrow'),
  ],
  'fonts-crosextra-carlito': ['/usr/share/fonts/truetype/crosextra/Carlito-Regular.ttf', fonts('Carlito')],
  'fonts-crosextra-caladea': ['/usr/share/fonts/truetype/crosextra/Caladea-Regular.ttf', fonts('Caladea')],
  // As wide as Century Gothic, Bookman and Palatino.
  'fonts-urw-base35': ['/usr/share/fonts/opentype/urw-base35/URWGothic-Book.otf', fonts('URW Gothic')],
  // For titles in Calibri Light.
  'fonts-lato': ['/usr/share/fonts/truetype/lato/Lato-Light.ttf', fonts('Lato')],
  // Signs like "✔" that those lack.
  'fonts-dejavu-core': ['/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf', fonts('DejaVu Sans')],
}
const BUILD_PACKAGES = {
  'g++': ['g++'],
  make: ['make'],
  cmake: ['cmake'],
  'libnode-dev': NODE_HEADERS.map((folder) => join(folder, 'node_api.h')),
  'libmpv-dev': ['/usr/include/mpv/client.h'],
  // The one before wants this or its twin, which would remove the JACK that the machine plays with.
  'libjack-jackd2-dev': ['/usr/include/jack/jack.h'],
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
  // Tests with sound bring a server of their own. It can't be installed beside PipeWire's: GNOME would be removed with that.
  pulseaudio: ['pulseaudio', '/usr/share/doc/pipewire-alsa'],
  ...(process.env.LYR_TEST_SOUND === 'pipewire'
    ? { pipewire: ['pipewire'], wireplumber: ['wireplumber'], 'pipewire-pulse': ['pipewire-pulse'] }
    : {}),
  // Writes photos as phones do. Older systems have it within the library.
  'libheif-plugin-x265': [
    '/usr/lib/x86_64-linux-gnu/libheif/plugins/libheif-x265.so',
    () => !answers('apt-cache', 'show', 'libheif-plugin-x265'),
  ],
  'gnome-keyring': ['gnome-keyring-daemon'],
  dbus: ['dbus-run-session'],
  // Certificates of servers that are not what they claim to be.
  openssl: ['openssl'],
}

function there(probe) {
  if (typeof probe === 'function') return Boolean(probe())
  // What comes as a snap can't reach the studio's folders.
  const folders = (process.env.PATH ?? '').split(delimiter).filter((folder) => !folder.startsWith('/snap/'))
  const places = probe.startsWith('/') ? [probe] : folders.map((folder) => join(folder, probe))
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

/**
 * A start with "sudo" leaves folders that their user can't renew later. He reads how to get them back; npm would only advise "sudo"
 * once more.
 */
export function requireOwn(folder) {
  if (!existsSync(folder)) return requireOwn(dirname(folder))
  try {
    accessSync(folder, constants.W_OK)
  } catch {
    const order = `chown -R ${process.getuid()} "${root}"`
    giveUp(`The studio's folder belongs to another user, perhaps after a start with "sudo". As root, run:\n  ${order}`)
  }
}

/** A power cut leaves files of the last seconds empty. What marks them as done must not be on the disk before they are. */
export function markDone(file, mark) {
  mkdirSync(dirname(file), { recursive: true })
  spawnSync('sync', ['--file-system', dirname(file)])
  writeFileSync(file, mark)
}

/** Names system packages while they are installed. Where it still stands at a start, that was broken off. */
const installingFile = join(root, 'build/.installing')

/** Packages that dpkg has begun and not finished, like "reinstreq half-installed libmpv2:amd64". */
function unfinishedPackages() {
  const format = '--showformat=${db:Status-Eflag} ${db:Status-Status} ${binary:Package}\n'
  return answers('dpkg-query', '--show', format)?.match(/^\w+ (half|unpacked|triggers).+$/gm) ?? []
}

function missingOf(packages) {
  // Their programs may lie there already, without what they need: ffmpeg didn't run from then on. Only their own state counts: somebody
  // may have finished them by hand, and the system may just be renewing others.
  const unfinished = existsSync(installingFile) ? unfinishedPackages().map((state) => state.split(/[ :]/)[2]) : []
  return Object.entries(packages)
    .filter(([name, probes]) => unfinished.includes(name) || !probes.some(there))
    .map(([name]) => name)
}

const byHand = (names) => `apt-get install --no-install-recommends ${names.join(' ')}`

function installSystemPackages(names) {
  requireOwn(installingFile)
  const asRoot = process.getuid?.() === 0 ? [] : ['sudo']
  if (!there('apt-get') || !asRoot.every(there)) return false
  console.log(`Installing system packages: ${names.join(' ')}`)
  const order = (...words) => {
    const [command, ...rest] = [...asRoot, 'env', 'DEBIAN_FRONTEND=noninteractive', ...words]
    return run(command, rest)
  }
  // A wrong password: what was broken off is finished at a later start.
  if (!order('true')) return false
  writeFileSync(installingFile, names.join(' '), { flush: true })
  // A fresh desktop often installs its own updates just then.
  const apt = (...args) => order('apt-get', '-o', 'DPkg::Lock::Timeout=600', ...args)
  // Fresh lists are needed, but one source that does not answer must not stop what the others have.
  apt('update')
  const install = (...packages) => apt('install', '-y', '--no-install-recommends', ...packages)
  let haveCome = install(...names)
  // What was broken off holds up all others until it is finished, and what was just being unpacked has to come again.
  if (!haveCome && unfinishedPackages().length > 0) {
    order('dpkg', '--configure', '-a')
    const halves = unfinishedPackages().filter((state) => state.startsWith('reinstreq'))
    if (halves.length > 0)
      install('--fix-broken', '--no-remove', '--reinstall', ...halves.map((state) => state.split(' ').at(-1)))
    install('--fix-broken', '--no-remove')
    haveCome = install(...names)
  }
  rmSync(installingFile, { force: true })
  return haveCome
}

function installNeeded(packages) {
  const missing = missingOf(packages)
  if (missing.length === 0 || installSystemPackages(missing)) return
  // Ubuntu has Chromium only as a snap.
  const browser = missing.includes('chromium')
    ? '\nWhere there is no "chromium", first install Google Chrome from https://www.google.com/chrome'
    : ''
  giveUp(`The studio needs these programs and libraries. As root, run:\n  ${byHand(missing)}${browser}`)
}

/** Tries once: a show on a machine without a network must not wait at every start for what can't come. */
function installExtras() {
  const missing = missingOf(EXTRA_PACKAGES)
  if (missing.length === 0) return
  const triedFile = join(root, 'build/.extras-tried')
  const wanted = missing.join(' ')
  if (!existsSync(triedFile) || readFileSync(triedFile, 'utf8') !== wanted) {
    const haveCome = installSystemPackages(missing)
    // Not before: whoever breaks it off gets them at the next start. Also when they have come: where a package keeps its files
    // elsewhere, they still count as missing.
    mkdirSync(dirname(triedFile), { recursive: true })
    writeFileSync(triedFile, wanted)
    if (haveCome) return
  }
  console.warn(`Slide decks, the clicker or some letters may be missing. To have them, run as root:\n  ${byHand(missing)}`)
}

/** A network that leaves everything unanswered holds npm up for minutes, at every start: also when a show has to go on. */
const isNpmHeldUp = () =>
  spawnSync('npm', ['ping', '--fetch-retries=0'], { cwd: root, timeout: 10_000 }).error?.code === 'ETIMEDOUT'

function installNodePackages() {
  const lock = createHash('sha256').update(readFileSync(join(root, 'package-lock.json')))
  // The version of Node.js doesn't count: systems renew it by themselves, the packages run with any, and a hall may have no network.
  const stamp = lock.copy().digest('hex')
  const stampFile = join(root, 'node_modules/.studio-stamp')
  const known = existsSync(stampFile) && readFileSync(stampFile, 'utf8')
  if (known === stamp) return
  requireOwn(join(root, 'node_modules/.bin'))
  // Once it did: a studio that was updated since may be in such a hall, too.
  if (known === lock.update(process.version).digest('hex')) return writeFileSync(stampFile, stamp)
  console.log('Installing npm packages')
  // Those of the last version mostly run this one, too, and a hall may have no network: "ci" would remove them first.
  const renew = ['install', '--no-save', '--fetch-retries=0']
  // No package needs a script of its own to run here. Warnings are for whoever chooses the packages: one of them runs only in
  // pages, but asks for a newer Node.js.
  const order = [...(known ? renew : ['ci']), '--include=dev', '--ignore-scripts', '--no-progress', '--loglevel=error']
  if (known && isNpmHeldUp()) order.push('--offline')
  if (!run('npm', order)) {
    if (!known) giveUp('The npm packages could not be installed; the lines above say why.')
    return console.warn(
      'The npm packages could not be renewed; the lines above say why. The studio starts with those that it has.',
    )
  }
  markDone(stampFile, stamp)
}

/**
 * Two starts at once, say after a second click, take each other's packages and pages away. The later one waits here and finds everything
 * done. The answer lets the next one in, as does the end of this process, however it ends.
 */
function takeTurn() {
  // Not the folder above: it is shared with other systems, whose packages and builds lie elsewhere.
  const place = join(root, 'build')
  if (!existsSync(place)) requireOwn(place)
  mkdirSync(place, { recursive: true })
  const folder = openSync(place, 'r')
  const take = (...how) => spawnSync('flock', [...how, '3'], { stdio: ['ignore', 'inherit', 'inherit', folder] }).status
  if (take('--nonblock') === 1) {
    console.log('Waiting for another start, which is preparing the studio')
    take()
  }
  return () => closeSync(folder)
}

/** Makes sure that everything is there; costs a few milliseconds when it is. Other starts wait until the answer is called. */
export function setUp({ tests = false } = {}) {
  const [major, minor] = process.versions.node.split('.').map(Number)
  if (major < MINIMUM_NODE[0] || (major === MINIMUM_NODE[0] && minor < MINIMUM_NODE[1]))
    giveUp(`The studio needs Node.js ${MINIMUM_NODE.join('.')} or newer; this is ${process.versions.node}.`)
  const endTurn = takeTurn()
  // Somebody has finished by hand what was broken off: what the system renews from now on must not hold up a start. In a folder of
  // another user the mark stays, and the studio starts all the same.
  if (existsSync(installingFile) && unfinishedPackages().length === 0) spawnSync('rm', ['--force', installingFile])
  installNeeded({ ...RUN_PACKAGES, ...BUILD_PACKAGES, ...(tests ? { ...EXTRA_PACKAGES, ...TEST_PACKAGES } : {}) })
  if (!tests) installExtras()
  installNodePackages()
  return endTurn
}

if (process.argv[1] === fileURLToPath(import.meta.url)) setUp({ tests: process.argv.includes('--tests') })
