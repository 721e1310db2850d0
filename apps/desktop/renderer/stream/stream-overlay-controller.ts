import { failureOfOverlayEvent } from '#contracts/overlay/overlay-event.ts'
import { element, setControlActive, setControlTitle } from '../toolkit/element.ts'
import { createOverlayEditorModel, type OverlayEditorModelOptions } from '../overlay/overlay-editor-model.ts'
import { slotSwitchTitle } from '../overlay/overlay-names.ts'
import { createOverlayWorkspaceController, type OverlayAsset } from '../overlay/overlay-workspace-controller.ts'
import { passKeysOnClick } from '../toolkit/pass-keys-on-click.ts'
import { reportRuntimeError } from '../toolkit/runtime-error.ts'
import { createTroubleNotice } from '../toolkit/trouble-notice.ts'
import { failureCode, userFacingError } from '../toolkit/user-facing-error.ts'
import type { StreamWorkspacePanel } from './stream-workspace-panel.ts'

export interface StreamOverlayOptions {
  readonly document: Document
  readonly panel: StreamWorkspacePanel
  readonly bridge: {
    readonly streamOverlayCommands: OverlayEditorModelOptions['port']
    readonly streamOverlayEvents: OverlayEditorModelOptions['events']
    readonly materialDialogs: { openOverlay(kind: string): Promise<OverlayAsset | null> }
  }
  readonly idFactory: () => string
  readonly now: () => string
  readonly translate: (text: string) => string
}

const SLOTS = 4

/** The stream's own overlays: the buttons between its stages, and their editor. */
export function createStreamOverlayController({ document, panel, bridge, idFactory, now, translate }: StreamOverlayOptions) {
  const notice = createTroubleNotice({ document, title: 'Оверлей', shownForMs: 12_000 })

  function report(error: unknown): void {
    const message = userFacingError(error)
    notice.show(message)
    reportRuntimeError(document, { source: 'streamOverlay', code: failureCode(error) ?? 'OVERLAY_COMMAND_FAILED', message })
  }

  const model = createOverlayEditorModel({
    port: bridge.streamOverlayCommands,
    events: bridge.streamOverlayEvents,
    idFactory,
    now,
    translate,
    slotCount: SLOTS,
    onError: report,
  })
  const { store } = model
  /** The cards and the buttons show the slots: a line of them would be the third time. */
  const hiddenStrip = element(document, 'div', { hidden: true })
  panel.views.overlays.append(hiddenStrip)

  const workspace = createOverlayWorkspaceController({
    document,
    store,
    slotCount: SLOTS,
    commandNamespace: 'streamOverlay',
    stageWidthRatio: 1,
    previewPane: panel.preview.media,
    nodes: {
      overlayLayerList: hiddenStrip,
      overlayEditor: panel.overlayEditor,
      overlayWorkspace: panel.side,
      overlayGalleryToggleBtn: panel.galleryButton,
      overlayGalleryPanel: panel.gallery,
      overlayGalleryList: panel.galleryList,
      overlayAddTextBtn: panel.addText,
      overlayAddImageBtn: panel.addImage,
      overlayAddLowerThirdBtn: panel.addLowerThird,
      overlayHideAllBtn: null,
      overlayRestartVisibleBtn: null,
    },
    manageGallery: false,
    galleryCardClass: 'overlay-gallery-card stream-overlay-card',
    openAsset: bridge.materialDialogs.openOverlay,
    onError: report,
    onTransientPatch: (slot, patch) => void model.preview(slot, patch),
  })

  const clicks = new AbortController()
  for (const [index, button] of panel.slots.entries()) {
    button.addEventListener('click', () => store.toggle(index + 1), { signal: clicks.signal })
    passKeysOnClick(button, panel.root)
  }
  // The cards are drawn only while somebody sees them.
  const showCards = () => workspace.selectSlot(workspace.getSelectedSlot())
  for (const opener of [panel.galleryButton, panel.expandButton, panel.tabs.overlays])
    opener.addEventListener('click', showCards, { signal: clicks.signal })
  const unsubscribeFailures = bridge.streamOverlayEvents.subscribe((event) => {
    const failure = failureOfOverlayEvent(event)
    if (failure) report(failure)
  })
  const unsubscribe = store.subscribe(({ slots }) => {
    for (const [index, button] of panel.slots.entries()) {
      const overlay = slots[index] ?? null
      button.classList.toggle('occupied', overlay !== null)
      setControlActive(button, overlay?.visible ?? false)
      setControlTitle(button, slotSwitchTitle(index + 1, overlay))
    }
  })

  return Object.freeze({
    selectSlot: workspace.selectSlot,
    assignMaterial: workspace.assignMaterial,
    snapshot: model.snapshot,
    async flush(): Promise<void> {
      workspace.flush()
      await model.flush()
    },
    async dispose(): Promise<void> {
      clicks.abort()
      unsubscribeFailures()
      workspace.dispose()
      await model.dispose()
      unsubscribe()
      notice.dispose()
      hiddenStrip.remove()
    },
  })
}

export type StreamOverlayController = ReturnType<typeof createStreamOverlayController>
