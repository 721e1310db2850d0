import { AUDIO_DESTINATIONS, type AudioDestinationId } from '#contracts/audio/audio-destination.ts'
import type { AudioProcessRow } from '#contracts/audio/process-audio-protocol.ts'
import { ownEntry } from '#contracts/core/shape.ts'

/** An application that may play sound. Without `startedAt` it has not played any yet, and can't be captured. */
export type ListedApplication = Pick<AudioProcessRow, 'pid' | 'name' | 'bundleId' | 'executable'> &
  Partial<Pick<AudioProcessRow, 'startedAt' | 'ownProcess' | 'ownerBundleId' | 'ownerCoalitionId'>>

/** Where the operator wants to hear one application. */
export interface ApplicationPolicy {
  readonly enabled?: boolean
  readonly routes?: Readonly<Partial<Record<AudioDestinationId, boolean>>>
}

export type ApplicationPolicies = Readonly<Record<string, ApplicationPolicy>>
export type ApplicationRoutes = Readonly<Record<AudioDestinationId, boolean>>

export interface ApplicationSelection {
  /** Some route is on. */
  readonly enabled: boolean
  readonly routes: ApplicationRoutes
}

/** An application as the operator knows it. */
export interface PresentedApplication extends ListedApplication {
  /** Its policy is stored under this. */
  readonly key: string
  /** A process that the system runs on behalf of Safari. */
  readonly isSafariOwner: boolean
}

const SAFARI = 'com.apple.Safari'

const OWN_NAMES = /ЛИР.?Darave|Morvane.?Zazodo/i
const OWN_BUNDLES = /^studio[.-]lyr/i

/** Parts of the system that have a sound output and nothing that an audience should hear. */
const SYSTEM_BUNDLES =
  /^com\.apple\.(?:audio|coreaudio|speech|siri|assistant|accessibility|ControlCenter|controlstrip|PowerChime|systempreferences|SystemUIServer|Spotlight|notificationcenter|TextInput|inputmethod|loginwindow|WindowManager|WindowServer|Wallpaper|AirPlay|FaceTimeNotification|avconferenced|replayd|mediaremote|medialibrary|videoconference)/i
const SYSTEM_NAMES =
  /^(?:coreaudiod|audioaccessoryd|audiomxd|soundanalysisd|WindowServer|ControlCenter|controlstrip|PowerChime|systempreferences|SystemUIServer|siriactionsd|Siri|replayd|avconferenced|mediaremoted|loginwindow|notificationcenter|TextInputMenuAgent|AccessibilityUIServer|AudioComponentRegistrar)$/i

const TITLES: Readonly<Record<string, string>> = {
  'com.apple.finder': 'Файлы (Finder)',
  'com.yandex.desktop.yandex-browser': 'Яндекс Браузер',
  'ru.yandex.desktop.yandex-browser': 'Яндекс Браузер',
  'com.apple.QuickTimePlayerX': 'Проигрыватель QuickTime',
  'com.apple.Music': 'Музыка',
  'com.apple.TV': 'ТВ',
}

/** A program's own helpers: what follows its name says only what they do. */
const HELPER = /\s+(?:Helper|Renderer|GPU Process|Utility)(?:\s*\([^)]*\))?\s*$/i
const NO_TITLE = /^(?:com|org|net)\.|^(?:Процесс|Process)\s+\d+$/

const baseBundle = (bundleId: string) => bundleId.replace(/\.helper(?:\..*)?$/i, '')

/** The bundle an executable lies in, and what comes after it. */
function bundleOf(executable: string): { readonly path: string; readonly name: string; readonly rest: string } | undefined {
  const [, path = '', rest = ''] = /^(.*?\.app)\/(.*)$/s.exec(executable) ?? []
  return path === '' ? undefined : { path, name: path.replace(/^.*\//s, '').replace(/\.app$/, ''), rest }
}

function isPresentable({ key, bundleId, name, executable, ownProcess, isSafariOwner }: PresentedApplication): boolean {
  const isOwn = ownProcess === true || OWN_BUNDLES.test(bundleId) || OWN_NAMES.test(name)
  const isSystem = SYSTEM_BUNDLES.test(bundleId) || SYSTEM_NAMES.test(name) || bundleId.startsWith('com.openai.sky.')
  const isService = executable.startsWith('/System/Library/CoreServices/') && bundleId !== 'com.apple.finder'
  const isProgram = executable === '' || executable.includes('.app/') || isSafariOwner
  return key !== '' && !isOwn && !isSystem && !isService && isProgram
}

function titleOf({ bundleId, name, executable }: PresentedApplication): string {
  const bundle = bundleOf(executable)
  const known = ownEntry(TITLES, baseBundle(bundleId))
  if (known !== undefined) return known
  return bundle?.rest.includes('.app/') ? bundle.name : name.replace(HELPER, '').trim()
}

function present(application: ListedApplication): PresentedApplication {
  const isSafariOwner = application.ownerBundleId === SAFARI
  const named = isSafariOwner ? { ...application, bundleId: SAFARI, name: 'Safari' } : application
  return { ...named, key: named.bundleId || named.executable, isSafariOwner }
}

/** The applications that the operator may want to hear, each once and by the name he knows. */
export function presentAudioApplications(
  list: readonly ListedApplication[],
  { policies = {} }: { readonly policies?: ApplicationPolicies } = {},
): readonly PresentedApplication[] {
  const rankOf = ({ startedAt, key, bundleId }: PresentedApplication) =>
    (startedAt ? 10_000 : 0) + (ownEntry(policies, key)?.enabled ? 1000 : 0) + (bundleId === baseBundle(bundleId) ? 100 : 0)

  const groups = new Map<string, PresentedApplication>()
  for (const listed of list.map(present).filter(isPresentable)) {
    const application = { ...listed, name: titleOf(listed) }
    if (application.name === '' || NO_TITLE.test(application.name)) continue
    const group = application.isSafariOwner ? application.key : (bundleOf(listed.executable)?.path ?? application.key)
    const best = groups.get(group)
    if (!best || rankOf(application) > rankOf(best)) groups.set(group, application)
  }
  return [...groups.values()].sort((one, other) => one.name.localeCompare(other.name, 'ru'))
}

export function selectionOf(isOn: (id: AudioDestinationId) => boolean): ApplicationSelection {
  const routes = Object.fromEntries(AUDIO_DESTINATIONS.map((id) => [id, isOn(id)])) as ApplicationRoutes
  return { enabled: Object.values(routes).includes(true), routes }
}

/** Where the operator wants to hear it. */
export const applicationRouteSelection = (policy: ApplicationPolicy | undefined): ApplicationSelection =>
  selectionOf((id) => policy !== undefined && policy.enabled !== false && policy.routes?.[id] === true)
