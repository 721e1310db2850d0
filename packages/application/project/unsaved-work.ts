import type { ProjectApplicationService, UnsavedWork } from './project-application-service.ts'
import type { ProjectStateCoordinator } from './project-state-coordinator.ts'

export interface UnsavedWorkKeeperOptions {
  readonly service: Pick<ProjectApplicationService, 'unsavedWork' | 'resume'>
  readonly coordinator: Pick<ProjectStateCoordinator, 'snapshot' | 'subscribe'>
  readonly file: {
    load(): Promise<UnsavedWork | null>
    save(work: UnsavedWork): Promise<unknown>
    remove(): Promise<unknown>
  }
}

/** The project was saved, or another one has taken its place. */
const SETTLED = new Set(['project.saved.v1', 'project.committed.v1', 'project.created.v1'])

/** Carries unsaved work over an end that left nobody the time to answer a question. */
export function createUnsavedWorkKeeper({ service, coordinator, file }: UnsavedWorkKeeperOptions) {
  /** Without an open project the run has not got as far as to take up the work that waits. */
  async function forget(): Promise<void> {
    if (coordinator.snapshot()) await file.remove()
  }

  async function keep(): Promise<void> {
    const work = coordinator.snapshot() && service.unsavedWork()
    if (work) await file.save(work)
    else await forget()
  }

  /** Opens what the last run had to leave. False when it left nothing. */
  async function resume(): Promise<boolean> {
    const work = await file.load()
    if (!work) return false
    const resuming = service.resume(work)
    // Until then another sudden end must not lose it. It may come to that while the sources are still on their way back.
    const stop = coordinator.subscribe(({ type }) => {
      if (!SETTLED.has(type)) return
      stop()
      forget().catch((error: unknown) => console.warn('[LYR2 UNSAVED WORK]', error))
    })
    try {
      await resuming
    } catch (error) {
      stop()
      throw error
    }
    return true
  }

  return Object.freeze({ keep, forget, resume })
}

export type UnsavedWorkKeeper = ReturnType<typeof createUnsavedWorkKeeper>
