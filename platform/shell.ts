/**
 * What the studio may ask of the desktop under it: windows that host pages, channels to them, dialogs,
 * displays, secrets, worker processes. Only the modules beside this one know how it is done.
 */
import type { ClickerInput } from '#contracts/clicker/clicker-device.ts'
import type { CaptureProducers, DesktopScreen, WindowRegistry } from '#contracts/capture/desktop-windows.ts'
import type { FrameProviderHandle, FrameTexture, TextureInfo } from '#contracts/frame/frame-texture.ts'
import type { Capabilities } from './capabilities.ts'

/** Ends a registration. May be called twice. */
export type Unsubscribe = () => void

export interface Rectangle {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

/* ---------------------------------------------------------------- application */

export type ApplicationFolder = 'appData' | 'userData' | 'home' | 'videos' | 'resources' | 'application' | 'pageEngineData'

/** A notice that can be answered with "not now". */
export interface Stoppable {
  preventDefault(): void
}

export interface ApplicationNotices {
  /** Somebody asked to quit. May be stopped; windows are still open. */
  'quit-requested': (notice: Stoppable) => void
  /**
   * The desktop's session ends, or somebody ends the studio from outside: there is no time for questions. Who stops the
   * notice ends everything in its order and then quits; otherwise the application ends at once.
   */
  'session-ending': (notice: Stoppable) => void
  /** The application ends now. Every window is gone, nothing can stop it. */
  'will-quit': () => void
  'second-instance': (argv: readonly string[], workingFolder: string) => void
  activate: () => void
  'window-all-closed': () => void
  'window-created': (window: StudioWindow) => void
}

export interface Application {
  readonly packaged: boolean
  readonly name: string
  readonly version: string
  readonly executablePath: string
  readonly firstArgument: string | undefined
  readonly platform: NodeJS.Platform
  folder(name: ApplicationFolder): string
  setFolder(name: 'userData', path: string): void
  /** Keyed on the user data folder of this moment. The holder hears "second-instance" for each refused launch. */
  requestSingleInstanceLock(argv?: readonly string[]): boolean
  /** Resolves once the browser hosts run and the first window can be made. */
  whenReady(): Promise<void>
  /** Quit request, then the windows' close notices, then the final notice. */
  quit(exitCode?: number): void
  windows(): readonly StudioWindow[]
  /** Process ids of the studio and of every process it runs, browser hosts included. */
  processIds(): readonly number[]
  /** Bytes that each of these processes has for itself. */
  processMemory(): Promise<readonly number[]>
  /** In degrees Celsius; null where no sensor tells it. */
  chipTemperature(): Promise<number | null>
  /** Tells each time that a disk was plugged in or taken out. Fails where that can't be watched. */
  watchVolumes(listener: () => void): Unsubscribe
  on<Name extends keyof ApplicationNotices>(name: Name, listener: ApplicationNotices[Name]): Unsubscribe
}

/* ---------------------------------------------------------------- windows and pages */

export interface WindowOptions {
  /** Which page the window hosts; the build gives every page kind a name. */
  readonly page: PageKind
  /** Read by the page's bridge before any script of the page runs. */
  readonly pageArguments?: readonly string[]
  readonly show?: boolean
  readonly width?: number
  readonly height?: number
  readonly minWidth?: number
  readonly minHeight?: number
  readonly bounds?: Rectangle
  readonly title?: string
  readonly backgroundColor?: string
  readonly fullscreenable?: boolean
  /** A borderless window that covers the display it lies on, for program pictures. */
  readonly kiosk?: boolean
  /**
   * Never on a screen: painted into frame slots instead. `steady`: its pictures come at that rate also while nothing changes, for
   * those who count them; they wake this process each time.
   */
  readonly offscreen?: { readonly frameRate: number; readonly transparent: boolean; readonly steady?: boolean }
  /** Pages of different partitions share no storage, cache or scheme handlers. */
  readonly partition?: string
  readonly developerTools?: boolean
}

export type PageKind = 'operator' | 'output' | 'compositor' | 'encoder' | 'pdf'

export interface WindowNotices {
  /** The window button, a key or `close()`. May be stopped. */
  close: (notice: Stoppable) => void
  closed: () => void
  resize: () => void
  show: () => void
  hide: () => void
  minimize: () => void
  /** Back from the task bar. */
  restore: () => void
  focus: () => void
  blur: () => void
  'enter-full-screen': () => void
  'leave-full-screen': () => void
}

export interface StudioWindow {
  readonly id: number
  readonly page: Page
  bounds(): Rectangle
  contentBounds(): Rectangle
  setBounds(bounds: Rectangle): void
  show(): void
  hide(): void
  focus(): void
  restore(): void
  close(): void
  /** Gone at once, without the close notice. */
  destroy(): void
  setFullScreen(on: boolean): void
  /** Above the windows of all programs, whatever comes forward. */
  setAlwaysInFront(on: boolean): void
  setIcon(image: StudioImage): void
  isFullScreen(): boolean
  isFocused(): boolean
  isVisible(): boolean
  isMinimized(): boolean
  isDestroyed(): boolean
  /** Names this window to native components. */
  nativeHandle(): bigint
  /** The id under which a capture listing would show this window. */
  mediaSourceId(): string
  /** The pictures of a window made with `offscreen`. Absent where pages can't be painted. */
  readonly painting?: PagePainting
  on<Name extends keyof WindowNotices>(name: Name, listener: WindowNotices[Name]): Unsubscribe
}

export interface PageNotices {
  'did-finish-load': () => void
  /** The page refused to be unloaded and stays as it was. */
  'will-prevent-unload': () => void
  'console-message': (line: { readonly level: 'debug' | 'info' | 'warning' | 'error'; readonly text: string }) => void
  'render-process-gone': (details: { readonly reason: string }) => void
  destroyed: () => void
}

export interface Page {
  readonly id: number
  /** Resolves when the page has loaded, rejects when it can't be. */
  load(): Promise<void>
  reload(): Promise<void>
  /** Dropped when the page is gone; harmless when nobody listens there. */
  send(channel: string, payload?: unknown, ports?: readonly MessagePort[]): void
  focus(): void
  zoomFactor(): number
  isDestroyed(): boolean
  isCrashed(): boolean
  /** Where the page's own storage lies. */
  storageFolder(): string
  on<Name extends keyof PageNotices>(name: Name, listener: PageNotices[Name]): Unsubscribe
}

/* ---------------------------------------------------------------- pictures */

/** What a hidden page paints: every new picture, at most at the wanted rate, and now and then the last one again. */
export interface PagePainting {
  setFrameRate(framesPerSecond: number): void
  /** One listener at a time; it releases every picture it gets. */
  onPaint(listener: (texture: FrameTexture) => void): Unsubscribe
  stop(): void
}

export interface ImportedTexture {
  release(): void
}

/** Pictures in shared memory on their way into pages. */
export interface SharedTextures {
  /** `allReleased` is called once, when this import and every delivery of it have ended. */
  import(textureInfo: TextureInfo, allReleased: () => void): ImportedTexture
  /**
   * Resolves when the page has the picture; rejects when the page is gone. `isSmall`: the page gives it less than half of its width,
   * and gets it in half its size where nobody could see the difference.
   */
  send(texture: ImportedTexture, page: Page, metadata: unknown, isSmall?: boolean): Promise<void>
}

export interface SurfaceResult {
  readonly ok: boolean
  readonly message?: string
  /** False when the window's size differs from the `viewport` that the caller assumed. */
  readonly localGeometryAligned?: boolean
}

export interface SurfaceTransform {
  readonly fit?: 'contain' | 'cover' | 'stretch'
  readonly scale?: number
  readonly stretchX?: number
  readonly stretchY?: number
  readonly offsetX?: number
  readonly offsetY?: number
  readonly rotate?: number
  readonly videoRenderFps?: number
}

/** Live pictures of frame providers, laid over the pages of windows. Lengths are those of the window's content. */
export interface WindowSurfaces {
  bindFrameProviderSurface(
    surfaceId: string,
    windowHandle: bigint,
    place: Rectangle & { readonly viewport?: { readonly width: number; readonly height: number } },
    provider: FrameProviderHandle,
    displayId?: number,
  ): SurfaceResult
  setFrameProviderSurfaceTransform(surfaceId: string, transform: SurfaceTransform): SurfaceResult
  /** Where the page shows through, at most 64 places. */
  setKeyedNativeSurfaceOcclusions(surfaceId: string, places: readonly Rectangle[]): SurfaceResult
  setKeyedNativeSurfaceVisible(surfaceId: string, visible: boolean): SurfaceResult
  removeKeyedNativeSurface(surfaceId: string): SurfaceResult
  getNativeSurfaceDiagnostics(surfaceId: string): Readonly<Record<string, unknown>>
}

/** What is captured for a page. */
export interface DisplayCapture {
  readonly provider: FrameProviderHandle
  /** Tells that no more pictures will come. */
  onEnded(listener: () => void): Unsubscribe
  release(): void
}

/** Moving pictures between the operator's page, as its video tracks, and native code. */
export interface PageVideos {
  /** Chooses what a page gets that captures the display. Nothing refuses it. One who chooses at a time. */
  answerCaptures(choose: (page: Page) => Promise<DisplayCapture | null>): Unsubscribe
  /** Where the pictures of a video stand that a page offers under a name of its own. */
  providerOf(name: string): FrameProviderHandle | undefined
  /** Has its pictures come, for as long as somebody holds it. Nothing when no page offers it. */
  hold(name: string): { release(): void } | undefined
}

/* ---------------------------------------------------------------- windows of other programs */

/** The windows of all programs, and what can be seen on the screens. */
export interface ScreenSources {
  readonly windows: WindowRegistry
  /** The screens, with small pictures of them when a width is given. */
  screens(options?: { readonly thumbnailWidth?: number }): Promise<readonly DesktopScreen[]>
}

export interface PrivateScreen {
  /** Its address, for the program. */
  readonly display: string
  /** The uppermost window that covers it all. Its last picture stays when it closes. */
  capture(thumbnailWidth: number): Promise<{ readonly sourceId: string; readonly thumbnailUrl: string } | undefined>
  close(): Promise<void>
}

/** Screens that nobody sees, each for one program whose window the studio captures. */
export interface PrivateScreens {
  /** Fails with `PRIVATE_SCREEN_MISSING` where the program for it is not installed. */
  open(size: { readonly width: number; readonly height: number }): Promise<PrivateScreen>
}

/* ---------------------------------------------------------------- channels */

/** Who speaks, taken from the connection, never from the message. */
export interface Sender {
  readonly page: Page
  readonly mainFrame: boolean
}

export interface Channels {
  /** Registering a channel twice fails. */
  handle(channel: string, handler: (sender: Sender, ...args: readonly unknown[]) => unknown): Unsubscribe
  removeHandler(channel: string): void
  /** One-way messages of pages. */
  on(channel: string, listener: (sender: Sender, payload: unknown) => void): Unsubscribe
}

/**
 * One end of a pipe. Messages wait until `start()`, arrive in order, and cross as structured copies. Either end can be
 * handed over once, unstarted, to a page or a worker process. Between a page and a process, this one too, the messages take a
 * road of their own, past everything that keeps the page busy.
 */
export interface MessagePort {
  postMessage(message: unknown): void
  start(): void
  close(): void
  on(name: 'message', listener: (message: unknown) => void): Unsubscribe
  on(name: 'close', listener: () => void): Unsubscribe
}

export interface MessageChannel {
  readonly port1: MessagePort
  readonly port2: MessagePort
}

/* ---------------------------------------------------------------- media addresses */

export interface MediaRequest {
  /** As it stands in events and documents: "lyr-video://media/…". */
  readonly url: string
  readonly method: string
  readonly headers: Headers
  /** Ends when the reader goes away. */
  readonly signal: AbortSignal
}

export interface MediaSchemes {
  /** Answers are ordinary `Response` objects; cancelling their body reaches the stream behind it. */
  handle(scheme: string, handler: (request: MediaRequest) => Promise<Response> | Response, partition?: string): Unsubscribe
  /** A file of this machine as a response with its type and length. */
  fetchFile(path: string): Promise<Response>
}

/* ---------------------------------------------------------------- displays, dialogs, desktop */

export interface Display {
  readonly id: number
  readonly label: string
  readonly size: { readonly width: number; readonly height: number }
  readonly bounds: Rectangle
  /** The same in the screen's own pixels, which a scaled desktop had to round. */
  readonly pixels?: Rectangle
  readonly workArea: Rectangle
  readonly primary: boolean
  readonly scaleFactor: number
  readonly rotation: number
  readonly internal: boolean
}

export interface Displays {
  all(): readonly Display[]
  primary(): Display
  matching(rectangle: Rectangle): Display
  /** Nothing where there is no screen. */
  cursorPosition(): Promise<{ readonly x: number; readonly y: number } | undefined>
  on(name: 'display-added' | 'display-removed' | 'display-metrics-changed', listener: (display: Display) => void): Unsubscribe
}

export interface FileFilter {
  readonly name: string
  readonly extensions: readonly string[]
}

export interface FileDialogOptions {
  readonly title?: string
  readonly message?: string
  readonly buttonLabel?: string
  readonly nameFieldLabel?: string
  readonly defaultPath?: string
  readonly filters?: readonly FileFilter[]
}

export interface OpenDialogOptions extends FileDialogOptions {
  /** Whether files can be chosen: by default where folders can't. */
  readonly files?: boolean
  readonly folders?: boolean
  readonly multiple?: boolean
  readonly createFolder?: boolean
}

export interface MessageBoxOptions {
  readonly warning?: boolean
  readonly message: string
  readonly detail?: string
  readonly buttons: readonly string[]
  readonly defaultIndex?: number
  readonly cancelIndex?: number
}

/** The operator's language, and what a text of the studio is in it. */
export interface DialogTexts {
  text(source: string): string
  language(): string
}

export interface Dialogs {
  /** For the words that the dialogs bring themselves, their numbers and dates; everything else arrives translated. */
  useTexts(texts: DialogTexts): void
  open(
    parent: StudioWindow | undefined,
    options: OpenDialogOptions,
  ): Promise<{ readonly cancelled: boolean; readonly paths: readonly string[] }>
  /** Adds the first filter's extension before it asks whether to replace a file. */
  save(
    parent: StudioWindow | undefined,
    options: FileDialogOptions,
  ): Promise<{ readonly cancelled: boolean; readonly path?: string }>
  message(parent: StudioWindow | undefined, options: MessageBoxOptions): Promise<number>
}

export interface Desktop {
  openPath(path: string): Promise<void>
  openExternal(address: string): Promise<void>
}

/** An output that nobody hears. */
export interface SilentOutput {
  readonly name: string
  /** Whatever still played there would be heard elsewhere. */
  close(): void
}

/** Sound devices that exist in software alone. */
export interface SoundDevices {
  /** For a program whose sound the studio takes: it is silent from its first moment, whatever ends. Fails without a sound server. */
  openSilent(title: string): Promise<SilentOutput>
  /** Takes over what a file describes, for good. Fails with a text for the operator when the devices do not appear. */
  install(path: string): Promise<void>
}

/** The operating system's keeper of small secrets. It may have to ask the operator first, so it is asked when needed. */
export interface SecureStrings {
  available(): Promise<boolean>
  encrypt(text: string): Promise<Uint8Array>
  decrypt(sealed: Uint8Array): Promise<string>
}

export interface StudioImage {
  isEmpty(): boolean
  size(): { readonly width: number; readonly height: number }
  resize(size: { readonly width: number }): StudioImage
  toPng(): Uint8Array
  toDataUrl(): string
}

export interface Images {
  fromFile(path: string): Promise<StudioImage>
  fromPng(bytes: Uint8Array): Promise<StudioImage>
}

/* ---------------------------------------------------------------- processes */

/** A Node process of the studio's own: runs one worker script, speaks in messages and ports. */
export interface UtilityProcess {
  readonly pid: number | undefined
  postMessage(message: unknown, ports?: readonly MessagePort[]): void
  kill(): void
  on(name: 'message', listener: (message: unknown) => void): Unsubscribe
  on(name: 'exit', listener: (code: number | null) => void): Unsubscribe
}

/** A program of the studio's own that stands beside it, with windows perhaps, and speaks in plain messages. */
export interface ChildProgram {
  readonly pid: number | undefined
  isConnected(): boolean
  hasEnded(): boolean
  send(message: object, failed?: () => void): void
  signal(name: 'SIGTERM' | 'SIGKILL'): void
  on(name: 'message', listener: (message: unknown) => void): Unsubscribe
  on(name: 'exit', listener: () => void): Unsubscribe
  on(name: 'error', listener: (error: Error) => void): Unsubscribe
}

export interface Processes {
  fork(script: string, options: { readonly displayName: string }): UtilityProcess
  run(script: string, words: readonly string[], environment: Readonly<Record<string, string>>): ChildProgram
}

/* ---------------------------------------------------------------- all of it */

/**
 * "painted-pages": the browser can't draw hidden pages into the program. "picture-memory": hardly any new picture finds room;
 * those on air stay.
 */
export type Shortage = 'painted-pages' | 'picture-memory'

export interface Shell {
  readonly application: Application
  readonly capabilities: Capabilities
  readonly channels: Channels
  readonly schemes: MediaSchemes
  readonly displays: Displays
  readonly dialogs: Dialogs
  readonly desktop: Desktop
  readonly secrets: SecureStrings
  readonly images: Images
  readonly processes: Processes
  /** Absent where the studio can't make any. */
  readonly soundDevices?: SoundDevices
  /** All three absent without the native components. */
  readonly surfaces?: WindowSurfaces
  readonly textures?: SharedTextures
  readonly videos?: PageVideos
  /** Absent without a screen. */
  readonly sources?: ScreenSources
  /** Captures the windows and screens of the desk, and the studio's own private ones. */
  readonly captureProducers?: CaptureProducers
  readonly privateScreens?: PrivateScreens
  /** Takes the receivers of clickers. */
  readonly clicker?: ClickerInput
  /** Tells each time that something begins to be missing. */
  onShortage(listener: (what: Shortage) => void): Unsubscribe
  createWindow(options: WindowOptions): StudioWindow
  createMessageChannel(): MessageChannel
}
