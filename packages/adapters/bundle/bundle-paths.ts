import { isAbsolute } from 'node:path'
import { isText, ownField } from '#contracts/core/shape.ts'

const PATH_KEYS = new Set(['location', 'lastKnownPath', 'path', 'sourcePath', 'filePath', 'itemPaths'])

/** In front of the name that a file has in its pack, wherever the manifest would name its path. */
export const ASSET_PREFIX = 'bundle-asset:'

/** One file path of a manifest, at the place where it stands. */
export interface PathField {
  readonly path: string
  /** For a chosen picture: the picture folder that it was chosen from. */
  readonly folder?: string
  replace(path: string): void
}

/** Every file path in a manifest, at any depth: the texts under the keys that are known to hold paths. */
export function pathFields(value: unknown): PathField[] {
  if (typeof value !== 'object' || value === null) return []
  return Object.entries(value).flatMap(([key, field]: [string, unknown]) => [
    ...(PATH_KEYS.has(key) ? pathsUnder(value, key, field) : []),
    ...pathFields(field),
  ])
}

function pathsUnder(owner: object, key: string, field: unknown): PathField[] {
  if (isText(field)) return [{ path: field, replace: (path) => void Reflect.set(owner, key, path) }]
  if (!Array.isArray(field)) return []
  const lastKnownPath = key === 'itemPaths' ? ownField(owner, 'lastKnownPath') : undefined
  const folder = isText(lastKnownPath) && isAbsolute(lastKnownPath) ? { folder: lastKnownPath } : {}
  return field.flatMap((path: unknown, index) =>
    isText(path) ? [{ path, ...folder, replace: (next: string) => void (field[index] = next) }] : [],
  )
}
