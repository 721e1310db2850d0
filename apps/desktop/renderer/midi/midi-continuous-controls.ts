export interface MidiContinuousControlsOptions {
  readonly requestFrame: (draw: () => void) => unknown
  readonly cancelFrame: (handle: unknown) => void
  readonly onError: (error: unknown) => void
}

type Operation = () => unknown

/** Lets a fader run at the speed of what it moves: of the values that come meanwhile only the last one counts. */
export function createMidiContinuousControls({ requestFrame, cancelFrame, onError }: MidiContinuousControlsOptions) {
  const pending = new Map<string, Operation>()
  const running = new Map<string, Promise<void>>()
  let frame: unknown
  let disposed = false

  const startable = () => [...pending.keys()].filter((key) => !running.has(key))

  function schedule(): void {
    if (!disposed && frame === undefined && startable().length > 0) frame = requestFrame(draw)
  }

  async function run(key: string, operation: Operation): Promise<void> {
    try {
      await Promise.resolve()
      if (!disposed) await operation()
    } catch (error) {
      onError(error)
    }
    running.delete(key)
    schedule()
  }

  function draw(): void {
    frame = undefined
    if (disposed) return
    for (const key of startable()) {
      const operation = pending.get(key)
      pending.delete(key)
      if (operation) running.set(key, run(key, operation))
    }
  }

  return Object.freeze({
    push(key: string, operation: Operation): void {
      if (disposed) return
      pending.set(key, operation)
      schedule()
    },
    async dispose(): Promise<void> {
      disposed = true
      if (frame !== undefined) cancelFrame(frame)
      pending.clear()
      await Promise.all(running.values())
    },
  })
}
