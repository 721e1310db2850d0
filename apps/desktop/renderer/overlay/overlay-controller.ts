import type { PlainRecord } from '#contracts/core/shape.ts'
import { normalizeOverlayDefinition } from '#contracts/overlay/overlay-definition.ts'
import { failureOfOverlayEvent } from '#contracts/overlay/overlay-event.ts'
import { pageElement } from '../toolkit/page-element.ts'
import { reportRuntimeError } from '../toolkit/runtime-error.ts'
import { createTroubleNotice } from '../toolkit/trouble-notice.ts'
import { getStudioWorkspaceNavigation } from '../toolkit/studio-workspace-navigation.ts'
import { failureCode, userFacingError } from '../toolkit/user-facing-error.ts'
import type { OverlayCommandClientOptions } from './overlay-command-client.ts'
import { createOverlayEditorModel, type OverlayEditorSlot } from './overlay-editor-model.ts'
import { createOverlayPane } from './overlay-pane.ts'
import { createOverlaySurfaceRenderer } from './overlay-surface-renderer.ts'
import { createOverlayWorkspaceController, type OverlayAsset } from './overlay-workspace-controller.ts'
import { bindQuickSlots } from './quick-slots.ts'

export interface OverlayControllerOptions {
  readonly document: Document
  readonly bridge: {
    readonly overlayCommands: OverlayCommandClientOptions['port']
    readonly overlayEvents: { subscribe(listener: (event: unknown) => void): () => void }
    readonly materialDialogs: { openOverlay(kind: string): Promise<OverlayAsset | null> }
  }
  /** Lets the operator choose a live source for a slot. */
  readonly chooseCaptureSource?: (slot: number) => unknown
  readonly idFactory: () => string
  readonly now: () => string
  readonly translate: (text: string) => string
}

const PROGRAM = 'program'

/** The studio's overlays on the operator's page: their pane, the quick buttons, and the Program frame where it needs them. */
export function createOverlayController({
  document,
  bridge,
  chooseCaptureSource,
  idFactory,
  now,
  translate,
}: OverlayControllerOptions) {
  const window = document.defaultView
  if (!window) throw new Error('The page has no window')
  const programFrame = pageElement(document, '#programFrame')
  const { pane, gallery, expandButton } = createOverlayPane(document)
  pageElement(document, '#lowerWorkspace').append(pane)
  pageElement(document, '#materialsWorkspacePane').append(gallery)
  const renderer = createOverlaySurfaceRenderer({ document, window })
  // The operator may have pressed a button far from the editor.
  const notice = createTroubleNotice({ document, title: 'Оверлей', shownForMs: 12_000 })
  const navigation = getStudioWorkspaceNavigation(document)
  let selected = 1

  function report(error: unknown): void {
    const message = userFacingError(error)
    notice.show(message)
    reportRuntimeError(document, { source: 'overlay', code: failureCode(error) ?? 'OVERLAY_COMMAND_FAILED', message })
  }

  const model = createOverlayEditorModel({
    port: bridge.overlayCommands,
    events: bridge.overlayEvents,
    idFactory,
    now,
    translate,
    onError: report,
  })
  const { store } = model

  /** The program's own picture holds the overlays already. */
  const isFinal = () => programFrame.dataset['finalCompositionOwned'] === 'true'
  const layerOf = (overlay: OverlayEditorSlot, patch: PlainRecord = {}) => ({
    ...overlay,
    ...normalizeOverlayDefinition({ ...overlay, ...patch }, overlay.slot),
  })

  function paintProgram(): void {
    const layers = isFinal() ? [] : store.getState().slots.filter((overlay) => overlay?.visible)
    renderer.paintSurface(
      programFrame,
      PROGRAM,
      layers.map((overlay) => overlay && layerOf(overlay)),
    )
  }

  const workspace = createOverlayWorkspaceController({
    document,
    store,
    previewPane: document.getElementById('previewFrame'),
    openAsset: bridge.materialDialogs.openOverlay,
    ...(chooseCaptureSource && { chooseCaptureSource }),
    onError: report,
    prepareGallery() {
      if (navigation.snapshot().expanded) navigation.toggleExpanded()
    },
    onSelectedSlotChange: (slot) => (selected = slot),
    onTransientPatch(slot, patch) {
      const overlay = store.getState().slots[slot - 1]
      if (!isFinal() && overlay?.visible) renderer.paintLayer(programFrame, PROGRAM, slot, layerOf(overlay, patch))
      void model.preview(slot, patch)
    },
  })

  const ends = [
    bindQuickSlots(document, store),
    store.subscribe(paintProgram),
    navigation.register('overlay', {
      pane,
      button: pageElement<HTMLButtonElement>(document, '#overlayModeBtn'),
      expandButton,
      onLeave: workspace.closeGallery,
    }),
  ]
  const sizes = new ResizeObserver(paintProgram)
  sizes.observe(programFrame)
  expandButton.addEventListener('click', workspace.closeGallery)
  const unsubscribe = bridge.overlayEvents.subscribe((event) => {
    // A file that could not be converted, or a change that could not be kept.
    const failure = failureOfOverlayEvent(event)
    if (failure) notice.show(userFacingError(failure))
  })

  return Object.freeze({
    show: () => navigation.show('overlay'),
    toggleSlot: store.toggle,
    showSlot: store.show,
    showSlots: store.showSlots,
    hideSlot: store.hide,
    restartSlot: store.restartEffect,
    hideAll: store.hideAll,
    restartVisible: store.restartVisible,
    applyMidiSetting: workspace.applyMidiSetting,
    assignMaterial: workspace.assignMaterial,
    selectSlot: workspace.selectSlot,
    snapshot: model.snapshot,
    async flush(): Promise<void> {
      workspace.flush()
      await model.flush()
    },
    diagnostics() {
      const overlays = store.getState().slots.filter((overlay) => overlay !== null)
      return {
        selectedSlot: selected,
        definedSlots: overlays.map(({ slot }) => slot),
        visibleSlots: overlays.filter(({ visible }) => visible).map(({ slot }) => slot),
        programNodes: [...(renderer.surfaces.get(PROGRAM)?.boxes ?? [])].map(([slot, box]) => {
          const { assetState, requestedRevision, confirmedRevision } = box
          return { slot, assetState, requestedRevision, confirmedRevision }
        }),
      }
    },
    async dispose(): Promise<void> {
      expandButton.removeEventListener('click', workspace.closeGallery)
      unsubscribe()
      workspace.dispose()
      await model.dispose()
      sizes.disconnect()
      for (const end of ends) end()
      renderer.dispose()
      notice.dispose()
      gallery.remove()
      pane.remove()
    },
  })
}

export type OverlayController = ReturnType<typeof createOverlayController>
