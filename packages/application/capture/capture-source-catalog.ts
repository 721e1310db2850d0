import {
  windowNumberOf,
  windowSourceId,
  type DesktopScreen,
  type DesktopWindow,
  type WindowRegistry,
} from '#contracts/capture/desktop-windows.ts'
import { readWindowIdentity, type CaptureSourceEntry, type WindowIdentity } from '#contracts/capture/capture-source.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import { isText, ownField, textOf } from '#contracts/core/shape.ts'

export interface CaptureSourceCatalogOptions {
  /** Lists screens, and windows that the registry lacks. Called one at a time. */
  readonly listSources: (options: { readonly thumbnailWidth: number }) => Promise<readonly DesktopScreen[]>
  readonly registry: Pick<WindowRegistry, 'listWindows'>
  /** Processes whose windows are never offered: the studio's own. */
  readonly excludedPids: () => readonly number[]
  readonly ownSourceId: () => string
  /** A picture of a window as a data address; empty when it has none. */
  readonly readThumbnail: (windowNumber: number) => Promise<string>
  readonly onError: (error: unknown) => void
  readonly now?: () => number
}

/** A screen or a window as it is now. */
export interface DesktopSource extends DesktopScreen {
  /** Of windows. */
  readonly systemWindow?: DesktopWindow
}

export interface BoundSource extends DesktopSource {
  readonly windowIdentity: WindowIdentity
}

/** By what somebody asks for a source: its id, or a record that also says what else is known of it. */
export type CaptureBinding =
  string | { readonly captureId: string; readonly windowIdentity?: WindowIdentity | undefined; readonly probe?: boolean }

const LISTED_WIDTH = 320
const LIVE_SCREEN_WIDTH = 256
const PROBE_AGE_MS = 1500
const SCREEN_AGE_MS = 2000
const SERVICE_WINDOWS = /^(?:computer use|computer use controls|software cursor)$/i

const isSameWord = (a: string, b: string) => a.localeCompare(b, 'ru', { sensitivity: 'base' }) === 0
const isScreen = ({ id }: DesktopScreen) => id.startsWith('screen:')

export function windowIdentityOf({ name, systemWindow }: DesktopSource): WindowIdentity {
  return {
    bundleId: systemWindow?.bundleId ?? '',
    ownerName: systemWindow?.ownerName ?? '',
    title: (systemWindow?.title || name).trim(),
    pid: systemWindow?.pid ?? 0,
  }
}

function displayName({ id, name, systemWindow }: DesktopSource): string {
  const own = name.trim()
  const owner = systemWindow?.ownerName ?? ''
  if (owner !== '' && own !== '' && !isSameWord(owner, own)) return `${owner} — ${own}`
  return own || owner || (id.startsWith('screen:') ? 'Экран' : 'Окно')
}

function entryOf(source: DesktopSource): CaptureSourceEntry {
  const kind = isScreen(source) ? 'screen' : 'window'
  return {
    id: source.id,
    kind,
    name: displayName(source),
    ownerName: source.systemWindow?.ownerName ?? '',
    ...(kind === 'window' && { windowIdentity: windowIdentityOf(source) }),
    displayId: source.displayId,
    thumbnailUrl: source.thumbnailUrl,
    iconUrl: '',
  }
}

/** Keeps what was read for a while; whoever asks while it is being read gets the same. */
function remembered<Value>(read: () => Promise<Value>, now: () => number) {
  let known: { readonly value: Value; readonly at: number } | undefined
  let reading: Promise<Value> | undefined
  return async (age: number): Promise<Value> => {
    if (known && now() - known.at <= age) return known.value
    reading ??= read()
      .then((value) => {
        known = { value, at: now() }
        return value
      })
      .finally(() => (reading = undefined))
    return reading
  }
}

/** What screens and windows there are, and which of them a stored source means. */
export function createCaptureSourceCatalog({
  listSources,
  registry,
  excludedPids,
  ownSourceId,
  readThumbnail,
  onError,
  now = () => performance.now(),
}: CaptureSourceCatalogOptions) {
  let listed = new Map<string, DesktopSource>()

  async function listWindows(): Promise<readonly DesktopWindow[]> {
    try {
      return await registry.listWindows()
    } catch (error) {
      onError(error)
      return []
    }
  }

  async function sources({ thumbnails = true } = {}): Promise<readonly DesktopSource[]> {
    const platform = await listSources({ thumbnailWidth: thumbnails ? LISTED_WIDTH : 0 })
    const excluded = new Set(excludedPids())
    const windows = new Map((await listWindows()).map((window) => [windowSourceId(window.windowId), window]))
    const known = new Set(platform.map(({ id }) => id))
    const added = [...windows]
      .filter(
        ([id, { windowId, pid, regularApplication }]) =>
          regularApplication && windowId > 0 && !excluded.has(pid) && !known.has(id),
      )
      .map(([id, { title, ownerName }]) => ({ id, name: title || ownerName || 'Окно', displayId: '', thumbnailUrl: '' }))
    const own = ownSourceId()
    return [...platform, ...added]
      .map((source): DesktopSource => {
        const systemWindow = windows.get(source.id)
        return systemWindow ? { ...source, systemWindow } : source
      })
      .filter(({ id, name, systemWindow }) => {
        if (id === own || SERVICE_WINDOWS.test(name)) return false
        if (!systemWindow) return true
        const isNameless = !systemWindow.onScreen && systemWindow.title.trim() === ''
        return !isNameless && !excluded.has(systemWindow.pid)
      })
  }

  async function list(): Promise<readonly CaptureSourceEntry[]> {
    const all = await sources()
    listed = new Map(all.map((source) => [source.id, source]))
    const entries = all.map(entryOf)
    const rank = ({ kind }: CaptureSourceEntry) => (kind === 'screen' ? 0 : 1)
    return entries.toSorted((a, b) => rank(a) - rank(b) || a.name.localeCompare(b.name, 'ru'))
  }

  const probed = remembered(() => sources({ thumbnails: false }), now)
  const screens = remembered(() => listSources({ thumbnailWidth: LIVE_SCREEN_WIDTH }), now)

  async function resolveBinding(binding: CaptureBinding): Promise<BoundSource | null> {
    const { captureId, windowIdentity: wanted, probe = false } = isText(binding) ? { captureId: binding } : binding
    const rows = probe ? await probed(PROBE_AGE_MS) : await sources({ thumbnails: false })
    const bound = (source: DesktopSource): BoundSource => ({ ...source, windowIdentity: windowIdentityOf(source) })

    function isOwners(source: DesktopSource): boolean {
      const identity = windowIdentityOf(source)
      if (wanted?.bundleId) return identity.bundleId === wanted.bundleId
      return !wanted?.ownerName || identity.ownerName === wanted.ownerName
    }
    const exact = rows.find(({ id }) => id === captureId)
    if (exact && isOwners(exact)) {
      const { title, pid } = windowIdentityOf(exact)
      if (!wanted?.title || title === wanted.title || (wanted.pid > 0 && wanted.pid === pid)) return bound(exact)
    }
    if (windowNumberOf(captureId) === 0 || !wanted?.title || !(wanted.bundleId || wanted.ownerName)) return null

    const alike = rows.filter(
      (source) => !isScreen(source) && isOwners(source) && windowIdentityOf(source).title === wanted.title,
    )
    const ofProcess = alike.filter(({ systemWindow }) => wanted.pid > 0 && systemWindow?.pid === wanted.pid)
    const candidates = ofProcess.length === 1 ? ofProcess : alike
    if (candidates.length > 1) {
      const message = 'CAPTURE_SOURCE_AMBIGUOUS: Несколько окон соответствуют источнику. Выберите нужное окно.'
      throw codedError('CAPTURE_SOURCE_AMBIGUOUS', message)
    }
    const [only] = candidates
    return only ? bound(only) : null
  }

  async function findShown(captureId: string, request: unknown): Promise<DesktopScreen | null | undefined> {
    if (ownField(request, 'live') === true && captureId.startsWith('screen:'))
      return (await screens(SCREEN_AGE_MS)).find(({ id }) => id === captureId)
    const windowIdentity = readWindowIdentity(ownField(request, 'windowIdentity'))
    if (windowIdentity) return resolveBinding({ captureId, windowIdentity, probe: true })
    return listed.get(captureId)
  }

  return Object.freeze({
    sources,
    list,
    resolveBinding,
    resolve: async (id: string) => (await sources({ thumbnails: false })).find((source) => source.id === id) ?? null,
    /** A small picture as a data address; empty when there is none. */
    async thumbnail(request: unknown): Promise<string> {
      const captureId = isText(request) ? request : textOf(ownField(request, 'captureId'))
      const source = await findShown(captureId, request)
      if (!source) return ''
      const window = windowNumberOf(source.id)
      return (window > 0 && (await readThumbnail(window))) || source.thumbnailUrl
    },
  })
}

export type CaptureSourceCatalog = ReturnType<typeof createCaptureSourceCatalog>
