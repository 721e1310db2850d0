/*
 * Fans the metadata of the scene on air out to consumers registered by id. The last metadata given
 * is kept, so a consumer attached later hears of it too. Consumers run in a later turn of the
 * event loop, and one that fails reaches the report, not the giver.
 */
import { deepCopy } from '#contracts/core/deep-copy.ts'
import type { FinalFrameMetadata } from '#contracts/frame/final-frame-metadata.ts'
import type { Detach } from '../frame/frame-distribution.ts'
import type { ReportError } from '../frame/safe-report.ts'

export interface SceneNotice {
  readonly metadata: FinalFrameMetadata
}

export type ConsumeNotice = (notice: SceneNotice) => unknown

interface Consumer {
  readonly consume: ConsumeNotice
  toldKey?: string
}

const keyOf = ({ sceneRevision, token }: FinalFrameMetadata) => `${sceneRevision}:${token}`

/** Tells of every new scene on air once, and newcomers of the present one. */
export function createSceneNotices(report: ReportError) {
  const consumers = new Map<string, Consumer>()
  let last: FinalFrameMetadata | undefined

  function tell(consumer: Consumer, metadata: FinalFrameMetadata): void {
    const key = keyOf(metadata)
    // Just the latest key is remembered: revisions 1, 1, 2, 1 with an equal token are told three
    // times.
    if (consumer.toldKey === key) return
    consumer.toldKey = key
    setImmediate(() => {
      Promise.resolve()
        .then(() => consumer.consume({ metadata: deepCopy(metadata) }))
        .catch((error: unknown) => report(error, { operation: 'presentation-notice' }))
    })
  }

  return Object.freeze({
    attach(id: string, consume: ConsumeNotice): Detach {
      const consumer: Consumer = { consume }
      consumers.set(id, consumer)
      if (last) tell(consumer, last)
      return () => {
        // A second attach under this id replaces the first, whose detach must then leave the
        // newcomer alone.
        if (consumers.get(id) === consumer) consumers.delete(id)
      }
    },
    give(metadata: FinalFrameMetadata): void {
      last = metadata
      for (const consumer of consumers.values()) tell(consumer, metadata)
    },
    dispose: () => consumers.clear(),
  })
}
