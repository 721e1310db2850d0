import type { DomainEvent } from '#contracts/core/envelopes.ts'
import { publishEvent } from './publish-event.ts'

/** Whoever listens to one owner's events, and how he tells them. */
export function createPublisher<Event extends DomainEvent = DomainEvent>() {
  const subscribers = new Set<(event: Event) => unknown>()

  return Object.freeze({
    publish: (event: Event): void => publishEvent(subscribers, event),
    subscribe(listener: (event: Event) => unknown) {
      subscribers.add(listener)
      return () => void subscribers.delete(listener)
    },
    /** Nobody listens any more. */
    dispose: (): void => subscribers.clear(),
  })
}
