import type { StudioSettings } from '#contracts/bundle/studio-parts.ts'
import { isFilledText, isRecord, isText, ownEntry, ownField } from '#contracts/core/shape.ts'

/** What is plugged in on this machine. */
export interface PresentDevices {
  readonly displays: readonly { readonly id: string; readonly name: string; readonly primary: boolean }[]
  /** Names of all that plays or records; none when nobody can tell. */
  readonly sounds: readonly string[]
}

/** Fields that choose a display, in any section. */
const DISPLAY_FIELDS: readonly string[] = ['displayId', 'outputDisplayId']
const AUTOMATIC = 'current'
/** The system's choice is there on every machine, and each calls it in its own language. */
const SYSTEM_SOUND = 'default'

function mapDisplays(value: unknown, choose: (id: string) => string): unknown {
  if (Array.isArray(value)) return value.map((one: unknown) => mapDisplays(one, choose))
  if (!isRecord(value)) return value
  const entries = Object.entries(value).map(([key, field]) => {
    const isChosen = DISPLAY_FIELDS.includes(key) && isText(field) && field !== '' && field !== AUTOMATIC
    return [key, isChosen ? choose(field) : mapDisplays(field, choose)]
  })
  return Object.fromEntries(entries)
}

/** Names of devices that are to be heard. The owners of these settings find them again, and know what stands in for one. */
function soundNames({ audio, externalAudio }: StudioSettings): readonly unknown[] {
  const names = ownField(audio, 'deviceNames')
  return [...Object.values(audio?.routes ?? {}), ownField(externalAudio, 'microphone')].flatMap((choice) => {
    const deviceId = ownField(choice, 'deviceId')
    if (ownField(choice, 'enabled') !== true || deviceId === SYSTEM_SOUND) return []
    return [ownField(names, String(deviceId)) ?? ownField(choice, 'label')]
  })
}

/**
 * Makes settings from another machine choose the displays of this one that have the same names, and else none. `names` are those
 * of the displays there, by id. Answers also what is missing, by name.
 */
export function findDevices(
  settings: StudioSettings,
  names: Readonly<Record<string, string>>,
  { displays, sounds }: PresentDevices,
): { readonly settings: StudioSettings; readonly missing: readonly string[] } {
  const found = new Map<string, string>()
  const missing = new Set<string>()

  function findDisplay(id: string): string {
    const name = ownEntry(names, id)
    // Two outputs need two displays, also where both machines number displays of the same name differently.
    const free = displays.filter((display) => ![...found.values()].includes(display.id))
    const alike = free.filter((display) => (name === undefined ? display.id === id : display.name === name))
    const own = alike.find((display) => display.id === id)
    // Nobody but the operator himself gives away the one on which he works.
    const other = alike.find((display) => !display.primary)
    if (!own && !other && name !== undefined) missing.add(name)
    return (own ?? other)?.id ?? AUTOMATIC
  }

  const own = mapDisplays(settings, (id) => {
    const display = found.get(id) ?? findDisplay(id)
    found.set(id, display)
    return display
  }) as StudioSettings
  if (sounds.length > 0)
    for (const name of soundNames(settings)) if (isFilledText(name) && !sounds.includes(name)) missing.add(name)
  return { settings: own, missing: [...missing] }
}
