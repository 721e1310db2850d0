import { validateProjectCommand, type ProjectCommand } from '#contracts/project/project-command.ts'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import { createCommandExecutor } from '../core/command-executor.ts'
import type { ProjectApplicationService } from './project-application-service.ts'

type PayloadOf<Type extends ProjectCommand['type']> = Extract<ProjectCommand, { type: Type }>['payload']

type UseCases = {
  readonly [Type in ProjectCommand['type']]: (
    service: ProjectApplicationService,
    payload: PayloadOf<Type>,
  ) => ProjectDocument | Promise<ProjectDocument>
}

const USE_CASES: UseCases = {
  'project.stream-mix.update.v1': (service, payload) => service.updateStreamAudioMix(payload),
  'project.show-queue.update.v1': (service, payload) => service.updateShowQueue(payload),
  'project.create.v1': (service, payload) => service.create(payload),
  'project.open.v1': (service, payload) => service.open(payload),
  'project.save.v1': (service) => service.save(),
  'project.save-as.v1': (service, payload) => service.saveAs(payload),
  'project.recover-previous.v1': (service, payload) => service.recoverPrevious(payload),
  'catalog.output.bind.v1': (service, payload) => service.bindCatalogOutputPage(payload),
  'catalog.output.ensure.v1': (service, payload) => service.ensureCatalogOutputPage(payload),
  'catalog.page.update.v1': (service, payload) => service.updateCatalogPage(payload),
  'catalog.material.unlink.v1': (service, payload) => service.removePageMaterial(payload),
  'catalog.material.compact.v1': (service, payload) => service.setMaterialCompact(payload),
  'catalog.page.select.v1': (service, payload) => service.selectCatalogPage(payload),
  'catalog.page.rename.v1': (service, payload) => service.renameCatalogPage(payload),
  'catalog.page.remove.v1': (service, payload) => service.removeCatalogPage(payload),
  'catalog.page.reorder.v1': (service, payload) => service.reorderCatalogPages(payload),
  'catalog.material.move.v1': (service, payload) => service.moveCatalogMaterial(payload),
  'catalog.page.add.v1': (service) => service.addCatalogPage(),
}

export interface ProjectCommandHandlerOptions {
  readonly service: ProjectApplicationService
  readonly maxRemembered?: number
}

/** The entry of the project channel: a command is checked, run once for its id, and answered with the open project. */
export function createProjectCommandHandler({ service, maxRemembered = 256 }: ProjectCommandHandlerOptions) {
  const executor = createCommandExecutor({ maxRemembered })

  async function handle(command: unknown) {
    const valid = validateProjectCommand(command)
    const { commandId, correlationId } = valid
    const result = await executor.run(valid, async () => {
      const useCase = USE_CASES[valid.type] as UseCases[typeof valid.type] | undefined
      if (!useCase) throw new Error('PROJECT_COMMAND_UNREACHABLE')
      const run = useCase as (service: ProjectApplicationService, payload: unknown) => Promise<ProjectDocument> | ProjectDocument
      return { ok: true as const, commandId, correlationId, project: await run(service, valid.payload) }
    })
    return Object.freeze(result)
  }

  return Object.freeze({ handle })
}

export type ProjectCommandHandler = ReturnType<typeof createProjectCommandHandler>
