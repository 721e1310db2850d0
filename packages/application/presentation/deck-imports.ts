import type { MaterialImportPayload } from '#contracts/material/material-import.ts'
import { PRESENTATION_ROUTES } from '#contracts/presentation/presentation-analysis.ts'
import type { PptxMaterialEvent, PptxReadyEvent, PresentationEvent } from '#contracts/presentation/presentation-event.ts'
import type { Material } from '#contracts/project/project-document.ts'
import type { PresentationControllerPort } from '#ports/presentation/presentation-controller.ts'
import type { DeckLibrary } from './deck-library.ts'
import type { DeckSessions } from './deck-sessions.ts'
import { deckMaterial, deferDeck, isLiveRoute } from './deck.ts'

export interface DeckImportsOptions {
  readonly controller: Pick<PresentationControllerPort, 'analyze'>
  readonly decks: Pick<DeckLibrary, 'beginImport' | 'need'>
  readonly sessions: Pick<DeckSessions, 'open'>
  readonly publish: (event: PresentationEvent) => void
}

const questionOf = (material: Material): PptxMaterialEvent => ({
  type: 'pptx.readonly.required.v1',
  materialId: material.id,
  material,
})

/** Takes slide shows into the project; protected ones only once the operator has agreed. */
export function createDeckImports({ controller, decks, sessions, publish }: DeckImportsOptions) {
  /** Protected slide shows that wait for the operator's answer, and how they are taken in. */
  const questions = new Map<string, { readonly material: Material; readonly accept: () => Promise<PptxReadyEvent> }>()

  async function add(payload: MaterialImportPayload): Promise<PptxReadyEvent | PptxMaterialEvent> {
    const { location } = payload
    const { id, attempt, complete } = decks.beginImport(payload)
    const analysis = await attempt(() => controller.analyze(location))
    const metadata = { ...analysis }
    const storeDeferred = () =>
      complete(async () =>
        deferDeck({ id, metadata: { ...metadata, route: PRESENTATION_ROUTES.live, preparationRequired: true } }),
      )
    if (analysis.requiresReadOnly) {
      const material = deckMaterial(id, { metadata }, location)
      questions.set(id, { material, accept: storeDeferred })
      const question = questionOf(material)
      publish(question)
      return question
    }
    if (isLiveRoute(metadata)) return storeDeferred()
    return complete(() => sessions.open({ id, source: { uri: '', lastKnownPath: location }, metadata }))
  }

  async function confirmReadOnly({ materialId, accepted }: { readonly materialId: string; readonly accepted: boolean }) {
    const question = questions.get(materialId)
    if (!question) return { type: 'pptx.readonly.not-required.v1', materialId, material: decks.need(materialId) } as const
    questions.delete(materialId)
    const { material, accept } = question
    const event = { type: accepted ? 'pptx.readonly.confirmed.v1' : 'pptx.readonly.declined.v1', materialId, material } as const
    publish(event)
    return accepted ? accept() : event
  }

  return Object.freeze({
    add,
    confirmReadOnly,
    openQuestions: () => [...questions.values()].map(({ material }) => questionOf(material)),
    /** Another project is opened. */
    reset: () => questions.clear(),
  })
}
