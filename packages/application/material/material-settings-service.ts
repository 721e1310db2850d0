import { codedError, errorMessage } from '#contracts/core/coded-error.ts'
import type { DomainEvent } from '#contracts/core/envelopes.ts'
import { namedErrors } from '#contracts/core/named-errors.ts'
import { normalizeMaterialSettingsPatch } from '#contracts/material/material-settings-command.ts'
import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import { createMaterialOperationScope } from '../core/material-operation-scope.ts'
import { createPublisher } from '../core/publisher.ts'
import { createSerialQueue } from '../core/serial-queue.ts'
import type { ProjectStateCoordinator } from '../project/project-state-coordinator.ts'

export type SettingsPatch = Readonly<Record<string, unknown>>

export interface MaterialSettingsChange {
  readonly patch: SettingsPatch
  /** What each patched name held before; absent when it held nothing. */
  readonly previous: SettingsPatch
  readonly rollback?: true
}

export interface MaterialSettingsEvent extends DomainEvent {
  readonly material: Material
  readonly project: ProjectDocument
  readonly patch: SettingsPatch
}

const refuse = namedErrors('MaterialSettingsError')

export interface MaterialSettingsServiceOptions {
  readonly projectCoordinator: Pick<ProjectStateCoordinator, 'snapshot' | 'updateActive' | 'sessionToken'>
  /** Lets the owners of what is shown follow the change; when they can't, it is taken back. */
  readonly onMaterialChanged?: (materialId: string, change: MaterialSettingsChange) => unknown
  readonly normalizePatch?: (patch: unknown) => SettingsPatch
  readonly eventType?: string
  readonly materialKind?: Material['kind'] | null
}

/** "name" lives on the material itself, everything else among its settings. */
const holderOf = (material: Material, name: string): Record<string, unknown> =>
  (name === 'name' ? material : material.settings) as Record<string, unknown>

const sameValue = (a: unknown, b: unknown): boolean =>
  Object.is(a, b) || (typeof a === 'object' && typeof b === 'object' && JSON.stringify(a) === JSON.stringify(b))

/** Changes the settings of materials one after another, each change whole or not at all. */
export function createMaterialSettingsService({
  projectCoordinator,
  onMaterialChanged = () => {},
  normalizePatch = normalizeMaterialSettingsPatch,
  eventType = 'material.settings.changed.v1',
  materialKind = null,
}: MaterialSettingsServiceOptions) {
  if (typeof projectCoordinator?.updateActive !== 'function') throw new TypeError('Нужен ProjectStateCoordinator.')

  const scope = createMaterialOperationScope(projectCoordinator)
  const updates = createSerialQueue()
  const events = createPublisher<MaterialSettingsEvent>()

  const find = (project: ProjectDocument | null, materialId: string): Material | undefined =>
    project?.workspace.materials.find(({ id, kind }) => id === materialId && (!materialKind || kind === materialKind))

  function requireMaterial(project: ProjectDocument | null, materialId: string, message = 'Материал отсутствует в проекте.') {
    const material = find(project, materialId)
    if (!material) throw refuse('MATERIAL_NOT_FOUND', message, { materialId })
    return material
  }

  function applyPatch(materialId: string, patch: SettingsPatch): void {
    projectCoordinator.updateActive((project) => {
      const material = requireMaterial(project, materialId)
      for (const [name, value] of Object.entries(patch)) holderOf(material, name)[name] = structuredClone(value)
    })
  }

  /** A name that somebody else has changed meanwhile keeps his value. */
  function takeBack(materialId: string, { patch, previous }: MaterialSettingsChange): void {
    projectCoordinator.updateActive((project) => {
      const material = requireMaterial(project, materialId)
      for (const [name, value] of Object.entries(patch)) {
        const holder = holderOf(material, name)
        if (!sameValue(holder[name], value)) continue
        if (Object.hasOwn(previous, name)) holder[name] = structuredClone(previous[name])
        else delete holder[name]
      }
    })
  }

  async function run(materialId: string, patch: SettingsPatch, token: ReturnType<typeof scope.begin>) {
    scope.assertCurrent(token)
    const before = requireMaterial(projectCoordinator.snapshot(), materialId)
    const previous: Record<string, unknown> = {}
    for (const name of Object.keys(patch)) {
      const holder = holderOf(before, name)
      if (Object.hasOwn(holder, name)) previous[name] = holder[name]
    }
    const change: MaterialSettingsChange = { patch, previous }
    applyPatch(materialId, patch)
    try {
      await onMaterialChanged(materialId, change)
      scope.assertCurrent(token)
    } catch (failure) {
      if (!scope.current(token) || !find(projectCoordinator.snapshot(), materialId)) throw failure
      try {
        takeBack(materialId, change)
        await onMaterialChanged(materialId, { ...change, rollback: true })
        scope.assertCurrent(token)
      } catch (second) {
        // A source that is away is shown with neither the new settings nor the former ones: no stage has changed.
        if (errorMessage(second) === errorMessage(failure)) throw failure
        const message = 'Не удалось восстановить прежние настройки материала.'
        const both = new AggregateError([failure, second], message, { cause: failure })
        throw Object.assign(both, { code: 'MATERIAL_SETTINGS_ROLLBACK_FAILED' })
      }
      throw failure
    }
    const project = projectCoordinator.snapshot()
    const material = requireMaterial(project, materialId, 'Материал удалён во время изменения настроек.')
    if (!project) throw codedError('MATERIAL_NOT_FOUND', 'Материал отсутствует в проекте.')
    const event: MaterialSettingsEvent = { type: eventType, material, project, patch }
    events.publish(event)
    return event
  }

  async function update(request: { readonly materialId: string; readonly patch: unknown }): Promise<MaterialSettingsEvent> {
    const token = scope.begin()
    const patch = structuredClone(normalizePatch(request.patch))
    return updates.run(() => run(request.materialId, patch, token))
  }

  async function dispose(): Promise<void> {
    scope.dispose()
    await updates.whenIdle()
    events.dispose()
  }

  return Object.freeze({
    update,
    subscribe: events.subscribe,
    whenIdle: updates.whenIdle,
    dispose,
  })
}

export type MaterialSettingsService = ReturnType<typeof createMaterialSettingsService>
