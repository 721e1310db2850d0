import { ownField } from '../core/shape.ts'
import { toText } from '../core/to-text.ts'
import { refuse } from './profile-fields.ts'

/** A server that the stream is sent to. Its key is kept apart, under the name `secretRef`, and never stands here. */
export interface StreamDestination {
  readonly id: string
  readonly name: string
  readonly enabled: boolean
  readonly endpoint: string
  readonly secretRef: string
}

/** The servers of a stream. Only an enabled one must have an address that can be streamed to. */
export function normalizeStreamDestinations(list: unknown = []): readonly StreamDestination[] {
  if (!Array.isArray(list)) throw refuse('STREAM_DESTINATIONS_INVALID')
  const ids = new Set<string>()
  return Object.freeze(
    Array.from(list as unknown[], (entry, index) => {
      const id = toText(ownField(entry, 'id')).trim()
      if (id === '' || ids.has(id)) throw refuse('STREAM_DESTINATION_ID_INVALID')
      ids.add(id)
      const enabled = ownField(entry, 'enabled') !== false
      const endpoint = toText(ownField(entry, 'endpoint')).trim()
      if (enabled && !/^rtmps?:\/\//i.test(endpoint)) throw refuse('STREAM_DESTINATION_ENDPOINT_INVALID')
      const name = toText(ownField(entry, 'name')) || `Площадка ${index + 1}`
      return Object.freeze({ id, name, enabled, endpoint, secretRef: toText(ownField(entry, 'secretRef')) })
    }),
  )
}
