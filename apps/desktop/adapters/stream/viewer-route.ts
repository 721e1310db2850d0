import type { FinalFrameMetadata } from '#contracts/frame/final-frame-metadata.ts'
import type { Page } from '#platform/shell.ts'
import type { Detach, PageConsumerOptions } from '../frame/frame-distribution.ts'

/** Whose frames a page gets, and what they are called in a view of the stream. */
export interface ViewedPicture {
  readonly compositor: {
    attach(consumerId: string, target: Page, options?: PageConsumerOptions<FinalFrameMetadata>): Detach
  }
  readonly name: Pick<FinalFrameMetadata, 'sceneRevision' | 'materialId'>
}

/** Leads a stage's frames to a page that looks at it. When their origin changes, the last one stays until the next comes. */
export function createViewerRoute(id: string, target: Page, options: PageConsumerOptions<FinalFrameMetadata> = {}) {
  const { projectMetadata = (metadata: FinalFrameMetadata) => metadata } = options
  let shown: ViewedPicture | undefined
  let detach = () => {}
  /** Every compositor counts from its own beginning, and the page takes no frame that is older than its last. */
  let generation = 0

  return {
    follow(picture: ViewedPicture): void {
      const { compositor, name } = picture
      if (shown?.compositor === compositor && shown.name === name) return
      shown = picture
      detach()
      detach = compositor.attach(id, target, {
        ...options,
        projectMetadata: (metadata) => projectMetadata({ ...metadata, ...name, generation: ++generation }),
      })
    },
    end: () => detach(),
  }
}

export type ViewerRoute = ReturnType<typeof createViewerRoute>
