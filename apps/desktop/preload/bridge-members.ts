import type { PageLink } from '#platform/page/page-link.ts'

/** The kinds of members that the pages' bridge objects are made of. Who uses one names the contract of its channel. */
export function bridgeMembers(link: PageLink) {
  return {
    /** A question without an argument. */
    ask:
      (channel: string) =>
      <Answer = unknown>() =>
        link.invoke(channel) as Promise<Answer>,
    request:
      (channel: string) =>
      <Answer = unknown>(argument: unknown) =>
        link.invoke(channel, argument) as Promise<Answer>,
    notice: (channel: string) => (payload: unknown) => link.send(channel, payload),
    /** A notice that says all by being sent. */
    signal: (channel: string) => () => link.send(channel),
    /** Each listener gets a copy of its own. */
    subscription:
      (channel: string) =>
      <Payload = unknown>(listener: (payload: Payload) => void) =>
        link.on(channel, (payload) => listener(structuredClone(payload) as Payload)),
  }
}
