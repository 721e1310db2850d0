import { codedError } from '#contracts/core/coded-error.ts'
import type { Material } from '#contracts/project/project-document.ts'
import { testProject } from '#contracts/project/test-project.ts'
import type { ImageFolderSource, ImageSource } from '#ports/image/image-sources.ts'
import { createProjectStateCoordinator } from '../project/project-state-coordinator.ts'

/** An open project in memory, for tests of those who own materials. */
export function createPlayedProject(materials: Material[] = []) {
  const coordinator = createProjectStateCoordinator({
    repository: {
      read: () => Promise.reject(new Error()),
      writeAtomic: async (location, { revision }) => ({ location, bytes: 0, revision }),
    },
    migrate: () => testProject(),
    now: () => '2026-01-01T00:00:00.000Z',
  })
  coordinator.activateNew(testProject(materials, { activePageId: 'page-1' }))
  return coordinator
}

/** Prepares any path, except "bad" ones. A path that is held back waits until it is let go. */
export function createPlayedImages() {
  const held = new Map<string, () => void>()
  const alive = new Set<string>()
  const prepared: string[] = []
  const lost = new Set<string>()
  const savedAnew = new Set<string>()
  const source: ImageSource = {
    async prepare(location) {
      prepared.push(location)
      if (held.has(location)) await new Promise<void>((resolve) => held.set(location, resolve))
      if (location.includes('bad')) throw codedError('IMAGE_DECODE_CORRUPT', 'Изображение повреждено.')
      alive.add(location)
      let runtimeLocation = location
      return {
        width: 40,
        height: 30,
        format: location.slice(location.lastIndexOf('.') + 1),
        bytes: 1,
        fingerprint: location,
        thumbnailUrl: 'data:,',
        get runtimeLocation() {
          return runtimeLocation
        },
        relocate: (place) => void (runtimeLocation = place),
        isOutdated: async () => savedAnew.delete(location),
        async assertAvailable() {
          if (lost.has(runtimeLocation)) throw codedError('IMAGE_FILE_UNAVAILABLE', 'Файл изображения недоступен.')
        },
        dispose: async () => void alive.delete(location),
      }
    },
  }
  return {
    source,
    prepared,
    /** Files that have gone since they were prepared. */
    lost,
    savedAnew,
    /** What was prepared and not yet disposed. */
    alive,
    hold: (location: string) => void held.set(location, () => {}),
    letGo(location: string) {
      held.get(location)?.()
      held.delete(location)
    },
  }
}

/** Folders of pictures named by their number, by the number that ends the folder's name. */
export const playedFolders: ImageFolderSource = {
  async list(location) {
    const count = Number(/\d+$/.exec(location)?.[0] ?? 1)
    const items = Array.from({ length: count }, (_, index) => ({
      name: `${index + 1}.png`,
      location: `${location}/${index + 1}.png`,
      relativePath: `${index + 1}.png`,
    }))
    return { location, name: location.slice(1), items }
  },
}
