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

/** Nothing may go to a conference by another device than the studio's own. */
export function conferenceProfile(profile: unknown, devices: Devices): unknown {
  return withRoute(profile, 'conference', (route) => {
    const isOwn = devices.some((device) => device.id === route['deviceId'] && isStudioConferenceDevice(device))
    return isOwn ? route : { ...route, enabled: false }
  })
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
