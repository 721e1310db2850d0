import type { StudioWindow } from '#platform/shell.ts'

export interface SingleFlightWindowOptions {
  readonly create: () => Promise<StudioWindow>
  readonly getWindow: () => StudioWindow | undefined
}

/** However often the operator window is asked for, there is one: the living one, the one being made, or a new one. */
export function createSingleFlightWindow({ create, getWindow }: SingleFlightWindowOptions) {
  let running: Promise<StudioWindow> | undefined

  return (): Promise<StudioWindow> => {
    if (running) return running
    const window = getWindow()
    if (window && !window.isDestroyed()) return Promise.resolve(window)
    const current = Promise.resolve()
      .then(create)
      .finally(() => {
        if (running === current) running = undefined
      })
    running = current
    return current
  }
}
