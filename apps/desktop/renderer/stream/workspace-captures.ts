import type { CaptureSourcesController } from '../capture/capture-sources-controller.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'

/** What a workspace says of a press that failed for a source. Once one is back it may be true no longer. */
export const SOURCE_AWAY = userFacingError('CAPTURE_SOURCE_UNAVAILABLE')

/** What the workspaces need of the live captures. */
export type WorkspaceCaptures = Pick<
  CaptureSourcesController,
  'listWorkspaceSources' | 'readSourceThumbnail' | 'presentVisual' | 'releaseVisual'
>
