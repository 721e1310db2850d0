import { mergeNativeOcclusions, type PageRectangle } from '../program-view/merge-native-occlusions.ts'
import { createNativeProgramPresentationClient } from '../program-view/native-program-presentation-client.ts'
import { areaOf, intersection, MOST_OCCLUSIONS } from '../program-view/view-geometry.ts'
import { createCardCanvas } from './card-canvas.ts'
import type { LiveCard, LiveMaterial } from './live-card.ts'

/** Asks the main process to lay the program over a card. */
export interface ProgramCardRequest {
  readonly materialId: string
  readonly revision: number
  /** Rises with every card. */
  readonly requestId: number
  readonly fps: number
  readonly layout: {
    readonly bounds: PageRectangle
    readonly visible: boolean
    readonly occlusions: readonly PageRectangle[]
    readonly transform: { readonly fit: 'contain' }
  }
}

export interface ProgramCardOptions {
  readonly card: HTMLElement
  readonly material: LiveMaterial
  readonly requestId: number
  /** Null ends it. */
  readonly request: (request: ProgramCardRequest | null) => void
  readonly onError: (error: unknown) => void
}

const MOVING = 60
const NOW_AND_THEN = 2

/** The card of what is on air shows the frames that the audience sees, without this page drawing them. */
export function createProgramCard({ card, material, requestId, request, onError }: ProgramCardOptions): LiveCard {
  const { canvas, mount, remove } = createCardCanvas(card, 'program')
  let fps = NOW_AND_THEN
  let layout: ProgramCardRequest['layout'] | undefined

  /** The card's own buttons stay above the picture. */
  const buttons = () => [...card.querySelectorAll('button, .media-order-badge')].map(areaOf)

  function tell(): void {
    if (layout) request({ materialId: material.id, revision: material.revision, requestId, fps, layout })
  }

  mount()
  const client = createNativeProgramPresentationClient({
    window: card.ownerDocument.defaultView ?? window,
    frame: canvas,
    embedded: true,
    operator: false,
    identity: buttons,
    additionalOcclusionSelector: '[data-native-card-occlusion]',
    bridge: {
      subscribe: () => () => {},
      layout({ bounds, visible, occlusions }) {
        const covered = mergeNativeOcclusions([...occlusions, ...buttons().map((button) => intersection(button, bounds))])
        layout = {
          bounds,
          visible: visible && covered.length <= MOST_OCCLUSIONS,
          occlusions: covered.slice(0, MOST_OCCLUSIONS),
          transform: { fit: 'contain' },
        }
        tell()
      },
    },
    onError,
  })

  return {
    card,
    material,
    /** A card that was drawn anew has lost its place for the picture. */
    paint: () => void mount(),
    setMotion(on: boolean): void {
      const wanted = on ? MOVING : NOW_AND_THEN
      if (wanted === fps) return
      fps = wanted
      tell()
    },
    dispose(): void {
      client.dispose()
      request(null)
      remove()
    },
  }
}
