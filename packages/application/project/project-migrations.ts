import { namedErrors } from '#contracts/core/named-errors.ts'
import { isRecord, ownField } from '#contracts/core/shape.ts'
import { PROJECT_FORMAT, PROJECT_SCHEMA_VERSION, type ProjectDocument } from '#contracts/project/project-document.ts'
import { validateProjectDocument } from '#contracts/project/validate-project-document.ts'
import { LEGACY_PROJECT_FORMAT } from '#domain/project/convert-legacy-project.ts'

const refuse = namedErrors('ProjectMigrationError')

export function detectProjectSchemaVersion(document: unknown): number {
  const raw = isRecord(document) ? document : {}
  if (raw['format'] !== PROJECT_FORMAT) throw refuse('PROJECT_FORMAT_UNSUPPORTED', 'Неверный формат проекта.')
  // Early documents named it "version".
  const version = raw['schemaVersion'] ?? raw['version']
  if (!Number.isSafeInteger(version) || (version as number) < 1)
    throw refuse('PROJECT_SCHEMA_INVALID', 'Не удалось определить версию проекта.')
  return version as number
}

export interface ProjectMigrationRegistryOptions {
  /** From a schema version to the step that leads to the next one. */
  readonly migrations?: ReadonlyMap<number, (document: unknown) => unknown>
  readonly currentVersion?: number
  readonly legacyMigrate?: (document: unknown) => unknown
}

/** Turns a stored document of any supported version into one of today; the stored one is never changed. */
export function createProjectMigrationRegistry({
  migrations = new Map(),
  currentVersion = PROJECT_SCHEMA_VERSION,
  legacyMigrate,
}: ProjectMigrationRegistryOptions = {}) {
  async function migrate(document: unknown): Promise<ProjectDocument> {
    if (legacyMigrate && ownField(document, 'format') === LEGACY_PROJECT_FORMAT)
      return validateProjectDocument(await legacyMigrate(structuredClone(document)))

    let current: unknown = structuredClone(document)
    let version = detectProjectSchemaVersion(current)
    if (version > currentVersion)
      throw refuse('PROJECT_SCHEMA_NEWER', 'Проект создан более новой версией Zazodo.', {
        version,
        currentVersion,
      })
    while (version < currentVersion) {
      const step = migrations.get(version)
      if (!step)
        throw refuse('PROJECT_MIGRATION_MISSING', 'Отсутствует обязательный шаг миграции.', {
          from: version,
          to: version + 1,
        })
      current = await step(structuredClone(current))
      const actual = detectProjectSchemaVersion(current)
      if (actual !== version + 1)
        throw refuse('PROJECT_MIGRATION_INVALID_STEP', 'Миграция должна повышать версию ровно на один шаг.', {
          from: version,
          actual,
        })
      version = actual
    }
    return validateProjectDocument(current)
  }

  return Object.freeze({ migrate, currentVersion })
}

export type ProjectMigrationRegistry = ReturnType<typeof createProjectMigrationRegistry>
