import { deepEqual } from '#contracts/core/deep-equal.ts'
import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import { paintAudioCardProgress } from '../material/audio-card-progress.ts'
import { subscribeMaterialThumbnail } from '../material/material-thumbnails.ts'
import { arrangeChildren, element } from '../toolkit/element.ts'
import { createMaterialPatches } from './material-patches.ts'
import {
  STAGE_ROLES,
  type StreamCatalogItem,
  type StreamCatalogReadModel,
  type StreamCatalogSnapshot,
} from './stream-catalog-read-model.ts'
import type { MaterialPatch, StreamMaterialActions } from './stream-material-actions.ts'
import { createStreamMaterialCard, type CardAction, type ShownCard, type StreamMaterialCard } from './stream-material-card.ts'
import { createStreamMaterialSettings } from './stream-material-settings.ts'
import { materialOn, streamSurface, type SurfaceForRole } from './stream-transport-state.ts'
import type { TroubleWords } from './trouble-words.ts'

export type OpenMaterialMenu = (materialId: string, anchor: HTMLElement) => unknown

export interface StreamMaterialCardsOptions {
  readonly document: Document
  /** Takes the cards. */
  readonly grid: HTMLElement
  readonly catalog: Pick<StreamCatalogReadModel, 'snapshot' | 'subscribe'>
  readonly actions: StreamMaterialActions
  /** Puts a material on Preview. Answers nothing when the operator chose something else meanwhile. */
  readonly choose: (materialId: string) => Promise<unknown>
  /** Answers whether what was chosen is live now. */
  readonly take: () => Promise<boolean>
  /** From now on the keys turn the pages of what is live. */
  readonly takeKeys: () => void
  readonly getSession: () => unknown
  readonly words: Pick<TroubleWords, 'run' | 'say'>
  /** Other settings in place of the small ones beside the cards, if there are any by now. */
  readonly materialMenu?: () => OpenMaterialMenu | undefined
  readonly surfaceForRole?: SurfaceForRole
  /** Whether the cards can be taken to another place. */
  readonly draggable?: boolean
}

const EMPTY = 'Перетащите сюда изображение, видео или документ'
const PAGED: readonly string[] = ['pdf', 'image-folder', 'pptx-static']

/** A document on a stage shows its page there; every other material the picture it is known by. */
function pictured(item: StreamCatalogItem, { presentations }: StreamCatalogSnapshot, stages: ShownCard['stages']) {
  const shown: MaterialPresentation | null =
    stages.length > 0 ? presentations[stages.includes('live') ? 'live' : 'preview'] : null
  const isPage = shown?.url !== undefined && PAGED.includes(shown.kind) && shown.url !== item.frame?.url
  return isPage ? { ...item, frame: { url: shown.url } } : item
}

/** The materials of a workspace as cards. Whatever is done on them is a command to their owner. */
export function createStreamMaterialCards({
  document,
  grid,
  catalog,
  actions,
  choose,
  take,
  takeKeys,
  getSession,
  words,
  materialMenu = () => undefined,
  surfaceForRole = streamSurface,
  draggable = false,
}: StreamMaterialCardsOptions) {
  const cards = new Map<string, StreamMaterialCard>()
  const drawn = new WeakMap<StreamMaterialCard, ShownCard>()
  const hint = element(document, 'p', { class: 'empty-place' }, EMPTY)
  const bindings = new AbortController()
  const { signal } = bindings
  let played: ReadonlySet<HTMLElement> = new Set()

  const patches = createMaterialPatches({
    send: actions.update,
    getSession,
    isListed: (id) => catalog.snapshot().items.some(({ material }) => material.id === id),
    onError: words.say,
    onSettled: () => draw(catalog.snapshot()),
  })
  const settings = createStreamMaterialSettings(document, patches.change)

  function drawCards(snapshot: StreamCatalogSnapshot): void {
    const { items } = snapshot
    const listed = new Set(items.map(({ material }) => material.id))
    for (const [id, card] of cards) {
      if (listed.has(id)) continue
      if (card.root.contains(document.activeElement)) focusBeside(card.root)
      card.dispose()
      cards.delete(id)
    }
    for (const [index, item] of items.entries()) {
      const { id } = item.material
      const card = cards.get(id) ?? createStreamMaterialCard(document, id)
      card.root.draggable = draggable
      cards.set(id, card)
      const stages = STAGE_ROLES.filter((role) => materialOn(snapshot, role) === item)
      const { surfaces: _, ...look } = pictured(item, snapshot, stages)
      const shown = { ...look, surfaces: {}, order: index + 1, stages, unsettled: patches.unsettled(id) }
      if (deepEqual(shown, drawn.get(card))) continue
      drawn.set(card, shown)
      card.show(shown)
    }
    arrangeChildren(grid, items.length === 0 ? [hint] : items.flatMap(({ material }) => cards.get(material.id)?.root ?? []))
  }

  /** The focus would be lost with the card. */
  function focusBeside({ nextElementSibling, previousElementSibling }: HTMLElement): void {
    const next = nextElementSibling ?? previousElementSibling
    if (next instanceof HTMLElement) next.focus({ preventScroll: true })
  }

  function drawProgress(snapshot: StreamCatalogSnapshot): void {
    const painted = new Set<HTMLElement>()
    for (const role of STAGE_ROLES) {
      const item = materialOn(snapshot, role)
      const area = item?.material.kind === 'audio' && cards.get(item.material.id)?.area
      if (!item || !area) continue
      paintAudioCardProgress(area, item.surfaces[surfaceForRole(role)] ?? snapshot.presentations[role])
      painted.add(area)
    }
    for (const area of played) if (!painted.has(area)) paintAudioCardProgress(area)
    played = painted
  }

  function draw(snapshot: StreamCatalogSnapshot): void {
    drawCards(snapshot)
    settings.show(snapshot.items, patches.unsettled)
    drawProgress(snapshot)
  }

  /* ------------------------------------------------------------ what the operator does */

  function openSettings(materialId: string, button: HTMLElement): unknown {
    const open = materialMenu()
    if (open) return open(materialId, button)
    settings.open(materialId, button)
    settings.show(catalog.snapshot().items, patches.unsettled)
    return undefined
  }

  /** A slide show can be steered only where the audience has it. */
  async function enterControl(materialId: string): Promise<void> {
    const session = getSession()
    const { liveMode, liveMaterialId } = catalog.snapshot().scene
    if (liveMode !== 'custom' || liveMaterialId !== materialId) {
      if ((await choose(materialId)) === undefined || session !== getSession()) return
      if (!(await take())) return
    }
    await actions.steer(materialId)
    takeKeys()
  }

  function act(action: CardAction, materialId: string, button: HTMLElement): unknown {
    const stored = catalog.snapshot().items.find(({ material }) => material.id === materialId)?.material.settings
    const now: MaterialPatch = { ...stored, ...patches.unsettled(materialId) }
    const flip = (name: string) => {
      patches.change(materialId, { [name]: now[name] !== true })
      draw(catalog.snapshot())
    }
    switch (action) {
      case 'settings':
        return openSettings(materialId, button)
      case 'volume':
        return cards.get(materialId)?.toggleLevel()
      case 'prepare':
        return actions.prepare(materialId)
      case 'control':
        return enterControl(materialId)
      case 'mute':
        return flip('muted')
      case 'loop':
        return flip('loop')
      case 'pingpong':
        return flip('pingPong')
    }
  }

  const cardAt = (target: EventTarget | null) =>
    target instanceof Element ? target.closest<HTMLElement>('[data-stream-material]') : null

  async function press({ target }: Event): Promise<void> {
    const materialId = cardAt(target)?.dataset['streamMaterial']
    if (materialId === undefined || !(target instanceof Element) || target.closest('input')) return
    const button = target.closest<HTMLElement>('button')
    const action = button?.dataset['streamCardAction'] as CardAction | undefined
    if (button && action) await act(action, materialId, button)
    else if (button) await actions.remove(materialId)
    else await choose(materialId)
  }

  grid.addEventListener('click', (event) => words.run(() => press(event)), { signal })
  grid.addEventListener(
    'keydown',
    (event) => {
      if ((event.key !== 'Enter' && event.key !== ' ') || event.target !== cardAt(event.target)) return
      event.preventDefault()
      if (!event.repeat) words.run(() => press(event))
    },
    { signal },
  )
  grid.addEventListener(
    'input',
    ({ target }) => {
      const materialId = cardAt(target)?.dataset['streamMaterial']
      if (materialId !== undefined && target instanceof HTMLInputElement)
        patches.change(materialId, { volume: Number(target.value) })
    },
    { signal },
  )
  const ends = [catalog.subscribe(draw), subscribeMaterialThumbnail(document, (id) => cards.get(id)?.repaint())]

  return Object.freeze({
    /** The small settings; their owner places them. */
    settings: settings.root,
    openSettings,
    dispose(): void {
      bindings.abort()
      for (const end of ends) end()
      patches.dispose()
      for (const card of cards.values()) card.dispose()
      settings.root.remove()
    },
  })
}

export type StreamMaterialCards = ReturnType<typeof createStreamMaterialCards>
