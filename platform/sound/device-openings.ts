/** Milliseconds. Nobody waits longer for a device that doesn't answer. */
const PATIENCE = 1000

/**
 * Opens devices side by side. Only what is wherever the system wants it keeps apart from what is opened by name: the sound server
 * can't tell them from each other.
 */
export function createDeviceOpenings<Device extends ConstrainDOMString>({
  byName,
}: {
  byName<Opened>(open: () => Promise<Opened>, device: Device): Promise<Opened>
}) {
  const usual = new Set<Promise<unknown>>()
  const named = new Set<Promise<unknown>>()

  return function openOn<Opened>(device: Device | undefined, open: () => Promise<Opened>): Promise<Opened> {
    const isUsual = device === undefined || device === '' || device === 'default'
    const [own, others] = isUsual ? [usual, named] : [named, usual]

    async function openInTurn(before: readonly Promise<unknown>[]): Promise<Opened> {
      if (before.length > 0)
        await Promise.race([Promise.allSettled(before), new Promise((resolve) => setTimeout(resolve, PATIENCE))])
      return isUsual ? open() : byName(open, device)
    }
    const opening = openInTurn([...others])
    const end = () => own.delete(opening)
    own.add(opening)
    opening.then(end, end)
    return opening
  }
}

export type OpenOnDevice = ReturnType<typeof createDeviceOpenings<string>>
