import type { CaptureSourcesController } from '../capture/capture-sources-controller.ts'

/** What the workspaces need of the live captures. */
export type WorkspaceCaptures = Pick<
  CaptureSourcesController,
  'listWorkspaceSources' | 'readSourceThumbnail' | 'presentVisual' | 'releaseVisual'
>
