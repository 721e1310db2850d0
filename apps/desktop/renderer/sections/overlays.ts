import { createOverlayEditorModel } from '../overlay/overlay-editor-model.ts'
import { bindQuickSlots } from '../overlay/quick-slots.ts'
import type { PageRoot, PageSection } from '../page-root.ts'
import { failureCode, userFacingError } from '../toolkit/user-facing-error.ts'
import { reportRuntimeError } from '../toolkit/runtime-error.ts'

function buildOverlays(root: PageRoot): void {
  const { document, bridge, idFactory, now } = root
  const model = createOverlayEditorModel({
    port: bridge.overlayCommands,
    events: bridge.overlayEvents,
    idFactory,
    now,
    onError(error) {
      const code = failureCode(error) ?? 'OVERLAY_COMMAND_FAILED'
      reportRuntimeError(document, { source: 'overlay', code, message: userFacingError(error) })
    },
  })
  const unbind = bindQuickSlots(document, model.store)
  root.atShutdown('interface', 6, async () => {
    unbind()
    await model.dispose()
  })
}

export const overlaysSection: PageSection = { name: 'overlays', steps: { 61: buildOverlays } }
