import { codedError } from '#contracts/core/coded-error.ts'
import { isFilledText, isRecord, ownEntry, type PlainRecord } from '#contracts/core/shape.ts'
import {
  assertDirection,
  isAdditionalDirection,
  isPhysicalOutputDisplay,
  MAIN_DIRECTION_ID,
} from '#contracts/output/directions.ts'
import type { OutputCover } from '#contracts/output/output-snapshot.ts'
import type { MainOutputResolutionService } from '#application/output/main-output-resolution.ts'
import type {
  MultiPhysicalOutputCoordinator,
  OutputConfiguration,
} from '#application/output/multi-physical-output-coordinator.ts'
import type { ProjectApplicationService } from '#application/project/project-application-service.ts'
import type { DirectionSceneRouter } from '#application/scene/direction-scene-router.ts'
import type { DisplayRecord } from '#ports/output/display-output.ts'

export interface OutputCommandOptions {
  readonly outputs: MultiPhysicalOutputCoordinator
  readonly resolution: MainOutputResolutionService
  readonly scenes: DirectionSceneRouter
  readonly project: Pick<ProjectApplicationService, 'bindCatalogOutputPage' | 'createCatalogOutputPage'>
  readonly catalog: () => unknown
  readonly displays: () => readonly DisplayRecord[]
  /** After a change of how often an output paints. */
  readonly refreshRates: () => void
  /** Names of the sound outputs that lead to displays. */
  readonly audioLabels?: () => Promise<readonly unknown[]>
}

const additional = (outputId: unknown) => {
  if (isAdditionalDirection(outputId)) return outputId
  throw codedError('OUTPUT_ID_INVALID', 'OUTPUT_ID_INVALID')
}

/** Everything that the operator's page asks of the outputs, by name. */
export function createOutputCommands({
  outputs,
  resolution,
  scenes,
  project,
  catalog,
  displays,
  refreshRates,
  audioLabels = async () => [],
}: OutputCommandOptions) {
  const outputOf = ({ outputId = MAIN_DIRECTION_ID }: PlainRecord) => assertDirection(outputId)
  const stateOf = (request: PlainRecord) => outputs.facade(outputOf(request)).snapshot()

  function status() {
    const known = displays()
    return outputs.snapshot().map((output) => {
      const display = known.find(({ id }) => id === output.displayId)
      const connected = display !== undefined && isPhysicalOutputDisplay(display, { allowPrimary: true })
      return { ...output, connected, displayName: connected ? display.name : '' }
    })
  }

  async function show(request: PlainRecord) {
    const outputId = outputOf(request)
    if (outputs.sourceDirection(outputId) !== outputId)
      throw codedError('OUTPUT_FOLLOWS_MAIN', 'Управление показом — в основном окне Студии.')
    const scene = scenes.owner(outputId)
    await scene.ready?.()
    await scene.assignPreview(String(request['materialId']))
    await scene.take()
    return outputs.snapshot()
  }

  const commands: Readonly<Record<string, (request: PlainRecord) => unknown>> = {
    'audio-display-device-labels': audioLabels,
    'main-resolution': resolution.state,
    'main-resolution-set'(request) {
      if (outputOf(request) !== MAIN_DIRECTION_ID) throw new Error('Разрешение доступно только для Основного выхода.')
      return resolution.set(request['resolution'])
    },
    'workspace-ensure': ({ outputId }) => outputs.snapshot().find(({ id }) => id === additional(outputId)),
    'workspace-pages': catalog,
    'workspace-bind': ({ outputId, pageId }) =>
      project.bindCatalogOutputPage({ outputId: additional(outputId), pageId: isFilledText(pageId) ? pageId : null }),
    'workspace-create': ({ outputId, name }) =>
      project.createCatalogOutputPage({ outputId: additional(outputId), name: isFilledText(name) ? name : undefined }),
    async 'direction-select'({ outputId }) {
      await scenes.select(assertDirection(outputId))
      outputs.selectionChanged()
      return outputs.primaryFacade.snapshot()
    },
    'direction-list': scenes.diagnostics,
    'physical-list': outputs.snapshot,
    'physical-status': status,
    'physical-configure': (request) =>
      outputs.configure(outputOf(request), (request['configuration'] ?? {}) as OutputConfiguration),
    'physical-show': show,
    'physical-follow-program': (request) => outputs.followProgram(outputOf(request), request['displayId']),
    'physical-stop': (request) => outputs.stop(outputOf(request)),
    list: stateOf,
    displays,
    attach: (request) => outputs.followProgram(outputOf(request), request['displayId']),
    async detach(request) {
      await outputs.stop(outputOf(request))
      return stateOf(request)
    },
    cover: ({ mode }) => outputs.primaryFacade.setCover(mode as OutputCover),
    async transform(request) {
      const outputId = outputOf(request)
      const state = await outputs.facade(outputId).updateTransform(request['transform'])
      refreshRates()
      return state
    },
  }

  return async function handle(request: unknown): Promise<unknown> {
    const command = isRecord(request) ? ownEntry(commands, String(request['type'])) : undefined
    if (!command) throw codedError('OUTPUT_COMMAND_UNKNOWN', 'OUTPUT_COMMAND_UNKNOWN')
    return command(request as PlainRecord)
  }
}
