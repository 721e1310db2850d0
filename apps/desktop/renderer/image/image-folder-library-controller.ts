import type { CommandStamp } from '#contracts/core/payload-commands.ts'
import { ownField } from '#contracts/core/shape.ts'
import {
  createImageFolderPlaybackCommand,
  createImageFolderRemoveCommand,
  createImageFolderSelectCommand,
  isImageFolderAction,
  type ImageFolderCommand,
} from '#contracts/material/image-folder-command.ts'
import type { ImageFolderEvent, ImageFolderFrame } from '#contracts/material/image-folder-event.ts'
import { isDirectionStage, type DirectionStage } from '#contracts/output/directions.ts'
import type { Material } from '#contracts/project/project-document.ts'
import type { SceneEvent } from '#contracts/scene/scene-event.ts'
import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import type { MaterialCardEntry } from '../project/material-card.ts'

/** Where a slide show stands on one stage. */
export interface ImageFolderTransport {
  readonly materialId: string
  readonly index: number
  readonly count: number
  readonly playing: boolean
}

export interface ImageFolderActions {
  readonly remove: (materialId: string) => Promise<void>
  /** Actions are named by the buttons that the page offers. */
  readonly playback: (materialId: string, action: string) => Promise<void>
  readonly transport: (stage: DirectionStage, action: string) => Promise<void>
  /** With `preview` the operator still searches. */
  readonly seek: (stage: DirectionStage, index: number, options: { readonly preview: boolean }) => Promise<void>
}

export interface ImageFolderLibraryView {
  renderImageFolders(entries: readonly MaterialCardEntry[]): void
  renderImageFolderTransport?(stages: Readonly<Record<DirectionStage, ImageFolderTransport | null>>): void
  bindImageFolderActions(actions: ImageFolderActions): void
}

export interface ImageFolderLibraryOptions {
  readonly view: ImageFolderLibraryView
  readonly commandPort: { handle(command: object): Promise<unknown> }
  readonly events: { subscribe(listener: (event: ImageFolderEvent) => void): () => void }
  readonly sceneEvents: { subscribe(listener: (event: SceneEvent) => void): () => void }
  readonly idFactory: () => string
  readonly now: () => string
}

type Place = Omit<ImageFolderTransport, 'materialId'>
type Steps = Pick<Place, 'index' | 'count'>

/** Keeps the cards of the project's image folders and the transport of those on Preview and Program. */
export function createImageFolderLibraryController({
  view,
  commandPort,
  events,
  sceneEvents,
  idFactory,
  now,
}: ImageFolderLibraryOptions) {
  const entries = new Map<string, MaterialCardEntry>()
  const places: Readonly<Record<DirectionStage, Map<string, Place>>> = { preview: new Map(), program: new Map() }
  const shown: Record<DirectionStage, string | null> = { preview: null, program: null }

  /** The picture that a stage is turning to: quick presses go on from there. */
  const turning: Record<DirectionStage, { readonly materialId: string; readonly index: number } | null> = {
    preview: null,
    program: null,
  }

  const stamp = (): CommandStamp => ({ commandId: idFactory(), createdAt: now() })

  /** What fails is told by the folder's own events. */
  async function send(command: ImageFolderCommand): Promise<boolean> {
    return commandPort.handle(command).then(
      () => true,
      () => false,
    )
  }

  function transportOf(stage: DirectionStage): ImageFolderTransport | null {
    const materialId = shown[stage]
    const { index, count } = entries.get(materialId ?? '')?.frame ?? {}
    if (materialId === null || index === undefined || count === undefined) return null
    return { materialId, index, count, playing: false, ...places[stage].get(materialId) }
  }

  const renderTransport = () =>
    view.renderImageFolderTransport?.({ preview: transportOf('preview'), program: transportOf('program') })

  function render(): void {
    view.renderImageFolders([...entries.values()])
    renderTransport()
  }

  async function select(stage: DirectionStage, index: number, purpose: 'navigation' | 'scrub-preview'): Promise<void> {
    const materialId = transportOf(stage)?.materialId
    if (materialId) await send(createImageFolderSelectCommand({ ...stamp(), materialId, index, surface: stage, purpose }))
  }

  async function turn(stage: DirectionStage, { materialId, index, count }: ImageFolderTransport, step: 1 | -1): Promise<void> {
    const from = turning[stage]?.materialId === materialId ? turning[stage].index : index
    const next = { materialId, index: Math.min(count, Math.max(1, from + step)) }
    turning[stage] = next
    await select(stage, next.index, 'navigation')
    if (turning[stage] === next) turning[stage] = null
  }

  async function control(materialId: string, surface: DirectionStage, action: string): Promise<void> {
    if (isImageFolderAction(action)) await send(createImageFolderPlaybackCommand({ ...stamp(), materialId, surface, action }))
  }

  const actions: ImageFolderActions = {
    async remove(materialId) {
      const isGone = await send(createImageFolderRemoveCommand({ ...stamp(), materialId }))
      // A folder that never came into the project can't leave it: only its card is there to go.
      const entry = entries.get(materialId)
      if (!isGone && entry?.status === 'failed' && !entry.material.kind && entries.delete(materialId)) render()
    },
    playback: (materialId, action) => control(materialId, 'preview', action),
    async transport(stage, action) {
      const place = transportOf(stage)
      if (!place) return
      if (action === 'previous') await turn(stage, place, -1)
      else if (action === 'next') await turn(stage, place, 1)
      else await control(place.materialId, stage, action)
    },
    seek: (stage, index, { preview }) => select(stage, index, preview ? 'scrub-preview' : 'navigation'),
  }

  /** What an event leaves out stays as it was. */
  function keepCard(material: Material, frame?: ImageFolderFrame): void {
    const known = entries.get(material.id)
    entries.set(material.id, { ...known, material, frame: frame ?? known?.frame, status: 'ready' })
  }

  function keepPlace(stage: DirectionStage, materialId: string, { playing, frame }: { playing: boolean; frame?: Steps }): void {
    const place = frame ?? places[stage].get(materialId)
    if (place) places[stage].set(materialId, { index: place.index, count: place.count, playing })
  }

  function followFolder(event: ImageFolderEvent): void {
    switch (event.type) {
      case 'image-folder.library.reset.v1':
        for (const known of [entries, places.preview, places.program]) known.clear()
        break
      case 'image-folder.preparing.v1': {
        const material = { id: event.materialId, name: 'Подготовка папки…' }
        entries.set(material.id, { material, status: 'preparing' })
        break
      }
      case 'image-folder.failed.v1': {
        const { materialId, surface, error } = event
        if (surface && !isDirectionStage(surface)) return
        const known = entries.get(materialId)
        const material = known?.status === 'preparing' ? undefined : known?.material
        const unavailable = { id: materialId, name: 'Папка недоступна' }
        entries.set(materialId, { ...known, material: material ?? unavailable, status: 'failed', error })
        break
      }
      case 'image-folder.removed.v1':
        for (const known of [entries, places.preview, places.program]) known.delete(event.materialId)
        break
      case 'image-folder.ready.v1':
        keepCard(event.material, event.frame)
        break
      case 'image-folder.settings.changed.v1':
        keepCard(event.material)
        break
      case 'image-folder.item.changed.v1':
      case 'image-folder.playback.changed.v1':
      case 'image-folder.scrub.preview.v1': {
        const { type, material, surface, frame } = event
        // Other surfaces have panes of their own.
        if (!isDirectionStage(surface)) return
        if (type !== 'image-folder.scrub.preview.v1') keepCard(material, frame)
        keepPlace(surface, material.id, event)
        break
      }
    }
    render()
  }

  function followScene(event: SceneEvent): void {
    if (event.type === 'scene.take.prepared.v1' || event.type === 'scene.take.failed.v1') return
    const before = { ...shown }
    shown.preview = event.scene.previewMaterialId
    shown.program = event.scene.programMaterialId

    function arrive(stage: DirectionStage, presentation: MaterialPresentation | null, stays: boolean): void {
      const materialId = shown[stage]
      const frame = stepsOf(presentation)
      if (materialId === null || !frame) return
      keepPlace(stage, materialId, { frame, playing: stays && places[stage].get(materialId)?.playing === true })
    }
    if (event.type === 'scene.preview.changed.v1') arrive('preview', event.presentation, true)
    if (event.type === 'scene.program.committed.v1') {
      arrive('preview', event.previewPresentation, before.preview === shown.preview)
      arrive('program', event.programPresentation, before.program === shown.program)
    }
    renderTransport()
  }

  view.bindImageFolderActions(actions)
  render()
  const subscriptions = [events.subscribe(followFolder), sceneEvents.subscribe(followScene)]
  return Object.freeze({
    dispose(): void {
      for (const end of subscriptions) end()
    },
  })
}

/** Where a presentation stands, when it is one of an image folder. */
function stepsOf(presentation: MaterialPresentation | null): Steps | undefined {
  const [index, count] = [ownField(presentation, 'index'), ownField(presentation, 'count')]
  return presentation?.kind === 'image-folder' && typeof index === 'number' && typeof count === 'number'
    ? { index, count }
    : undefined
}
