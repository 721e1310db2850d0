/*
 * Follows scene events to know which film, capture or slide show stands on each stage, and keeps
 * at most one live card per stage. Each event updates `shown` and `selected`, then `update` makes,
 * replaces or removes the cards and paints them. While something is shown and cards may move, a
 * timer repeats `update`, which also notices cards that were scrolled, collapsed or rebuilt. Only
 * the selected material, unless it is a slide show, moves at the pace of its stage.
 */
import { DIRECTION_STAGES, type DirectionStage } from '#contracts/output/directions.ts'
import type { SceneEvent, SceneSnapshot } from '#contracts/scene/scene-event.ts'
import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import { cardMotionEnabled } from '../material/card-visibility.ts'
import { pageElement } from '../toolkit/page-element.ts'
import { createLiveCard, type LiveCard, type LiveMaterial } from './live-card.ts'
import { createProgramCard, type ProgramCardOptions } from './program-card.ts'

export interface LiveVideoCardsOptions {
  readonly document: Document
  readonly sceneEvents: { subscribe(listener: (event: SceneEvent) => void): () => void }
  /** Absent where this page draws the program itself. */
  readonly requestProgram?: ProgramCardOptions['request'] | null
  readonly onError: (error: unknown) => void
}

const REFRESH = 500
/**
 * Serves two ends: its keys decide which kinds get a live card, and its values say in which list
 * the card lies.
 */
const LISTS: Readonly<Record<LiveMaterial['kind'], string>> = {
  video: '#videoMaterials',
  capture: '#captureMaterials',
  pptx: '#presentationMaterials',
}

/**
 * `Object.hasOwn` keeps inherited names such as "toString" from passing as a kind.
 */
const isLiveKind = (kind: string | undefined): kind is LiveMaterial['kind'] => kind !== undefined && Object.hasOwn(LISTS, kind)

function liveMaterial(
  id: string | null,
  { revision }: SceneSnapshot,
  presentation: MaterialPresentation | null,
): LiveMaterial | null {
  const kind = presentation?.kind
  return id !== null && isLiveKind(kind) ? { id, kind, revision } : null
}

/** Shows on the cards of films, captures and slide shows what the stages show of them. */
export function createLiveVideoCards({ document, sceneEvents, requestProgram, onError }: LiveVideoCardsOptions) {
  const field = pageElement(document, '.materials-card-field')
  const pane = pageElement(document, '#materialsWorkspacePane')
  const shown: Record<DirectionStage, LiveMaterial | null> = { preview: null, program: null }
  const cards = new Map<DirectionStage, LiveCard>()
  /** The material that the operator put on a stage last. */
  let selected: string | null = null
  let lastRequest = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  const canMove = () => !document.hidden && cardMotionEnabled(document)

  /** Cards that are compact, on another page or scrolled away have no room for a picture. */
  function hasRoom(card: HTMLElement): boolean {
    const area = card.querySelector(':scope > .media-preview')?.getBoundingClientRect()
    // Collapsed or unlaid cards have an area of less than a pixel and would be painted for
    // nothing.
    if (!area || card.hidden || card.classList.contains('collapsed') || area.width < 1 || area.height < 1) return false
    const { top, right, bottom, left } = field.getBoundingClientRect()
    // Some overlap with the field is enough, but touching edges don't count: with the field's top
    // at 100, an area ending at 100 is out and one ending at 101 is in.
    return area.bottom > top && area.top < bottom && area.right > left && area.left < right
  }

  function cardOf(stage: DirectionStage): HTMLElement | null {
    const material = shown[stage]
    if (!material || !canMove()) return null
    // One material never gets two live pictures.
    if (stage === 'preview' && material.id === shown.program?.id) return null
    const selector = `${LISTS[material.kind]} > [data-material-id="${CSS.escape(material.id)}"]`
    const card = document.querySelector<HTMLElement>(selector)
    return card && hasRoom(card) ? card : null
  }

  function createCard(stage: DirectionStage, card: HTMLElement, material: LiveMaterial): LiveCard {
    // Where the program is requested from elsewhere, its card has no stage frame to copy. Each
    // such card gets a new, higher request number.
    if (stage === 'program' && requestProgram)
      return createProgramCard({ card, material, requestId: ++lastRequest, request: requestProgram, onError })
    const frame = pageElement(document, `#${stage}Frame`)
    const isWatched = () => card.isConnected && !card.hidden && !pane.hidden && canMove()
    return createLiveCard({ stage, frame, card, material, isWatched, onError })
  }

  function updateCard(stage: DirectionStage): void {
    const material = shown[stage]
    const card = cardOf(stage)
    const before = cards.get(stage)
    // A new revision of the same material also counts as a change, because a card keeps the
    // revision it was made with.
    const isSame =
      before?.card === card && before?.material.id === material?.id && before?.material.revision === material?.revision
    // The old card is disposed before the new one is made, so its canvas is gone from the card
    // element when both use the same one.
    if (before && !isSame) {
      cards.delete(stage)
      before.dispose()
    }
    if (!card || !material) return
    const live = cards.get(stage) ?? createCard(stage, card, material)
    cards.set(stage, live)
    // Set on every round, since the selection can change while the card stays. Other cards still
    // get the single `paint` below, twice a second.
    live.setMotion(material.id === selected && material.kind !== 'pptx')
    live.paint()
  }

  function update(): void {
    // `update` is also called by events and observers; clearing first keeps them from starting
    // several timers side by side.
    clearTimeout(timer)
    for (const stage of DIRECTION_STAGES) updateCard(stage)
    // With the page hidden, card motion off or both stages empty the timer rests, until an event,
    // the switch or the page's visibility calls `update` again.
    if (canMove() && (shown.preview || shown.program)) timer = setTimeout(update, REFRESH)
  }

  // A take with a transition selects what went to the program, and a restored scene prefers the
  // preview. Otherwise the selection stays while its material is on a stage: with "a" selected,
  // preview "b" and program "a" keep "a", but preview "b" and program "c" select "b".
  function selectAfterTake(event: Extract<SceneEvent, { type: 'scene.program.committed.v1' }>): void {
    const { previewMaterialId: preview, programMaterialId: program } = event.scene
    if (event.transition && !event.restored) selected = program ?? preview
    else if (event.restored || (selected !== preview && selected !== program)) selected = preview ?? program
  }

  function follow(event: SceneEvent): void {
    switch (event.type) {
      case 'scene.program.committed.v1': {
        const { scene, previewPresentation, programPresentation } = event
        shown.preview = liveMaterial(scene.previewMaterialId, scene, previewPresentation)
        shown.program = liveMaterial(scene.programMaterialId, scene, programPresentation)
        selectAfterTake(event)
        break
      }
      case 'scene.preview.changed.v1':
        shown.preview = liveMaterial(event.scene.previewMaterialId, event.scene, event.presentation)
        // An emptied preview passes the selection to the program's material, which may be null
        // too.
        selected = event.scene.previewMaterialId ?? event.scene.programMaterialId
        break
      case 'scene.surface.refreshed.v1':
        // A refresh replaces the material of one stage and leaves the selection alone.
        shown[event.surface] = liveMaterial(event.materialId, event.scene, event.presentation)
        break
      default:
        // Other events change nothing here, so they must not cause a round of layout reads.
        return
    }
    update()
  }

  const motionSwitch = new MutationObserver(update)
  motionSwitch.observe(document.documentElement, { attributeFilter: ['data-card-motion'] })
  document.addEventListener('visibilitychange', update)
  const unsubscribe = sceneEvents.subscribe(follow)

  return Object.freeze({
    dispose(): void {
      // Everything that could call `update` is cut off as well as the timer, so no card comes back
      // after the last ones are disposed.
      unsubscribe()
      clearTimeout(timer)
      motionSwitch.disconnect()
      document.removeEventListener('visibilitychange', update)
      for (const card of cards.values()) card.dispose()
      cards.clear()
    },
  })
}
