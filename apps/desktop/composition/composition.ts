/**
 * How a process or page is put together: a fixed list of numbered steps, filled by sections of different domains.
 * Sections meet through services by name and through ordered lists, and hand in what closes again.
 */

type Disposer = () => unknown

interface ShutdownEntry {
  readonly place: number
  readonly together: boolean
  readonly always: boolean
  readonly dispose: Disposer
}

export interface ShutdownEntryOptions {
  /** May run at the same time as others of the same place that say so too. */
  readonly together?: boolean
  /** Runs also when something before it in its step has failed. */
  readonly always?: boolean
}

export interface Composition<Services, Registries, ShutdownStep extends string> {
  /** A service that must be there already; asking too early is a mistake in the plan. */
  need<Name extends keyof Services>(name: Name): Services[Name]
  /** For closures that run later: the service when it exists by then. */
  find<Name extends keyof Services>(name: Name): Services[Name] | undefined
  provide<Name extends keyof Services>(name: Name, service: Services[Name]): Services[Name]
  /** Adds to a list that another section reads; a lower place comes first. */
  contribute<Name extends keyof Registries>(name: Name, place: number, entry: Registries[Name]): void
  contributions<Name extends keyof Registries>(name: Name): readonly Registries[Name][]
  /** Operations of one closing step run by place. */
  atShutdown(step: ShutdownStep, place: number, dispose: Disposer, options?: ShutdownEntryOptions): void
  /** Runs what was handed in for a closing step. After the first failure only what runs `always` still does. */
  runShutdown(step: ShutdownStep): Promise<void>
}

function insertByPlace<Entry extends { readonly place: number }>(list: Entry[], entry: Entry): void {
  const index = list.findIndex((other) => other.place > entry.place)
  list.splice(index < 0 ? list.length : index, 0, entry)
}

function listOf<Key, Entry>(table: Map<Key, Entry[]>, key: Key): Entry[] {
  const list = table.get(key) ?? []
  table.set(key, list)
  return list
}

export function createComposition<Services, Registries, ShutdownStep extends string>(
  settleTogether: (disposers: readonly Disposer[]) => Promise<unknown>,
): Composition<Services, Registries, ShutdownStep> {
  const services = new Map<keyof Services, unknown>()
  const registries = new Map<keyof Registries, { place: number; entry: unknown }[]>()
  const shutdown = new Map<ShutdownStep, ShutdownEntry[]>()

  return {
    need(name) {
      const service = services.get(name)
      if (service === undefined) throw new Error(`The service "${String(name)}" is not built yet`)
      return service as Services[typeof name]
    },
    find: (name) => services.get(name) as Services[typeof name] | undefined,
    provide(name, service) {
      if (services.has(name)) throw new Error(`The service "${String(name)}" is built twice`)
      services.set(name, service)
      return service
    },
    contribute: (name, place, entry) => insertByPlace(listOf(registries, name), { place, entry }),
    contributions: (name) => listOf(registries, name).map(({ entry }) => entry as Registries[typeof name]),
    atShutdown: (step, place, dispose, { together = false, always = false } = {}) =>
      insertByPlace(listOf(shutdown, step), { place, together, always, dispose }),
    async runShutdown(step) {
      const entries = [...listOf(shutdown, step)]
      const failures: unknown[] = []
      while (entries.length > 0) {
        const [first] = entries
        const end = entries.findIndex(({ place, together }) => !together || place !== first?.place)
        const neighbours = entries.splice(0, end < 0 ? entries.length : Math.max(end, 1))
        const due = neighbours.filter(({ always }) => always || failures.length === 0)
        try {
          if (due.length === 1) await due[0]?.dispose()
          else await settleTogether(due.map(({ dispose }) => dispose))
        } catch (error) {
          failures.push(error)
        }
      }
      if (failures.length > 0) throw failures[0]
    },
  }
}

export interface Section<Root, Step extends number> {
  readonly name: string
  readonly steps: { readonly [Number in Step]?: (root: Root) => unknown }
}

export interface PlannedStep<Root, Step extends number> {
  readonly number: Step
  readonly title: string
  /** Whose share it is; several domains may have one, which run in the order of the sections. */
  readonly section: string | undefined
  readonly run: ((root: Root) => unknown) | undefined
}

async function runInTurn(shares: readonly (() => unknown)[]): Promise<void> {
  for (const share of shares) await share()
}

/** All steps in their order with the sections that fill each. */
export function planOf<Root, Step extends number>(
  steps: Readonly<Record<Step, string>>,
  sections: readonly Section<Root, Step>[],
): readonly PlannedStep<Root, Step>[] {
  return (Object.keys(steps).map(Number) as Step[]).map((number) => {
    const owners = sections.filter((section) => section.steps[number])
    return {
      number,
      title: steps[number],
      section: owners.map(({ name }) => name).join(', ') || undefined,
      run:
        owners.length === 0
          ? undefined
          : (root) =>
              runInTurn(
                owners.map(
                  ({ steps: own }) =>
                    () =>
                      own[number]?.(root),
                ),
              ),
    }
  })
}

export async function build<Root, Step extends number>(root: Root, plan: readonly PlannedStep<Root, Step>[]): Promise<void> {
  for (const step of plan) await step.run?.(root)
}

export function printPlan(plan: readonly PlannedStep<never, number>[]): string {
  return plan
    .map(({ number, title, section }) => `${String(number).padStart(2)}  ${title.padEnd(48)} ${section ?? 'absent'}`)
    .join('\n')
}
