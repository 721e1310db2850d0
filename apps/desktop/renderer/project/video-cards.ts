import { prepareAtRest } from './card-rest.ts'
import { createMaterialCardList } from './material-card-list.ts'

const POSTER_SECOND = 1
const REST = 500

/** The cards of films. Their posters show a moment of the film, and a card that is pointed at prepares to play. */
export function createVideoCardList(document: Document, signal: AbortSignal) {
  const { element: list, render } = createMaterialCardList(document, '#videoMaterials', 'video')
  const posed = new WeakSet<HTMLVideoElement>()

  // The first frame of a film is black more often than not.
  list.addEventListener(
    'loadedmetadata',
    ({ target }) => {
      if (!(target instanceof HTMLVideoElement) || !target.hasAttribute('data-material-poster') || posed.has(target)) return
      posed.add(target)
      target.currentTime = Math.min(POSTER_SECOND, target.duration || 0)
    },
    { signal, capture: true },
  )

  function onRest(prepare: (materialId: string) => Promise<unknown>): void {
    const run = async (materialId: string) => {
      try {
        await prepare(materialId)
      } catch (error) {
        console.error('[LYR2 VIDEO PREPARE FAILED]', error)
      }
    }
    prepareAtRest({ list, signal, rest: REST, prepare: run })
  }

  return { element: list, render, onRest }
}
