import { errorMessage } from '#contracts/core/coded-error.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import type { DomainEvent } from '#contracts/core/envelopes.ts'

export interface PublishOptions {
  readonly onError?: (error: unknown, eventType: string) => void
}

/**
 * Gives every subscriber a copy of the event, in the order they subscribed. A subscriber that fails, now or later, is
 * reported and disturbs neither the publisher nor the others.
 */
export function publishEvent<Event extends DomainEvent>(
  subscribers: ReadonlySet<(event: Event) => unknown>,
  event: Event,
  { onError = logFailure }: PublishOptions = {},
): void {
  const report = (error: unknown) => {
    try {
      onError(error, event.type)
    } catch {
      // A broken report must not stop the show either.
    }
  }
  // Whoever subscribes or leaves during the delivery does so for the next event.
  const audience = [...subscribers]
  for (const subscriber of audience) {
    try {
      Promise.resolve(subscriber(deepCopy(event))).catch(report)
    } catch (error) {
      report(error)
    }
  }
}

function logFailure(error: unknown): void {
  console.error('[LYR2 EVENT SUBSCRIBER FAILED]', errorMessage(error))
}
