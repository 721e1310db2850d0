import { removeAbandonedWorkFolders } from '#adapters/files/work-folder.ts'
import { createRuntimeToolPaths, type RuntimeTool, type RuntimeToolPaths } from '#adapters/tools/runtime-tool-paths.ts'
import { TRANSPORT_WORK_FOLDERS } from '#adapters/video/transport-stream-remuxer.ts'
import { createVideoSourceAdapter, type VideoSourceAdapter } from '#adapters/video/video-source-adapter.ts'
import type { MainSection } from '../root.ts'

declare module '../root.ts' {
  interface Services {
    /** Where the media tools and the native programs lie. */
    runtimeTools: RuntimeToolPaths
    videoSource: VideoSourceAdapter
  }
}

export const videosSection: MainSection = {
  name: 'videos',
  steps: {
    16(root) {
      const { packaged, folder } = root.shell.application
      const paths = { packaged, resourcesPath: folder('resources'), appPath: folder('application') }
      const tools = root.provide('runtimeTools', createRuntimeToolPaths(paths))
      const source = createVideoSourceAdapter({ resolveBinary: (tool) => tools.resolve(tool as RuntimeTool) })
      root.provide('videoSource', source)
      removeAbandonedWorkFolders(TRANSPORT_WORK_FOLDERS).catch((error: unknown) =>
        console.error('[LYR2 VIDEO CLEANUP FAILED]', error),
      )
      root.atShutdown('media', 1, source.dispose, { together: true })
    },
  },
}
