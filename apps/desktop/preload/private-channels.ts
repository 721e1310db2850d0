import type { PageLink } from '#platform/page/page-link.ts'

/** The channels of this one page begin with what its page argument says. Without it the page can speak to nobody. */
export function privateChannels({ pageArguments }: PageLink, argument: string, missing: string): (name: string) => string {
  const prefix = pageArguments.find((one) => one.startsWith(argument))?.slice(argument.length)
  if (prefix === undefined || prefix === '') throw new Error(missing)
  return (name) => `${prefix}:${name}`
}
