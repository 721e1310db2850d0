import type { DirectionId } from '#contracts/output/directions.ts'

/** Which output has a display. Each opening of a window holds its claim under a number of its own. */
export function createDisplayClaims() {
  const claims = new Map<string, { readonly outputId: DirectionId; readonly ticket: number }>()
  let lastTicket = 0

  return Object.freeze({
    owner: (displayId: string): DirectionId | undefined => claims.get(displayId)?.outputId,
    claim(displayId: string, outputId: DirectionId, ticket = ++lastTicket): number {
      claims.set(displayId, { outputId, ticket })
      return ticket
    },
    /** Leaves a claim alone that somebody made since. */
    drop(displayId: string, ticket: number): void {
      if (claims.get(displayId)?.ticket === ticket) claims.delete(displayId)
    },
  })
}
