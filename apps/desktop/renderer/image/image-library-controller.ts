import type { CommandStamp } from '#contracts/core/payload-commands.ts'
import { createImageRemoveCommand } from '#contracts/material/image-command.ts'
import type { ImageEvent } from '#contracts/material/image-event.ts'
import { isUnknownMaterial } from '../material/is-unknown-material.ts'
import type { MaterialCardEntry } from '../project/material-card.ts'

export interface ImageLibraryView {
  renderImages(entries: readonly MaterialCardEntry[]): void
  bindImageActions(actions: { readonly remove: (materialId: string) => unknown }): void
}

export interface ImageLibraryOptions {
  readonly view: ImageLibraryView
  readonly commandPort: { handle(command: object): Promise<unknown> }
  readonly events: { subscribe(listener: (event: ImageEvent) => void): () => void }
  readonly idFactory: () => string
  readonly now: () => string
}

/** Keeps the cards of the project's pictures. */
export function createImageLibraryController({ view, commandPort, events, idFactory, now }: ImageLibraryOptions) {
  const entries = new Map<string, MaterialCardEntry>()
  const render = () => view.renderImages([...entries.values()])
  const stamp = (): CommandStamp => ({ commandId: idFactory(), createdAt: now() })

  async function remove(materialId: string): Promise<void> {
    try {
      await commandPort.handle(createImageRemoveCommand({ ...stamp(), materialId }))
    } catch (error) {
      if (isUnknownMaterial(error) && entries.delete(materialId)) render()
    }
  }

  function follow(event: ImageEvent): void {
    switch (event.type) {
      case 'image.library.reset.v1':
        entries.clear()
        break
      case 'image.preparing.v1': {
        const material = { id: event.materialId, name: 'Подготовка изображения…' }
        entries.set(material.id, { material, status: 'preparing', location: event.location })
        break
      }
      case 'image.ready.v1':
        entries.set(event.material.id, { material: event.material, frame: event.frame, status: 'ready' })
        break
      case 'image.failed.v1': {
        const material = { id: event.materialId, name: 'Изображение недоступно' }
        const { location } = entries.get(material.id) ?? {}
        entries.set(material.id, { material, status: 'failed', error: event.error, location })
        break
      }
      case 'image.removed.v1':
        entries.delete(event.materialId)
        break
    }
    render()
  }

  view.bindImageActions({ remove })
  return Object.freeze({ dispose: events.subscribe(follow) })
}
