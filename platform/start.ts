import { createHash } from 'node:crypto'
import { accessSync, constants, mkdirSync, readFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { join, resolve } from 'node:path'
import { codedError, errorMessage } from '#contracts/core/coded-error.ts'
import { loadProgramWindow } from '#native/program-window/index.ts'
import { createApplication } from './application.ts'
import { createBrowserHost, STUDIO_PAGE_SWITCHES, type BrowserHost, type BrowserHostOptions } from './browser/browser-host.ts'
import { findChromium } from './browser/chromium.ts'
import { temporaryFolder } from './browser/temporary-folder.ts'
import { NO_CAPABILITIES, type Capabilities } from './capabilities.ts'
import { desktop } from './desktop.ts'
import { createDialogWindows } from './dialogs/dialog-window.ts'
import { createDialogs } from './dialogs/dialogs.ts'
import { askDirectly, createFolderQuestions, type AskPlace } from './dialogs/folders.ts'
import { watchDisplays } from './displays/displays.ts'
import { SCREEN_SWITCH } from './displays/headless-displays.ts'
import { images } from './images.ts'
import { hevcWorks } from './frames/hevc-works.ts'
import { nativeFramesWork } from './frames/native-frames-work.ts'
import { createAudienceWindows } from './frames/audience-windows.ts'
import { loadClicker } from '#native/clicker/index.ts'
import { hasDeckLink } from '#native/deck-link/index.ts'
import { hasComponent, runFolder } from '#native/load-component.ts'
import { openFrameRoads } from './frames/frame-roads.ts'
import { createClickerInput } from './clicker/clicker-input.ts'
import { createMessageChannel } from './link/message-port.ts'
import { PAGE_HOST, PAGE_ORIGIN, startPageServer } from './link/page-server.ts'
import { createProcesses } from './processes/processes.ts'
import { keepProgramFirst } from './processes/thread-priority.ts'
import { openSecretStorage } from './secrets.ts'
import { openScreenCapture } from './screen-capture.ts'
import { seesScreens } from './screen-sources.ts'
import { openScreen } from './screen.ts'
import { answerSoundChannels } from './sound/sound-channels.ts'
import { answerSoundFiles } from './sound/sound-files.ts'
import { watchShortages } from './shortages.ts'
import { PICTURE_DELAY_CHANNEL } from './sound/sound-messages.ts'
import { createSoundDevices } from './sound/sound-devices.ts'
import { followSoundOutputs } from './sound/sound-outputs.ts'
import type { PageKind, Shell, StudioWindow, WindowOptions } from './shell.ts'
import { createHostedWindow, type StudioHostedWindow, type WindowHome } from './windows/hosted-window.ts'
import { createInnerFrame } from './windows/window-frame.ts'

export interface ShellOptions {
  /** Runs the same studio without a screen. */
  readonly headless?: boolean
  /** The folder for everything that stays between runs. */
  readonly userData: string
  /** Opens the operator page to a debugger on 127.0.0.1. A packaged studio accepts none. */
  readonly remoteDebuggingPort?: number
  /** The folder that holds the built pages, one folder per page kind. */
  readonly pagesFolder: string
  readonly applicationFolder: string
  readonly packaged?: boolean
  /** For dialogs, which may be led to shares that are gone. */
  readonly askPlace?: AskPlace
  /** How many questions the file systems will hardly answer any more: the end does not wait for them. */
  readonly unansweredQuestions?: () => number
}

type HostName = 'operator' | 'outputs' | 'hidden'

/** The operator, what the audience sees of pages, and the studio's silent workers never share a browser: one may end alone. */
const HOST_OF_PAGE: Record<PageKind, HostName> = {
  operator: 'operator',
  output: 'outputs',
  compositor: 'hidden',
  encoder: 'hidden',
  pdf: 'hidden',
}

const OPERATOR_PERMISSIONS: NonNullable<BrowserHostOptions['grants']>['permissions'] = [
  'audioCapture',
  'videoCapture',
  'speakerSelection',
  'midi',
  'midiSysex',
  'clipboardReadWrite',
  'clipboardSanitizedWrite',
  'windowManagement',
  'wakeLockScreen',
]

function requireWritable(folder: string): void {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    accessSync(folder, constants.W_OK)
  } catch (cause) {
    throw codedError('USER_DATA_UNWRITABLE', `The folder for the studio's data can't be written: ${folder}`, { cause })
  }
}

async function requireFreePort(port: number): Promise<void> {
  const probe = createServer()
  await new Promise<void>((free, occupied) => {
    probe.once('error', (cause) =>
      occupied(
        codedError('DEBUGGING_PORT_UNAVAILABLE', `The debugging port ${port} can't be used: ${errorMessage(cause)}`, { cause }),
      ),
    )
    probe.listen(port, '127.0.0.1', free)
  })
  await new Promise((closed) => probe.close(closed))
}

/** Starts the desktop under the studio. */
export async function startShell(options: ShellOptions): Promise<Shell> {
  const { headless = false, packaged = false, applicationFolder, askPlace = askDirectly, unansweredQuestions = () => 0 } = options
  const userData = resolve(options.userData)
  const pagesFolder = resolve(options.pagesFolder)
  const debuggingPort = packaged ? undefined : options.remoteDebuggingPort
  requireWritable(userData)
  if (debuggingPort !== undefined) await requireFreePort(debuggingPort)
  const executable = findChromium()
  const screen = await openScreen(headless)
  const displays = await watchDisplays(screen.displays)
  const server = await startPageServer({ pagesFolder })

  // Studios with different folders may stand on one screen and must not take hold of each other's windows.
  const ownName = `lyr-${createHash('sha256').update(userData).digest('hex').slice(0, 12)}`
  const profileOf = (name: HostName) => join(userData, 'pages', name)

  function createHost(name: HostName, unseen: boolean, more: Partial<BrowserHostOptions> = {}) {
    return createBrowserHost({
      name: `${ownName}-${name}`,
      executable,
      profileFolder: profileOf(name),
      // Outside the user data: all of it ends with the run.
      temporaryFolder: join(temporaryFolder(), `${ownName}-${name}`),
      frameFolder: join(runFolder(), `${ownName}-${name}`),
      headless: unseen,
      // A new window has the colour of the desktop's theme until its page has painted: a light one would flash in a dark hall.
      environment: { GTK_THEME: 'Adwaita:dark' },
      ...more,
      switches: [
        ...STUDIO_PAGE_SWITCHES,
        `--host-resolver-rules=MAP *${PAGE_HOST}:80 127.0.0.1:${server.port}`,
        unseen ? SCREEN_SWITCH : `--force-device-scale-factor=${displays.primary().scaleFactor}`,
        ...(more.switches ?? []),
      ],
    })
  }

  const hosts: Record<HostName, BrowserHost> = {
    operator: createHost('operator', headless, {
      switches: debuggingPort === undefined ? [] : [`--remote-debugging-port=${debuggingPort}`],
      grants: { origin: PAGE_ORIGIN, permissions: OPERATOR_PERMISSIONS },
    }),
    outputs: createHost('outputs', headless),
    hidden: createHost('hidden', true, { keepsSparePage: false }),
  }

  const homeIn = (name: HostName, frameOf: WindowHome['frameOf']): WindowHome => ({
    host: hosts[name],
    frameOf,
    storageFolder: join(profileOf(name), 'Default'),
  })
  const homes: Record<HostName, WindowHome> = {
    operator: homeIn('operator', screen.frame),
    outputs: homeIn('outputs', screen.frame),
    hidden: homeIn('hidden', async (window) => createInnerFrame(window)),
  }

  const utilities = createProcesses()
  const secretStorage = openSecretStorage()
  const windows = new Map<number, StudioHostedWindow>()
  let nextWindowId = 1

  const { application, windowCreated, windowClosed } = createApplication({
    name: 'ЛИР Студия',
    version: (JSON.parse(readFileSync(join(applicationFolder, 'package.json'), 'utf8')) as { version: string }).version,
    packaged,
    applicationFolder,
    userData,
    windows: () => Array.from(windows.values(), ({ window }) => window),
    unansweredQuestions,
    async dispose() {
      clearInterval(lossBeat)
      clearInterval(delayBeat)
      shortages.dispose()
      utilities.dispose()
      secretStorage.dispose()
      await Promise.all(Object.values(hosts).map((host) => host.dispose()))
      await server.dispose()
      screen.dispose()
    },
  })

  answerSoundFiles(server.channels)
  answerSoundChannels(server.channels)
  const shortages = watchShortages(server.channels)
  const tellPages = (channel: string, news: unknown) => {
    for (const window of application.windows()) if (!window.isDestroyed()) window.page.send(channel, news)
  }
  followSoundOutputs(tellPages)
  const soundDevices = createSoundDevices(join(userData, 'sound-devices.pa'))
  const roads = openFrameRoads(server.channels, application.windows)
  if (roads) keepProgramFirst()
  const audience =
    roads && !headless
      ? createAudienceWindows({
          openScreenWindow: loadProgramWindow().openScreenWindow,
          display: process.env['DISPLAY'] ?? '',
          displays,
          windows: application.windows,
          surfaces: roads.surfaces,
        })
      : undefined
  const lossBeat = audience && setInterval(audience.bringBack, 100)
  // The sound of films goes by it.
  const delayBeat = setInterval(() => {
    const delay = audience?.pictureDelay()
    if (delay !== undefined) tellPages(PICTURE_DELAY_CHANNEL, delay)
  }, 1000)
  // One record for the main process and for every page: the two must never disagree.
  const nativeFrames = roads !== undefined && (await nativeFramesWork())
  const capabilities: Capabilities = {
    ...NO_CAPABILITIES,
    nativeFrames,
    hevc: nativeFrames && (await hevcWorks()),
    applicationAudio: nativeFrames && hasComponent('tq_process_audio'),
    hardwareAudioInputs: hasComponent('lyr_audio_input'),
    deckLink: hasDeckLink(),
    screenCapture: seesScreens(),
  }

  function createWindow(wanted: WindowOptions): StudioWindow {
    const id = nextWindowId++
    const { page: kind, pageArguments = [], partition = '', width = 1400, height = 900, offscreen } = wanted
    const painting = shortages.canPaint() && offscreen && { width, height, steady: false, ...offscreen }
    const area = displays.primary().workArea
    const [left, top] = [area.width - width, area.height - height].map((rest) => Math.max(0, Math.round(rest / 2)))
    const hosted = createHostedWindow({
      id,
      // A packaged studio shows nobody its insides.
      options: packaged ? { ...wanted, developerTools: false } : wanted,
      bounds: wanted.bounds ?? { x: area.x + (left ?? 0), y: area.y + (top ?? 0), width, height },
      // A browser for nothing but the pages under the audience's windows would take as much memory as five films.
      home: () => homes[audience?.holds(id) ? 'hidden' : HOST_OF_PAGE[kind]],
      admit: (page, unlinked) =>
        server.admitPage({
          page,
          unlinked,
          kind,
          pageArguments,
          partition,
          environment: {
            capabilities,
            traceFrames: Boolean(process.env['LYR_FRAME_TRACE_DIR']),
            ...(painting && { painting }),
          },
        }),
      ...(roads && painting && { paint: (page) => roads.paint(page, painting) }),
      ...(audience &&
        wanted.kiosk && {
          placed: (bounds) => audience.place(id, bounds),
          vanished: () => audience.close(id),
        }),
      closed() {
        windows.delete(id)
        server.forgetPage(id)
        windowClosed()
      },
    })
    windows.set(id, hosted)
    windowCreated(hosted.window)
    return hosted.window
  }

  const dialogWindows = createDialogWindows({
    host: hosts.operator,
    frameOf: screen.frame,
    pageFolder: join(pagesFolder, 'dialog'),
    questions: createFolderQuestions(askPlace),
  })
  const dialogs = createDialogs({
    openWindow: dialogWindows.open,
    parentOf: async ({ id }) => windows.get(id)?.dialogParent(),
    area: () => displays.primary().workArea,
    videosFolder: application.folder('videos'),
    askPlace,
  })

  return {
    application,
    capabilities,
    channels: server.channels,
    schemes: server.schemes,
    displays,
    dialogs,
    desktop,
    images,
    secrets: secretStorage.secrets,
    processes: utilities.processes,
    ...(soundDevices && { soundDevices }),
    ...(roads && { surfaces: audience?.surfaces ?? roads.surfaces, textures: roads.textures, videos: roads.videos }),
    ...(nativeFrames && openScreenCapture(displays, screen)),
    ...(hasComponent('lyr_clicker') && { clicker: createClickerInput({ component: loadClicker() }) }),
    onShortage: shortages.onShortage,
    createWindow,
    createMessageChannel,
  }
}
