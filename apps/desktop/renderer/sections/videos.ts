import { createNativeFrameConsumer } from '../frame/native-frame-consumer.ts'
import { createNativeSceneController } from '../frame/native-scene-controller.ts'
import type { PageRoot, PageSection } from '../page-root.ts'
import { getCompositionLayer } from '../scene/composition-visual.ts'
import { createTroubleNotice } from '../toolkit/trouble-notice.ts'
import { tellStoppedFilms } from '../video/tell-stopped-films.ts'
import { createVideoLibraryController } from '../video/video-library-controller.ts'

const stageOf = ({ document }: PageRoot, id: string, directionId?: string) =>
  directionId === undefined
    ? document.getElementById(id === 'program' ? 'programFrame' : 'previewFrame')
    : document.querySelector<HTMLElement>(
        `#directionWorkspacePanel:not(.hidden)[data-direction-id="${CSS.escape(directionId)}"] #directionWorkspacePreviewMedia`,
      )

export const videosSection: PageSection = {
  name: 'videos',
  steps: {
    20(root) {
      const consumer = createNativeFrameConsumer({
        window: root.window,
        resolveSurface({ id, directionId, layerId }) {
          const stage = stageOf(root, id, directionId)
          return layerId === undefined ? stage : getCompositionLayer(stage, layerId)
        },
      })
      root.atShutdown('interface', 20, consumer.dispose)
    },
    21(root) {
      const { window, bridge } = root
      const { sceneEvents, pptxNative } = bridge
      const surfaceOf = (id: string) => stageOf(root, id)
      const scene = createNativeSceneController({ window, surfaceOf, sceneEvents, setScene: pptxNative.setStudioScene })
      root.atShutdown('interface', 21, scene.dispose)
    },
    25(root) {
      const { idFactory, now } = root
      const { bridge } = root.need('directionScope')
      const controller = createVideoLibraryController({
        view: root.need('projectView'),
        commandPort: bridge.videoCommands,
        events: bridge.videoEvents,
        sceneEvents: bridge.sceneEvents,
        idFactory,
        now,
      })
      const notice = createTroubleNotice({ document: root.document, title: 'Видео', shownForMs: 12_000 })
      const endNotices = tellStoppedFilms({ events: root.bridge.videoEvents, warn: notice.add })
      root.atShutdown('interface', 42, () => {
        controller.dispose()
        endNotices()
        notice.dispose()
      })
    },
  },
}
