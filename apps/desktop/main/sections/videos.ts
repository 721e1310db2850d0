import { removeAbandonedWorkFolders } from '#adapters/files/work-folder.ts'
import { createRuntimeToolPaths, type RuntimeTool } from '#adapters/tools/runtime-tool-paths.ts'
import { TRANSPORT_WORK_FOLDERS } from '#adapters/video/transport-stream-remuxer.ts'
import { createVideoSourceAdapter, type VideoSourceAdapter } from '#adapters/video/video-source-adapter.ts'
import type { MainSection } from '../root.ts'

declare module '../root.ts' {
  interface Services {
    videoSource: VideoSourceAdapter
  }
}

export const videosSection: MainSection = {
  name: 'videos',
  steps: {
    16(root) {
      const tools = createRuntimeToolPaths({ packaged: root.shell.application.packaged })
      const source = createVideoSourceAdapter({ resolveBinary: (tool) => tools.resolve(tool as RuntimeTool) })
      root.provide('videoSource', source)
      removeAbandonedWorkFolders(TRANSPORT_WORK_FOLDERS).catch((error: unknown) =>
        console.error('[LYR2 VIDEO CLEANUP FAILED]', error),
      )
      root.atShutdown('media', 1, source.dispose, { together: true })
    },
  },
}
