export interface VolumeCommandsOptions {
  readonly window: Pick<Window, 'requestAnimationFrame' | 'cancelAnimationFrame'>
  /** Sends the material's new volume, in percent; nothing for one that is not known any more. */
  readonly send: (materialId: string, volume: number) => Promise<unknown> | undefined
  readonly onSettled: (materialId: string) => void
  readonly onFailure: (materialId: string, error: unknown) => void
}

/** Turns the movement of faders into commands: one at a time for each material, then the latest value. */
export function createVolumeCommands({ window, send, onSettled, onFailure }: VolumeCommandsOptions) {
  const pending = new Map<string, number>()
  const inFlight = new Set<string>()
  let frame: number | undefined
  let disposed = false

  const flushSoon = () => void (frame ??= window.requestAnimationFrame(flush))

  function flush(): void {
    frame = undefined
    for (const [materialId, volume] of [...pending]) {
      if (inFlight.has(materialId)) continue
      pending.delete(materialId)
      const answer = send(materialId, volume)
      if (answer) void follow(materialId, answer)
    }
  }

  async function follow(materialId: string, answer: Promise<unknown>): Promise<void> {
    inFlight.add(materialId)
    const failure = await answer.then(
      () => undefined,
      (error: unknown) => ({ error }),
    )
    if (disposed) return
    inFlight.delete(materialId)
    if (failure) {
      pending.delete(materialId)
      onFailure(materialId, failure.error)
    } else if (pending.has(materialId)) flushSoon()
    onSettled(materialId)
  }

  return {
    set(materialId: string, volume: number): void {
      pending.set(materialId, volume)
      flushSoon()
    },
    pending: (materialId: string): number | undefined => pending.get(materialId),
    isInFlight: (materialId: string): boolean => inFlight.has(materialId),
    forget: (materialId: string): void => void pending.delete(materialId),
    dispose(): void {
      disposed = true
      if (frame !== undefined) window.cancelAnimationFrame(frame)
    },
  }
}

export type VolumeCommands = ReturnType<typeof createVolumeCommands>
