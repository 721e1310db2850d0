import type { DomainEvent } from '#contracts/core/envelopes.ts'
import type { CommandStamp } from '#contracts/core/payload-commands.ts'
import { ownField } from '#contracts/core/shape.ts'
import { createProjectCommand } from '#contracts/project/project-command.ts'
import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import { normalizeShowQueueCollection, type ShowQueueCollection } from '#contracts/queue/show-queue.ts'
import type { StudioBridge } from '../../preload/studio-bridge.ts'
import { tellApart } from '../material/tell-apart.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'

export interface ProjectQueuesOptions {
  readonly projectCommands: Pick<StudioBridge['projectCommands'], 'handle'>
  readonly stamp: () => CommandStamp
  /** The project has told what it holds; it may be another one, or the same one opened anew. */
  readonly onProject: (project: ProjectDocument, news: ProjectChange) => void
  /** An edit is on its way into the project, or its way has ended. */
  readonly onSaving: () => void
  readonly onError: (error: unknown) => void
}

export interface ProjectChange {
  readonly isOther: boolean
  readonly before: ShowQueueCollection
}

interface ProjectNews extends DomainEvent {
  readonly project?: ProjectDocument
  readonly sessionGeneration?: number
  readonly runtimeStatus?: string
}

const OPENING = ['activated', 'created', 'opened', 'recovered'].map((name) => `project-shell.${name}.v1`)

/** The queues of the open project and the step that is chosen in them. An edit is stored whole, and seen once the project has it. */
export function createProjectQueues({ projectCommands, stamp, onProject, onSaving, onError }: ProjectQueuesOptions) {
  let projectId: string | undefined
  let generation: number | undefined
  let isRestoring = false
  let collection = normalizeShowQueueCollection()
  let materials: ReadonlyMap<string, Material> = new Map()
  let stepId: string | undefined
  let saving: Promise<void> | undefined
  let trouble = ''

  const selectedQueue = () => collection.queues.find(({ id }) => id === collection.selectedQueueId)
  const canSave = () => projectId !== undefined && generation !== undefined && !isRestoring && !saving

  function follow({ type, project, sessionGeneration = generation, runtimeStatus }: ProjectNews): void {
    if (OPENING.includes(type)) isRestoring = runtimeStatus === 'restoring'
    if (!project) return
    const isOther = project.projectId !== projectId || sessionGeneration !== generation
    const before = collection
    const place = Math.max(0, selectedQueue()?.steps.findIndex(({ id }) => id === stepId) ?? 0)
    projectId = project.projectId
    generation = sessionGeneration
    collection = normalizeShowQueueCollection(project.workspace.showQueue)
    materials = tellApart(project.workspace)
    if (isOther) {
      stepId = undefined
      trouble = ''
    }
    const steps = selectedQueue()?.steps ?? []
    const isHere = !isOther && before.selectedQueueId === collection.selectedQueueId
    // Whoever removes several steps means those that follow each other.
    if (!steps.some(({ id }) => id === stepId)) stepId = steps[isHere ? Math.min(place, steps.length - 1) : 0]?.id
    onProject(project, { isOther, before })
  }

  async function write(next: ShowQueueCollection, step: string | undefined): Promise<void> {
    const own = generation
    const chosen = stepId
    try {
      const queue = normalizeShowQueueCollection(next)
      const payload = { projectId, sessionGeneration: own, queue }
      const command = createProjectCommand({ type: 'project.show-queue.update.v1', ...stamp(), payload })
      const answer = await projectCommands.handle(command)
      if (ownField(answer, 'ok') !== true) throw new Error('Не удалось изменить очередь.')
      const project = ownField(answer, 'project') as ProjectDocument | undefined
      if (own !== generation || !project) return
      // Another step may have been chosen meanwhile.
      if (stepId === chosen) stepId = step
      follow({ type: 'saved', project })
    } catch (error) {
      if (own === generation) trouble = userFacingError(error)
      onError(error)
    }
  }

  return Object.freeze({
    follow,
    now: () => ({
      projectId,
      generation,
      isRestoring,
      collection,
      materials,
      queue: selectedQueue(),
      step: selectedQueue()?.steps.find(({ id }) => id === stepId),
      canSave: canSave(),
      /** Why the last edit is not stored. */
      trouble,
    }),
    chooseStep: (id: string | undefined) => void (stepId = id),
    /** One edit at a time. The step is chosen once the project has it. */
    save(next: ShowQueueCollection, step = stepId): void {
      if (!canSave()) return
      trouble = ''
      saving = write(next, step).finally(() => {
        saving = undefined
        onSaving()
      })
      onSaving()
    },
    /** A button that is pressed right after typing is pressed while the text is still being stored. */
    onceSaved: <Values extends unknown[]>(act: (...values: Values) => unknown) =>
      function press(...values: Values): void {
        // One pressed before it may have begun to store something in turn.
        if (saving) void saving.then(() => press(...values))
        else act(...values)
      },
    /** The edit that is on its way into the project. */
    saving: () => saving,
  })
}

export type ProjectQueues = ReturnType<typeof createProjectQueues>
