import { builtinEnvironments } from 'vitest/runtime'
import type { DesktopWindow } from '#contracts/capture/desktop-windows.ts'
import type { VideoTracks } from '#platform/frames/video-tracks.ts'
import type { PageVideos, ScreenSources } from '#platform/shell.ts'
import { build, planOf } from '../composition/composition.ts'
import type { MainSection } from '../main/root.ts'
import { capturesSection } from '../main/sections/captures.ts'
import { PAGE_SHUTDOWN_STEPS, PAGE_STEPS } from '../renderer/page-plan.ts'
import { createPageRoot, type PageSection } from '../renderer/page-root.ts'
import { sceneFrameHooks } from '../renderer/scene/scene-frame.ts'
import { capturesSection as pageCapturesSection } from '../renderer/sections/captures.ts'
import { only, type PlayedDesk } from './played-desk.ts'

// The page's document, beside the modules of the main process.
await builtinEnvironments['happy-dom']?.setup(globalThis, {})
class PlayedStream extends MediaStream {
  override getTracks = this.getVideoTracks
}
Object.assign(globalThis, { MediaStream: PlayedStream })
// Whoever has opened a source has its pictures.
for (const name of ['readyState', 'videoWidth', 'videoHeight'])
  Object.defineProperty(HTMLVideoElement.prototype, name, { value: 2 })

/** What a camera or a window gives while somebody has it open. */
class PlayedTrack extends EventTarget {
  readonly kind = 'video'
  readonly source
  readonly getSettings
  readyState = 'live'
  constructor(source: string, deviceId: string) {
    super()
    this.source = source
    this.getSettings = () => ({ deviceId })
  }
  stop = () => void (this.readyState = 'ended')
}

/** The browser writes the maker and model of USB devices behind their names. */
const isCamera = (source: string) => source.endsWith(')')
const nothing = () => {}
const silent = new Proxy({}, { get: () => async () => {} }) as never

/** Cameras that are plugged in and out, and the window of another program. */
export function createPlayedCaptures(lag: () => Promise<unknown>) {
  /** A camera gets its id from the first place that is free when it is plugged in. */
  const places: string[] = []
  let windows: readonly DesktopWindow[] = []
  let windowId = 1
  const tracks: PlayedTrack[] = []
  /** What the program gets under each name. */
  const offered = new Map<string, PlayedTrack>()

  function open(source: string | undefined, id: string): MediaStream {
    if (!source) throw new DOMException('Requested device not found', 'NotFoundError')
    const track = new PlayedTrack(source, id)
    tracks.push(track)
    return new MediaStream([track as unknown as MediaStreamTrack])
  }
  /** Each time as another process, and under another number. */
  function openWindow(title: string): void {
    windowId += 1
    const owner = { pid: windowId, ownerName: '', bundleId: 'program' }
    windows = [{ windowId, title, ...owner, onScreen: true, regularApplication: true }]
  }

  const mediaDevices = Object.assign(new EventTarget(), {
    async enumerateDevices() {
      await lag()
      return places.flatMap((label, id) => (label ? [{ kind: 'videoinput', deviceId: `${id}`, groupId: '', label }] : []))
    },
    async getUserMedia({ video }: { readonly video: { readonly deviceId: { readonly exact: string } } }) {
      await lag()
      // No camera opens at once.
      await new Promise((resolve) => setTimeout(resolve, 100))
      const id = video.deviceId.exact
      return open(places[Number(id)], id)
    },
  })
  const changed = () => mediaDevices.dispatchEvent(new Event('devicechange'))

  const sources: Partial<ScreenSources> = {
    screens: async () => [],
    windows: {
      async listWindows() {
        await lag()
        return windows
      },
      windowOwner: async () => undefined,
      keepWindowVisible: async () => ({ ok: true }),
      activateApplication: async () => true,
    },
  }
  const playedSources: MainSection = {
    name: 'played sources',
    steps: {
      1: ({ shell }) => Object.assign(shell, { sources, videos: { answerCaptures: () => nothing } as Partial<PageVideos> }),
      71: (root) => void root.provide('windowThumbnails', silent),
    },
  }

  /** The operator's page as far as it has live sources. */
  async function openPage({ bridge, root: studio }: PlayedDesk) {
    const ids = ['videoInputHealth', 'captureMaterials', 'lowerWorkspace', 'previewFrame', 'programFrame']
    document.body.innerHTML = ids.map((id) => `<i id="${id}"></i>`).join('')
    // There the program's own picture is seen.
    for (const frame of document.querySelectorAll<HTMLElement>('[id$=Frame]'))
      sceneFrameHooks(frame).presentFinalComposition = nothing
    const lyrVideos: VideoTracks = {
      async captureDisplay() {
        const source = await studio.need('captureSelection').selectedSource()
        return open(source?.name, source?.id ?? '')
      },
      offer: (name) => ({
        follow: (track) => track && offered.set(name, track as unknown as PlayedTrack),
        end: nothing,
      }),
    }
    Object.assign(navigator, { mediaDevices })
    const root = createPageRoot(Object.assign(window, { lyrVideos }), bridge)
    const playedPage: PageSection = {
      name: 'played page',
      steps: {
        27() {
          for (const name of ['audioRuntime', 'soundReceivers', 'audioGraph'] as const) root.provide(name, silent)
          root.provide('workspaceNavigation', { register: () => nothing } as never)
        },
      },
    }
    await build(root, planOf(PAGE_STEPS, [playedPage, pageCapturesSection]))
    return {
      sources: root.need('captures').listWorkspaceSources,
      async close(): Promise<void> {
        for (const step of PAGE_SHUTDOWN_STEPS) await root.runShutdown(step)
      },
    }
  }

  return {
    sections: [playedSources, only(capturesSection, 35, 72)],
    openPage,
    offered,
    isOpen: () => tracks.some(({ readyState }) => readyState === 'live'),
    /** Cameras are named after their models, everything else is a window. */
    bring(source: string): void {
      if (places.includes(source) || windows.some(({ title }) => title === source)) return
      if (!isCamera(source)) return openWindow(source)
      const free = places.indexOf('')
      places[free < 0 ? places.length : free] = source
      changed()
    },
    lose(source: string): void {
      windows = windows.filter(({ title }) => title !== source)
      if (places.includes(source)) places[places.indexOf(source)] = ''
      for (const track of tracks) {
        if (track.source !== source || track.readyState === 'ended') continue
        track.stop()
        track.dispatchEvent(new Event('ended'))
      }
      changed()
    },
  }
}
