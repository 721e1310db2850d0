import { isFilledText, isRecord, ownField } from '#contracts/core/shape.ts'

/** The system's name for the studio's virtual conference device. */
export const CONFERENCE_DEVICE_UID = 'studio.lyr.conference-audio'

export interface AudioOutputDevice {
  /** "default" for the one that the system chooses. */
  readonly id: string
  readonly label?: string
  readonly name?: string
}

type Devices = readonly AudioOutputDevice[]

export function isStudioConferenceDevice(device: Pick<AudioOutputDevice, 'label' | 'name'> | null | undefined): boolean {
  return /(^|\s)ЛИР Darave($|[\s(])/.test(device?.label || device?.name || '')
}

/** Nothing may go to a conference by another device than the studio's own. That may be missing now: sending goes on once it is back. */
export function conferenceProfile(profile: unknown, devices: Devices): unknown {
  return withRoute(profile, 'conference', (route) => {
    const device = devices.find(({ id }) => id === route['deviceId'])
    return !device || isStudioConferenceDevice(device) ? route : { ...route, enabled: false }
  })
}

/** By id. Browsers give a device another id in each settings folder: only its name finds it there. */
export type DeviceNames = Readonly<Record<string, string>>

/** A profile that may come from another studio. Its `deviceNames` tell which devices of this one are meant. */
export function ownDeviceProfile(profile: unknown, devices: Devices): unknown {
  const routes = ownField(profile, 'routes')
  if (!isRecord(routes)) return profile
  const chosen = new Set(Object.values(routes).map((route) => ownField(route, 'deviceId')))
  const ownDevice = (deviceId: unknown) => {
    const name = ownField(ownField(profile, 'deviceNames'), String(deviceId))
    if (!isFilledText(name) || devices.some(({ id }) => id === deviceId)) return undefined
    // Of two that are called alike the other one may be in use already.
    return devices.find(({ id, label }) => label === name && !chosen.has(id))
  }
  return Object.keys(routes).reduce(
    (current, destinationId) =>
      withRoute(current, destinationId, (route) => {
        const device = ownDevice(route['deviceId'])
        return device ? { ...route, deviceId: device.id } : route
      }),
    profile,
  )
}

/** Fits a saved audio profile to the devices that are there: what was played on a missing one goes to the system's choice. */
export function availableOutputProfile(profile: unknown, devices: Devices): unknown {
  const ids = new Set(devices.map(({ id }) => id))
  const adjusted = conferenceProfile(profile, devices)
  if (!ids.has('default')) return adjusted
  return ['air', 'monitor'].reduce(
    (current, destinationId) =>
      withRoute(current, destinationId, (route) => {
        const { deviceId } = route
        return isFilledText(deviceId) && !ids.has(deviceId) ? { ...route, deviceId: 'default' } : route
      }),
    adjusted,
  )
}

type Route = Readonly<Record<string, unknown>>

function withRoute(profile: unknown, destinationId: string, change: (route: Route) => Route): unknown {
  const routes = ownField(profile, 'routes')
  const route = ownField(routes, destinationId)
  if (!isRecord(profile) || !isRecord(routes) || !isRecord(route)) return profile
  const changed = change(route)
  return changed === route ? profile : { ...profile, routes: { ...routes, [destinationId]: changed } }
}
