import type { Shell } from '#platform/shell.ts'
import { ROOT_STEPS, type RootStep, type ShutdownStepName } from './plan.ts'

/** Every service of the main process by name. Each section adds its own to this record. */
// eslint-disable-next-line typescript/no-empty-interface
export interface Services {}

/** What sections of different domains put together, in the order of their place. */
// eslint-disable-next-line typescript/no-empty-interface
export interface Registries {}

type Disposer = () => unknown

interface ShutdownEntry {
  readonly place: number
  readonly together: boolean
  readonly dispose: Disposer
}

export interface Root {
  readonly shell: Shell
  /** A service that must be there already; asking too early is a mistake in the plan. */
  need<Name extends keyof Services>(name: Name): Services[Name]
  /** For closures that run later: the service when it exists by then. */
  find<Name extends keyof Services>(name: Name): Services[Name] | undefined
  provide<Name extends keyof Services>(name: Name, service: Services[Name]): Services[Name]
  /** Adds to a list that another section reads; a lower place comes first. */
  contribute<Name extends keyof Registries>(name: Name, place: number, entry: Registries[Name]): void
  contributions<Name extends keyof Registries>(name: Name): readonly Registries[Name][]
  /** Operations of one closing step run by place; those of the same place that say `together` run at once. */
  atShutdown(step: ShutdownStepName, place: number, dispose: Disposer, options?: { readonly together?: boolean }): void
  shutdownEntries(step: ShutdownStepName): readonly ShutdownEntry[]
}

export interface Section {
  readonly name: string
  readonly steps: { readonly [Step in RootStep]?: (root: Root) => unknown }
}

export function createRoot(shell: Shell): Root {
  const services = new Map<keyof Services, unknown>()
  const registries = new Map<keyof Registries, { place: number; entry: unknown }[]>()
  const shutdown = new Map<ShutdownStepName, ShutdownEntry[]>()

  // Equal places keep the order in which they came.
  function insert<Entry extends { readonly place: number }>(list: Entry[], entry: Entry): void {
    const index = list.findIndex((other) => other.place > entry.place)
    list.splice(index < 0 ? list.length : index, 0, entry)
  }

  function listOf<Key, Entry>(table: Map<Key, Entry[]>, key: Key): Entry[] {
    const known = table.get(key)
    if (known) return known
    const list: Entry[] = []
    table.set(key, list)
    return list
  }

  return Object.freeze<Root>({
    shell,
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
    contribute: (name, place, entry) => insert(listOf(registries, name), { place, entry }),
    contributions: (name) => listOf(registries, name).map(({ entry }) => entry as Registries[typeof name]),
    atShutdown: (step, place, dispose, { together = false } = {}) => insert(listOf(shutdown, step), { place, together, dispose }),
    shutdownEntries: (step) => [...listOf(shutdown, step)],
  })
}

interface PlannedStep {
  readonly number: RootStep
  readonly name: string
  readonly section: string | undefined
  readonly run: ((root: Root) => unknown) | undefined
}

/** All steps in their order, with the section that fills each. Two sections for one step are a mistake. */
export function planOf(sections: readonly Section[]): readonly PlannedStep[] {
  return (Object.keys(ROOT_STEPS).map(Number) as RootStep[]).map((number) => {
    const owners = sections.filter((section) => section.steps[number])
    if (owners.length > 1) throw new Error(`Step ${number} is filled by ${owners.map(({ name }) => name).join(' and ')}`)
    return { number, name: ROOT_STEPS[number], section: owners[0]?.name, run: owners[0]?.steps[number] }
  })
}

export async function buildRoot(root: Root, sections: readonly Section[]): Promise<void> {
  for (const step of planOf(sections)) await step.run?.(root)
}

export function printPlan(sections: readonly Section[]): string {
  const lines = planOf(sections).map(
    ({ number, name, section }) => `${String(number).padStart(2)}  ${name.padEnd(44)} ${section ?? 'absent'}`,
  )
  return lines.join('\n')
}
