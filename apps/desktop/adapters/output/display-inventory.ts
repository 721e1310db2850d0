import type { Displays } from '#platform/shell.ts'

export interface DisplayInventoryOptions {
  readonly displays: Pick<Displays, 'all' | 'on'>
  /** The displays are not what they were when last told. */
  readonly changed: () => void
  /** A display came, went or was set up anew. */
  readonly noticed: (reason: DisplayNotice) => void
}

const NOTICES = ['display-added', 'display-removed', 'display-metrics-changed'] as const
export type DisplayNotice = (typeof NOTICES)[number]

const LOOK_MS = 2_000

/** Watches the displays, also where the desktop forgets to tell. */
export function watchDisplayInventory({ displays, changed, noticed }: DisplayInventoryOptions): () => void {
  let told = ''

  function look(): void {
    const signature = JSON.stringify(
      displays
        .all()
        .map(({ id, label, size, bounds, workArea, primary, scaleFactor, rotation }) => [
          id,
          label,
          size,
          bounds,
          workArea,
          primary,
          scaleFactor,
          rotation,
        ]),
    )
    if (signature === told) return
    told = signature
    changed()
  }

  const timer = setInterval(look, LOOK_MS).unref()
  const endings = NOTICES.map((name) =>
    displays.on(name, () => {
      look()
      noticed(name)
    }),
  )
  return () => {
    clearInterval(timer)
    for (const end of endings) end()
  }
}
