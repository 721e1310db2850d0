import { codedError } from '#contracts/core/coded-error.ts'
import type {
  CompositorCommandFields,
  CompositorCommandResult,
  CompositorPicture,
  CompositorSourceRequest,
  MaterialPreview,
} from '#contracts/composition/compositor-protocol.ts'
import { updateCompositionGeometry } from '../renderer/scene/composition-visual.ts'
import { applyMaterialPresentation } from '../renderer/scene/material-presentation-style.ts'
import { createPdfPageTransitionAdapter } from '../renderer/scene/pdf-page-transition-adapter.ts'
import type { StagePresentation } from '../renderer/scene/stage-presentation.ts'
import { createCompositionStage, type CompositionStage } from './composition-stage.ts'
import { createStageChange, playableTransition } from './stage-change.ts'

export interface ProgramCompositionRendererOptions {
  readonly window: Window
  /** Holds the stages. */
  readonly container: HTMLElement
  /** Says below the picture what the page shows from now on. */
  readonly writeTag: (token: string) => void
  readonly onExternalRequired: (request: CompositorSourceRequest) => void
  readonly onError: (error: unknown) => void
}

/** Besides the one on top: the old one until the take is accepted, and the next one. */
const MOST_WAITING = 2
const PICTURES = [':scope > ', ':scope > .lyr-take-incoming-scene > '].map((holder) => `${holder}:is(img, canvas, video)`).join()

const isToken = (token: string) => /^[1-9]\d*$/.test(token) && Number.isSafeInteger(Number(token))

/** Keeps the prepared pictures of the compositor page and shows one of them. */
export function createProgramCompositionRenderer({
  window,
  container,
  writeTag,
  onExternalRequired,
  onError,
}: ProgramCompositionRendererOptions) {
  const { document } = window
  const transitionAdapter = createPdfPageTransitionAdapter({ window })
  const stages = new Map<string, CompositionStage>()
  const change = createStageChange(document)
  let active: CompositionStage | undefined
  let previous: CompositionStage | undefined
  writeTag('0')

  function close(stage: CompositionStage): void {
    if (stages.get(stage.token) === stage) stages.delete(stage.token)
    stage.close()
  }

  async function prepare({
    token,
    materialId,
    presentation,
  }: CompositorCommandFields<'prepare'>): Promise<CompositorCommandResult<'prepare'>> {
    if (!isToken(token)) throw new Error('Неверный номер композиции.')
    if (stages.has(token)) throw new Error('Этот номер композиции уже существует.')
    if (stages.size - (active ? 1 : 0) >= MOST_WAITING)
      throw codedError('COMPOSITION_STAGE_LIMIT', 'Сначала завершите предыдущую подготовку кадра.')
    const stage = createCompositionStage({ document, token, materialId, presentation, transitionAdapter, onError })
    stages.set(token, stage)
    container.append(stage.frame)
    try {
      const shown = stage.draw()
      stage.externalSources().forEach(onExternalRequired)
      if (!(await shown)) throw codedError('COMPOSITION_SOURCE_NOT_READY', 'Источник не подготовил изображение для композиции.')
      if (stages.get(token) !== stage) throw codedError('COMPOSITION_STAGE_CANCELLED', 'Подготовка композиции отменена.')
      stage.isReady = true
      return { token, materialId, visualGeneration: stage.frame.dataset['visualGeneration'] ?? '' }
    } catch (error) {
      close(stage)
      throw error
    }
  }

  function commit({ token, transition }: CompositorCommandFields<'commit'>): CompositorPicture {
    const stage = stages.get(token)
    if (!stage?.isReady) throw new Error('Композиция ещё не готова.')
    change.finish()
    const former = active === stage ? undefined : active
    active = stage
    stage.show(true)
    const playable = playableTransition(transition)
    if (former && playable) change.begin(stage.frame, former.frame, playable)
    else former?.show(false)
    // Whoever didn't say that he is done with it has gone.
    if (previous && previous !== former) close(previous)
    previous = former
    writeTag(token)
    return { token, materialId: stage.materialId }
  }

  function beginTransition({ token }: CompositorCommandFields<'begin-transition'>): CompositorCommandResult<'begin-transition'> {
    if (active?.token !== token) throw codedError('COMPOSITION_TRANSITION_STALE', 'Композиция уже заменена.')
    active.startPlayback()
    const durationMs = change.run()
    return durationMs === undefined ? { started: false } : { started: true, durationMs }
  }

  async function accept(): Promise<void> {
    const accepted = previous
    await change.ended()
    if (!accepted || previous !== accepted) return
    previous = undefined
    close(accepted)
  }

  function revert({ token }: CompositorCommandFields<'revert'>): void {
    if (active?.token !== token) return
    const refused = active
    if (previous) container.append(previous.frame)
    change.finish()
    active = previous
    previous = undefined
    active?.show(true)
    writeTag(active?.frameToken ?? '0')
    close(refused)
  }

  function discard({ token }: CompositorCommandFields<'discard'>): void {
    const stage = stages.get(token)
    if (!stage) return
    if (stage === active) throw new Error('Нельзя удалить активную композицию без замены.')
    close(stage)
  }

  function previewMaterial({ materialId, settings }: MaterialPreview): boolean {
    if (!active?.presentation || active.materialId !== materialId) return false
    const { frame, presentation: former } = active
    const presentation: StagePresentation = { ...former, settings: { ...former.settings, ...settings } }
    active.presentation = presentation
    if (presentation.kind === 'composition') updateCompositionGeometry(frame, presentation)
    for (const picture of frame.querySelectorAll<HTMLElement>(PICTURES)) applyMaterialPresentation(frame, picture, presentation)
    return true
  }

  return {
    prepare,
    commit,
    beginTransition,
    accept,
    revert,
    discard,
    previewMaterial,
    isOnTop: (token: string | null) => (active?.token ?? null) === token,
    /** The picture on top looks different now. */
    retag(token: string): void {
      if (active) active.frameToken = token
      writeTag(token)
    },
    stage: (token: string) => stages.get(token),
  }
}

export type ProgramCompositionRenderer = ReturnType<typeof createProgramCompositionRenderer>
