import { createSerialQueue } from '../core/serial-queue.ts'
import type { ProjectApplicationService, UnsavedWork } from './project-application-service.ts'
import type { ProjectStateCoordinator } from './project-state-coordinator.ts'

export interface UnsavedWorkKeeperOptions {
  readonly service: Pick<ProjectApplicationService, 'unsavedWork' | 'resume' | 'subscribe'>
  readonly coordinator: Pick<ProjectStateCoordinator, 'snapshot' | 'subscribe' | 'hasUnsavedChanges'>
  readonly file: {
    load(): Promise<UnsavedWork | null>
    save(work: UnsavedWork): Promise<unknown>
    remove(): Promise<unknown>
  }
  /** Told once when nothing can be kept any more, until it works again. */
  readonly onFailure?: (error: unknown) => void
  /** Between a change and its copy in the file: many changes make one copy. */
  readonly pauseMs?: number
  /** Films move on while nobody changes anything: after a power cut they go on about where they were. */
  readonly refreshMs?: number
}

/** The one place that keeps unsaved work, from soon after each change until it is saved or given up: no end can lose it. */
export function createUnsavedWorkKeeper({
  service,
  coordinator,
  file,
  onFailure = () => {},
  pauseMs = 3_000,
  refreshMs = 30_000,
}: UnsavedWorkKeeperOptions) {
  const writes = createSerialQueue()
  /** What the operator's page holds of the open project and no project can store yet, by the pane that knows what it means. */
  let unfinished: Readonly<Record<string, unknown>> = {}
  /** Of the project that is being resumed. */
  let resumed: typeof unfinished = {}
  let isOver = false
  let isFailing = false
  let timer: ReturnType<typeof setTimeout> | undefined

  /** Without an open project the run has not got as far as to take up the work that waits. */
  async function forget(): Promise<void> {
    if (coordinator.snapshot()) await file.remove()
  }

  const hasUnfinished = () => Object.keys(unfinished).length > 0

  function keep(): Promise<void> {
    clearTimeout(timer)
    timer = undefined
    return writes.run(async () => {
      const hasMore = hasUnfinished()
      const work = coordinator.snapshot() && service.unsavedWork({ hasMore })
      if (work) await file.save({ ...work, ...(hasMore && { unfinished }) })
      else await forget()
    })
  }

  function keepQuietly(): void {
    keep().then(
      () => (isFailing = false),
      (error: unknown) => {
        console.warn('[LYR2 UNSAVED WORK]', error)
        if (!isFailing) onFailure(error)
        isFailing = true
      },
    )
  }

  const keepSoon = () => void (timer ??= setTimeout(keepQuietly, pauseMs))
  const refreshing = setInterval(keepQuietly, refreshMs)

  const subscriptions = [
    coordinator.subscribe(({ type }) => {
      if (type === 'project.updated.v1') return keepSoon()
      // Saved, or another project has taken its place.
      if (type !== 'project.saved.v1') [unfinished, resumed] = [resumed, {}]
      keepQuietly()
    }),
    // A new project has its file only from now on.
    service.subscribe(({ type }) => type === 'project-shell.saved-as.v1' && keepQuietly()),
  ]

  /** Opens what the last run had to leave. False when it left nothing. */
  async function resume(): Promise<boolean> {
    const work = await file.load()
    resumed = work?.unfinished ?? {}
    if (work) service.resume(work)
    return work !== null
  }

  /** The last word of this run: what the operator has saved or given up does not come back. */
  async function finish({ decided }: { readonly decided: boolean }): Promise<void> {
    isOver = true
    for (const end of subscriptions) end()
    clearTimeout(timer)
    clearInterval(refreshing)
    // A save that is still being written may yet take all of it along.
    coordinator.subscribe(({ type }) => {
      if (type === 'project.saved.v1' && !hasUnfinished() && !coordinator.hasUnsavedChanges()) writes.run(forget).catch(onFailure)
    })
    await (decided ? writes.run(forget) : keep())
  }

  return Object.freeze({
    resume,
    finish,
    /** Settles when the last word has reached the disk. */
    whenKept: writes.whenEmpty,
    unfinished: () => unfinished,
    /** Null for a part that has nothing left. */
    keepUnfinished(part: string, value: unknown): void {
      if (isOver) return
      const { [part]: _before, ...others } = unfinished
      unfinished = value === null ? others : { ...others, [part]: value }
      keepSoon()
    },
  })
}

export type UnsavedWorkKeeper = ReturnType<typeof createUnsavedWorkKeeper>
