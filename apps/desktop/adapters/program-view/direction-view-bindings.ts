/*
 * Binds one additional direction at a time to a target page and answers with the state of its
 * scene. `connect` drops the previous binding, starts the program, attaches a presenter to it,
 * then waits for the scene; `layout` and `preview` act for the bound direction, and `layout`
 * already while it is starting. A generation counter, raised by each accepted `connect` and by
 * `disconnect`, makes an overtaken `connect` fail instead of touching the newer binding. One
 * presenter serves successive bindings until `dispose`.
 */
import { codedError } from '#contracts/core/coded-error.ts'
import { isRecord, ownField } from '#contracts/core/shape.ts'
import type { FinalFrameMetadata } from '#contracts/frame/final-frame-metadata.ts'
import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'
import { isAdditionalDirection, type AdditionalDirectionId, type DirectionId } from '#contracts/output/directions.ts'
import type { DirectionSceneRouter } from '#application/scene/direction-scene-router.ts'
import type { Page } from '#platform/shell.ts'
import type { NativeProgramPresenter } from './native-program-presenter.ts'

/** The program picture of a direction, as far as a view needs it. */
export interface ViewedProgram {
  start(): Promise<unknown>
  readonly frameProvider: FrameProviderHandle
  attachNative(
    consumerId: string,
    consume: (frame: { readonly metadata: FinalFrameMetadata }) => unknown,
    options: { readonly metadataOnly: true },
  ): () => void
}

export interface DirectionViewBindingsOptions {
  readonly scenes: Pick<DirectionSceneRouter, 'owner' | 'presentation' | 'presentationRevision'>
  readonly getProgram: (directionId: DirectionId) => ViewedProgram
  /** Delivers native sources to the workspace's Preview. */
  readonly nativeSources: {
    setConsumerScene(consumerId: string, target: Page | undefined, destinations: readonly unknown[]): Promise<unknown>
  }
  readonly createPresenter: (frameProvider: FrameProviderHandle) => NativeProgramPresenter
  /** The direction whose program an output shows. */
  readonly resolveDirection: (directionId: DirectionId) => DirectionId
  readonly onError: (error: unknown) => void
}

const CONSUMER = 'direction-workspace'

/** Shows the operator one further direction at a time, in the workspace that he opened for it. */
export function createDirectionViewBindings({
  scenes,
  getProgram,
  nativeSources,
  createPresenter,
  resolveDirection,
  onError,
}: DirectionViewBindingsOptions) {
  // Compared after each await in `connect`: if call 1 is waiting when call 2 raises this to 2,
  // call 1 ends as cancelled.
  let generation = 0
  let attached: { readonly directionId: AdditionalDirectionId; readonly target: Page; readonly release: () => void } | undefined
  // Set while the program starts, so that a layout sent before the attachment exists is kept
  // rather than refused.
  let connecting: AdditionalDirectionId | undefined
  let lastLayout: { readonly directionId: string; readonly layout: object } | undefined
  let presenter: NativeProgramPresenter | undefined
  let disposed = false

  function showSources(target: Page, destinations: readonly unknown[]): void {
    // Not awaited: a failure here goes to `onError` and leaves the connection standing.
    nativeSources.setConsumerScene(CONSUMER, target, destinations).catch(onError)
  }

  function detach(): void {
    // Hiding needs the last layout, so this must run before `lastLayout` is cleared. Only the
    // visibility changes; the rest of the layout is passed on as it was.
    if (lastLayout) presenter?.setLayout({ ...lastLayout.layout, visible: false })
    attached?.release()
    attached = undefined
  }

  async function connect(target: Page, directionId: unknown) {
    if (!isAdditionalDirection(directionId)) throw codedError('OUTPUT_ID_INVALID', 'OUTPUT_ID_INVALID')
    if (disposed) throw codedError('DIRECTION_VIEWS_DISPOSED', 'DIRECTION_VIEWS_DISPOSED')
    const own = ++generation
    detach()
    connecting = directionId
    lastLayout = undefined
    showSources(target, [])

    const sourceDirectionId = resolveDirection(directionId)
    const assertCurrent = () => {
      // The resolved direction counts too: if 'physical-1' stood for the main program at the start
      // and stands for itself after an await, the program fetched below is the wrong one and the
      // call is cancelled.
      if (disposed || own !== generation || resolveDirection(directionId) !== sourceDirectionId)
        throw codedError('DIRECTION_VIEWS_CANCELLED', 'DIRECTION_VIEWS_CANCELLED')
    }
    const program = getProgram(sourceDirectionId)
    await program.start()
    // Has to come before the presenter is touched, or an overtaken call would put its own program
    // into the newer view.
    assertCurrent()

    const view = (presenter ??= createPresenter(program.frameProvider))
    // Needed when the presenter is reused, as it still holds the provider of the earlier
    // direction.
    view.setFrameProvider(program.frameProvider)
    const release = program.attachNative('operator-direction-workspace', view.consume, { metadataOnly: true })
    attached = { directionId, target, release }
    connecting = undefined
    // Brings in a layout that arrived during the start, when there was nothing attached to apply
    // it to.
    applyLayout()

    // The audience sees the program already, whatever source of the scene still has to come back: so does the operator.
    const direction = scenes.owner(sourceDirectionId)
    try {
      await direction.ready?.()
      assertCurrent()
    } catch (error) {
      // With a newer generation, `attached` may already belong to another call, and this one was
      // released when that call began.
      if (own === generation) detach()
      throw error
    }
    const scene = direction.snapshot()
    return {
      directionId,
      sourceDirectionId,
      sourceMode: sourceDirectionId === directionId ? 'independent' : 'main',
      scene,
      awaited: direction.currentEvents()[0]?.awaited ?? {},
      previewPresentation: scenes.presentation(sourceDirectionId, 'preview'),
      programPresentation: scenes.presentation(sourceDirectionId, 'program'),
      program: {
        revision: scenes.presentationRevision(sourceDirectionId, 'program'),
        materialId: scene.programMaterialId,
      },
    } as const
  }

  function applyLayout(): void {
    // A layout is applied only to the direction it was measured for.
    if (attached && lastLayout?.directionId === attached.directionId) presenter?.setLayout(lastLayout.layout)
  }

  function layout(directionId: unknown, given: unknown): boolean {
    if (disposed || !isAdditionalDirection(directionId) || !isRecord(given)) return false
    if (directionId !== attached?.directionId && directionId !== connecting) return false
    lastLayout = { directionId, layout: given }
    applyLayout()
    return true
  }

  function preview(directionId: unknown, destinations: unknown): boolean {
    if (!attached || attached.directionId !== directionId || !Array.isArray(destinations)) return false
    // Other destinations are dropped, and the direction is stamped on last, over whatever the
    // caller sent: of 'preview' and 'program', just the first goes on.
    const wanted = destinations.filter((one) => ownField(one, 'id') === 'preview')
    showSources(
      attached.target,
      wanted.map((one) => ({ ...(one as object), directionId })),
    )
    return true
  }

  function disconnect(): { readonly detached: true } {
    // Cancels a `connect` that is still waiting, even when nothing is attached yet.
    generation++
    connecting = undefined
    // Taken first, because `detach` clears `attached` and the page must still be told to show no
    // sources.
    const target = attached?.target
    detach()
    if (target) showSources(target, [])
    return { detached: true }
  }

  return Object.freeze({
    connect,
    layout,
    preview,
    disconnect,
    async dispose(): Promise<void> {
      if (disposed) return
      // Set before the awaited part, so that a second call returns at once and no new `connect`
      // can begin meanwhile.
      disposed = true
      disconnect()
      await presenter?.dispose()
    },
    diagnostics: () => ({
      closed: disposed,
      directionId: attached?.directionId ?? null,
      bound: attached !== undefined,
      presentation: presenter?.diagnostics() ?? null,
    }),
  })
}

export type DirectionViewBindings = ReturnType<typeof createDirectionViewBindings>
