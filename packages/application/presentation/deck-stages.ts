import { isLiveMaterialSurface, type MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import { compositionsUsing } from '#domain/composition/compositions-using.ts'
import { shownMaterials, surfacesShowing } from '#domain/scene/shown-materials.ts'
import type { MaterialProject } from '../material/material-library.ts'
import type { RefreshSurface } from '../material/page-shows.ts'
import type { Deck } from './deck.ts'

export interface DeckStagesOptions {
  readonly projectCoordinator: Pick<MaterialProject, 'read'>
  readonly onMaterialChanged: RefreshSurface
}

const CUT = Object.freeze({ type: 'cut', durationMs: 0 } as const)

type Decks = Iterable<Pick<Deck, 'id'>>

const idsOf = (decks: Decks): readonly string[] => [...decks].map(({ id }) => id)

/** Where slide shows stand, by themselves and as layers of compositions. */
export function createDeckStages({ projectCoordinator, onMaterialChanged }: DeckStagesOptions) {
  /** Where the deck stands by itself. */
  const surfacesOf = (materialId: string): readonly MaterialSurface[] =>
    projectCoordinator.read((project) => project && surfacesShowing(project, materialId)) ?? []

  const withCompositions = (materialIds: readonly string[]): readonly string[] => [
    ...materialIds,
    ...projectCoordinator.read((project) => compositionsUsing(project, materialIds)),
  ]

  /** What stands on surfaces takes the deck anew, compositions too. One may lack something else: that keeps back no other. */
  async function showAgain(materialId: string, isMeant: (surface: MaterialSurface) => boolean = () => true): Promise<void> {
    for (const id of withCompositions([materialId]))
      for (const surface of surfacesOf(id).filter(isMeant))
        try {
          await onMaterialChanged(id, surface, { transition: CUT })
        } catch (error) {
          console.error('[LYR2 PPTX RETURN FAILED]', error)
        }
  }

  return Object.freeze({
    surfacesOf,
    /** Whether an audience can see any of these. */
    isOnAir: (decks: Decks): boolean => withCompositions(idsOf(decks)).some((id) => surfacesOf(id).some(isLiveMaterialSurface)),
    /** Whether any of these stands on any stage at all. */
    isShown: (decks: Decks): boolean =>
      projectCoordinator.read((project) => {
        const shown = project && shownMaterials(project)
        return idsOf(decks).some((id) => shown?.has(id))
      }),
    showAgain,
  })
}

export type DeckStages = ReturnType<typeof createDeckStages>
