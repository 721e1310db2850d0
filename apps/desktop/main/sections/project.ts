import { join } from 'node:path'
import {
  createPreferenceStore,
  desktopPreferenceDirectory,
  type PreferenceStore,
} from '#adapters/preferences/preference-store.ts'
import { createRecentProjectsFile } from '#adapters/preferences/recent-projects-file.ts'
import { lookAt } from '#adapters/files/media-files.ts'
import { createProjectPathResolver } from '#adapters/project/project-path-resolver.ts'
import { createProjectRepository } from '#adapters/project/project-repository.ts'
import { createUnsavedWorkFile, type UnsavedWorkFile } from '#adapters/project/unsaved-work-file.ts'
import {
  createProjectApplicationService,
  type ProjectApplicationService,
} from '#application/project/project-application-service.ts'
import { createProjectCommandHandler, type ProjectCommandHandler } from '#application/project/project-command-handler.ts'
import { createProjectMigrationRegistry, type ProjectMigrationRegistry } from '#application/project/project-migrations.ts'
import { createProjectStateCoordinator, type ProjectStateCoordinator } from '#application/project/project-state-coordinator.ts'
import { createRecentProjectsService, type RecentProjectsService } from '#application/project/recent-projects.ts'
import { restoreProjectRuntime, type RestoreBlock } from '#application/project/restore-project-runtime.ts'
import { createUnsavedWorkKeeper, type UnsavedWorkKeeper } from '#application/project/unsaved-work.ts'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import { convertLegacyProject } from '#domain/project/convert-legacy-project.ts'
import type { ImageFolderSource } from '#ports/image/image-sources.ts'
import type { MainSection, Root } from '../root.ts'

declare module '../root.ts' {
  interface Services {
    preferences: PreferenceStore
    projectRepository: ReturnType<typeof createProjectRepository>
    projectMigrations: ProjectMigrationRegistry
    projectPathResolver: ReturnType<typeof createProjectPathResolver>
    projectCoordinator: ProjectStateCoordinator
    recentProjects: RecentProjectsService
    projectService: ProjectApplicationService
    projectCommandHandler: ProjectCommandHandler
    unsavedWorkFile: UnsavedWorkFile
    unsavedWork: UnsavedWorkKeeper
    /** Lists the pictures of a folder; there once image folders are. */
    imageFolderSource: ImageFolderSource
    /** Removes an ordinary page with its materials from every scene and service. */
    catalogPageRemoval: (pageId: string) => Promise<unknown>
  }
  interface Registries {
    /** Whoever writes the project in the background: a save waits for all of them. */
    idleBeforeSave: () => Promise<unknown>
    /** Where materials stand on each surface; a later table wins. */
    positionTables: () => Readonly<Record<string, Readonly<Record<string, unknown>>>>
    /** What has to end before another project's sources come back. The signal says when they get no more time for that. */
    beforeRestore: (signal: AbortSignal) => Promise<unknown>
    /** What an opened project brings back first, side by side. */
    restoreOwners: RestoreBlock
    /** What it brings back afterwards, one by one. */
    restoreScenes: RestoreBlock
  }
}

/** What is out of reach counts as missing. */
const isKind = (path: string, folder: boolean): Promise<boolean> =>
  lookAt(path).then(
    (found) => (folder ? found.isDirectory() : found.isFile()),
    () => false,
  )

function buildRepository(root: Root): void {
  const imageFolders: ImageFolderSource = { list: (folder, options) => root.need('imageFolderSource').list(folder, options) }
  root.provide('projectRepository', createProjectRepository({ imageFolders }))
}

function buildPathResolver(root: Root): void {
  const resolver = createProjectPathResolver({
    // A file outside the project folder is looked for where it was last seen.
    fileReferenceIndex: { resolve: (_id, _fingerprint, lastKnownPath) => lastKnownPath ?? undefined },
    exists: (path, entry) => isKind(path, entry.kind === 'image-folder'),
  })
  root.provide('projectPathResolver', resolver)
}

function buildCoordinator(root: Root): void {
  const coordinator = createProjectStateCoordinator({
    repository: root.need('projectRepository'),
    migrate: root.need('projectMigrations').migrate,
    resolvePaths: root.need('projectPathResolver'),
    now: root.now,
  })
  root.provide('projectCoordinator', coordinator)
}

async function buildOwnFiles(root: Root): Promise<void> {
  const userData = root.shell.application.folder('userData')
  const { migrate } = root.need('projectMigrations')
  root.provide('unsavedWorkFile', createUnsavedWorkFile({ filePath: join(userData, 'unsaved-work.json'), migrate }))
  const repository = createRecentProjectsFile({ filePath: join(userData, 'recent-projects.json') })
  await root.provide('recentProjects', createRecentProjectsService({ repository, now: root.now })).load()
}

/** Writes where every material stands into the document that is about to be saved. */
function captureRuntimeState(root: Root, document: ProjectDocument): ProjectDocument {
  const positions = new Map(root.contributions('positionTables').flatMap((table) => Object.entries(table())))
  for (const material of document.workspace.materials) {
    const own = positions.get(material.id)
    if (own) material.positions = { ...own }
  }
  return document
}

function buildService(root: Root): void {
  const service = createProjectApplicationService({
    coordinator: root.need('projectCoordinator'),
    repository: root.need('projectRepository'),
    recentProjects: root.need('recentProjects'),
    idFactory: root.idFactory,
    now: root.now,
    beforeSave: () => Promise.all(root.contributions('idleBeforeSave').map((whenIdle) => whenIdle())),
    captureRuntimeState: (document) => captureRuntimeState(root, document),
    removeCatalogPage: (pageId) => {
      const remove = root.find('catalogPageRemoval')
      if (!remove) throw new Error('PROJECT_CATALOG_REMOVE_OWNER_REQUIRED')
      return remove(pageId)
    },
    async restoreRuntime(project, { isCurrent, signal }) {
      for (const prepare of root.contributions('beforeRestore')) await prepare(signal)
      return restoreProjectRuntime({
        project,
        isCurrent,
        signal,
        owners: root.contributions('restoreOwners'),
        scenes: root.contributions('restoreScenes'),
      })
    },
  })
  root.provide('projectService', service)
  root.atShutdown('project', 1, () => service.dispose())
  const file = root.need('unsavedWorkFile')
  const coordinator = root.need('projectCoordinator')
  const onFailure = () => {
    const message =
      'Несохранённая работа не переживёт сбоя: её копия не записывается. Проверьте место на диске и сохраните проект.'
    service.warn('UNSAVED_WORK_NOT_KEPT', message)
  }
  const keeper = root.provide('unsavedWork', createUnsavedWorkKeeper({ service, coordinator, file, onFailure }))
  // The last save has ended only now.
  root.atShutdown('project', 2, keeper.whenKept)
}

export const projectSection: MainSection = {
  name: 'project',
  steps: {
    4(root) {
      const directory = desktopPreferenceDirectory(root.shell.application.folder('userData'))
      const store = root.provide('preferences', createPreferenceStore({ directory }))
      root.atShutdown('preferences', 2, () => store.flush())
    },
    8: buildRepository,
    9(root) {
      const legacyMigrate = (document: unknown) => convertLegacyProject(document, root)
      root.provide('projectMigrations', createProjectMigrationRegistry({ legacyMigrate }))
    },
    10: buildPathResolver,
    11: buildCoordinator,
    12: buildOwnFiles,
    13: buildService,
    14: (root) => root.provide('projectCommandHandler', createProjectCommandHandler({ service: root.need('projectService') })),
  },
}
