import type { Unsubscribe } from './shell.ts'

type Listeners = { readonly [name: string]: (...args: never[]) => unknown }

/** A small typed register of listeners. A listener that fails is reported and does not keep the others from hearing. */
export function createNotices<Names extends { [Name in keyof Names]: (...args: never[]) => unknown }>() {
  const listeners = new Map<keyof Names, Set<Listeners[string]>>()

  function on<Name extends keyof Names>(name: Name, listener: Names[Name]): Unsubscribe {
    const set = listeners.get(name) ?? new Set()
    listeners.set(name, set)
    // A wrapper of its own: the same function may be registered twice and each registration ends alone.
    const entry = (...args: never[]) => listener(...args)
    set.add(entry)
    return () => {
      set.delete(entry)
      if (set.size === 0 && listeners.get(name) === set) listeners.delete(name)
    }
  }

  function emit<Name extends keyof Names>(name: Name, ...args: Parameters<Names[Name]>): void {
    // Who registers meanwhile hears the next one.
    for (const listener of Array.from(listeners.get(name) ?? [])) {
      try {
        listener(...args)
      } catch (error) {
        console.error(`[LYR2 NOTICE FAILED] ${String(name)}`, error)
      }
    }
  }

  return { on, emit }
}

export type Notices<Names extends { [Name in keyof Names]: (...args: never[]) => unknown }> = ReturnType<
  typeof createNotices<Names>
>

/** Asks everybody concerned; true when nobody said "not now". */
export function unopposed(ask: (notice: { preventDefault(): void }) => void): boolean {
  let opposed = false
  ask({ preventDefault: () => void (opposed = true) })
  return !opposed
}
