import type { Failure } from '#contracts/core/coded-error.ts'
import type { DomainEvent } from '#contracts/core/envelopes.ts'
import type { CommandStamp } from '#contracts/core/payload-commands.ts'
import { ownField } from '#contracts/core/shape.ts'
import { isDirectionStage, type DirectionStage } from '#contracts/output/directions.ts'
import type { Material } from '#contracts/project/project-document.ts'
import type { SceneEvent } from '#contracts/scene/scene-event.ts'
import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import type { MaterialCardEntry } from '../project/material-card.ts'
import type { RuntimeErrorDetail } from '../toolkit/runtime-error.ts'
import { failureCode, userFacingError } from '../toolkit/user-facing-error.ts'
import { isUnknownMaterial } from './is-unknown-material.ts'
import type { ShownMaterial } from './paint-material-thumbnail.ts'

export interface PagedActions {
  readonly remove: (materialId: string) => Promise<void>
  /** Actions are named by the buttons that the page offers. */
  readonly playback: (materialId: string, action: string) => Promise<void>
  readonly transport: (stage: DirectionStage, action: string) => Promise<void>
  /** With `preview` the operator still searches. */
  readonly seek: (stage: DirectionStage, page: number, options: { readonly preview: boolean }) => Promise<void>
}

/** Where a material stands on one stage. */
export interface PagedPlace {
  readonly materialId: string
  /** From 1. */
  readonly page: number
  readonly pageCount: number
  readonly playing: boolean
  readonly stepsItself?: boolean
}

export interface PagedLibraryPorts {
  readonly commandPort: { handle(command: object): Promise<unknown> }
  readonly events: { subscribe(listener: (event: PagedEvent) => void): () => void }
  readonly sceneEvents: { subscribe(listener: (event: SceneEvent) => void): () => void }
  /** Tells of a page that did not come to a stage. */
  readonly report: (failure: RuntimeErrorDetail, stage: DirectionStage) => void
  readonly idFactory: () => string
  readonly now: () => string
}

export interface PagedLibraryOptions extends PagedLibraryPorts {
  /** What its events begin with. */
  readonly domain: string
  /** What its presentations are called, if not like the domain. */
  readonly presentations?: readonly string[]
  /** Told when a surface shows another page. */
  readonly turnedEvent: string
  /** The fields in which frames and presentations count. */
  readonly fields: readonly [page: string, pageCount: string]
  readonly preparing: string
  readonly unavailable: string
  readonly commands: {
    readonly remove: (stamp: CommandStamp, materialId: string) => object
    readonly select: (
      stamp: CommandStamp,
      target: { readonly materialId: string; readonly surface: DirectionStage; readonly page: number },
      purpose: 'navigation' | 'scrub-preview',
    ) => object
    /** Nothing for a button that means nothing here. */
    readonly control: (
      stamp: CommandStamp,
      material: ShownMaterial,
      surface: DirectionStage,
      action: string,
    ) => object | undefined
  }
  /** Whether a material has more steps than pages: then its owner hears of each step. */
  readonly stepsItself?: (material: ShownMaterial) => boolean
  /** Whether the owner of the materials knows which page is next: it may pass some over. */
  readonly choosesNext?: boolean
  readonly onForgotten?: (materialId: string) => void
  readonly renderCards: (entries: readonly MaterialCardEntry[]) => void
  readonly renderTransport: (stages: Readonly<Record<DirectionStage, PagedPlace | null>>) => void
}

/** What is told of such a material, whatever its kind. */
export interface PagedEvent extends DomainEvent {
  readonly materialId?: string
  readonly material?: Material
  readonly surface?: string
  readonly playing?: boolean
  readonly frame?: MaterialCardEntry['frame']
  readonly error?: Failure
  readonly location?: string
  /** It can be shown once the operator has it prepared. */
  readonly deferred?: boolean
}

type Place = Omit<PagedPlace, 'materialId' | 'stepsItself'>
type Steps = Pick<Place, 'page' | 'pageCount'>

const STEPS: Readonly<Record<string, 1 | -1>> = { previous: -1, next: 1 }

/** Keeps the cards of materials that have pages, and the transport of those on Preview and Program. */
export function createPagedLibraryController({
  domain,
  presentations = [domain],
  turnedEvent,
  fields,
  preparing,
  unavailable,
  commands,
  stepsItself = () => false,
  choosesNext = false,
  onForgotten = () => {},
  renderCards,
  renderTransport,
  commandPort,
  events,
  sceneEvents,
  report,
  idFactory,
  now,
}: PagedLibraryOptions) {
  const entries = new Map<string, MaterialCardEntry>()
  const places: Readonly<Record<DirectionStage, Map<string, Place>>> = { preview: new Map(), program: new Map() }
  const kept = [entries, places.preview, places.program] as const
  const shown: Record<DirectionStage, string | null> = { preview: null, program: null }

  /** The page that a stage is turning to: quick presses go on from there. */
  const turning: Record<DirectionStage, { readonly materialId: string; readonly page: number } | null> = {
    preview: null,
    program: null,
  }

  const stamp = (): CommandStamp => ({ commandId: idFactory(), createdAt: now() })

  /** What fails is told by the material's own events. */
  const send = (command: object): Promise<unknown> => commandPort.handle(command).catch(() => undefined)

  function stepsOf(counted: object | null | undefined): Steps | undefined {
    const [page, pageCount] = fields.map((field) => ownField(counted, field))
    return typeof page === 'number' && typeof pageCount === 'number' ? { page, pageCount } : undefined
  }

  function placeOf(stage: DirectionStage): PagedPlace | null {
    const materialId = shown[stage]
    const entry = materialId === null ? undefined : entries.get(materialId)
    const steps = stepsOf(entry?.frame)
    if (materialId === null || !entry || !steps) return null
    const place = { materialId, ...steps, playing: false, ...places[stage].get(materialId) }
    return stepsItself(entry.material) ? { ...place, stepsItself: true } : place
  }

  const drawTransport = () => renderTransport({ preview: placeOf('preview'), program: placeOf('program') })

  function draw(): void {
    renderCards([...entries.values()])
    drawTransport()
  }

  /** A page that does not come says nothing against its material: the card stays, and the operator hears of it otherwise. */
  async function sendTurn(stage: DirectionStage, command: object): Promise<void> {
    try {
      await commandPort.handle(command)
    } catch (error) {
      const code = failureCode(error) ?? ''
      if (code.endsWith('_SUPERSEDED')) return
      report({ source: 'scene', code, message: userFacingError(error), isReadable: true }, stage)
    }
  }

  async function select(stage: DirectionStage, page: number, purpose: 'navigation' | 'scrub-preview'): Promise<void> {
    const materialId = placeOf(stage)?.materialId
    if (!materialId) return
    const command = commands.select(stamp(), { materialId, surface: stage, page }, purpose)
    if (purpose === 'scrub-preview') {
      await send(command)
      return
    }
    const next = { materialId, page }
    turning[stage] = next
    await sendTurn(stage, command)
    if (turning[stage] === next) turning[stage] = null
  }

  async function turn(stage: DirectionStage, { materialId, page, pageCount }: PagedPlace, step: 1 | -1): Promise<void> {
    const from = turning[stage]?.materialId === materialId ? turning[stage].page : page
    await select(stage, Math.min(pageCount, Math.max(1, from + step)), 'navigation')
  }

  async function control(materialId: string, surface: DirectionStage, action: string, deliver = send): Promise<void> {
    const material = entries.get(materialId)?.material
    const command = material && commands.control(stamp(), material, surface, action)
    if (command) await deliver(command)
  }

  async function transport(stage: DirectionStage, action: string): Promise<void> {
    const place = placeOf(stage)
    if (!place) return
    const step = STEPS[action]
    const isTurn = step !== undefined && !place.stepsItself
    if (isTurn && !choosesNext) await turn(stage, place, step)
    else await control(place.materialId, stage, action, isTurn ? (command) => sendTurn(stage, command) : send)
  }

  const actions: PagedActions = {
    async remove(materialId) {
      try {
        await commandPort.handle(commands.remove(stamp(), materialId))
      } catch (error) {
        if (isUnknownMaterial(error) && entries.delete(materialId)) draw()
      }
    },
    playback: (materialId, action) => control(materialId, 'preview', action),
    transport,
    seek: (stage, page, { preview }) => select(stage, page, preview ? 'scrub-preview' : 'navigation'),
  }

  /** What an event leaves out stays as it was. */
  function keepCard(material: Material, frame: MaterialCardEntry['frame'] | undefined, change: Partial<MaterialCardEntry>): void {
    const known = entries.get(material.id)
    entries.set(material.id, { ...known, material, frame: frame ?? known?.frame, status: 'ready', ...change })
  }

  function forget(materialIds: readonly string[]): void {
    for (const materialId of materialIds) {
      for (const known of kept) known.delete(materialId)
      onForgotten(materialId)
    }
  }

  /** What the project holds keeps its name while it is prepared anew, and when that fails. */
  function nameOf(materialId: string, name: string): ShownMaterial {
    const known = entries.get(materialId)?.material
    return known?.kind === undefined ? { id: materialId, name } : known
  }

  function keepPlace(stage: DirectionStage, materialId: string, playing: boolean, steps: Steps | undefined): void {
    const place = steps ?? places[stage].get(materialId)
    if (place) places[stage].set(materialId, { page: place.page, pageCount: place.pageCount, playing })
  }

  function follow(event: PagedEvent): void {
    const { type, materialId = '', material, surface, playing = false, frame, error, location, deferred } = event
    const name = type.slice(domain.length + 1)
    if (surface !== undefined && !isDirectionStage(surface)) return
    if (name === 'library.reset.v1') forget(kept.flatMap((known) => [...known.keys()]))
    else if (name === 'removed.v1' || name === 'readonly.declined.v1') forget([materialId])
    else if (name === 'preparing.v1') {
      const known = { ...entries.get(materialId), material: nameOf(materialId, preparing) }
      entries.set(materialId, { ...known, status: 'preparing', error: null, location })
    } else if (name === 'failed.v1') {
      const known = { ...entries.get(materialId), material: nameOf(materialId, unavailable) }
      entries.set(materialId, { ...known, status: 'failed', error })
    } else if (material && /^(ready|opened|settings\.changed)\.v1$/.test(name))
      keepCard(material, frame, { error: null, ...(deferred && { status: 'needs-prepare' }) })
    else if (material && surface && (type === turnedEvent || name === 'playback.changed.v1' || name === 'scrub.preview.v1')) {
      // With the next page here nothing is wrong any more, except with a picture of a folder: it stays damaged or gone.
      const isOver = type === turnedEvent && !entries.get(material.id)?.error?.code?.startsWith('IMAGE_')
      if (name !== 'scrub.preview.v1') keepCard(material, frame, isOver ? { error: null } : {})
      keepPlace(surface, material.id, playing, stepsOf(frame))
    } else return
    draw()
  }

  function followScene(event: SceneEvent): void {
    if (event.type === 'scene.take.prepared.v1' || event.type === 'scene.take.failed.v1') return
    shown.preview = event.scene.previewMaterialId
    shown.program = event.scene.programMaterialId

    function arrive(stage: DirectionStage, presentation: MaterialPresentation | null): void {
      const materialId = shown[stage]
      const steps = presentations.includes(presentation?.kind ?? '') ? stepsOf(presentation) : undefined
      if (materialId !== null && steps) keepPlace(stage, materialId, presentation?.playing === true, steps)
    }
    if (event.type === 'scene.preview.changed.v1') arrive('preview', event.presentation)
    if (event.type === 'scene.program.committed.v1') {
      arrive('preview', event.previewPresentation)
      arrive('program', event.programPresentation)
    }
    drawTransport()
  }

  const subscriptions = [events.subscribe(follow), sceneEvents.subscribe(followScene)]
  return {
    actions,
    draw,
    transport,
    materialOn: (stage: DirectionStage): string | null => shown[stage],
    dispose(): void {
      for (const end of subscriptions) end()
    },
  }
}
