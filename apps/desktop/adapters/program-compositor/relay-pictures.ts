import { setTimeout } from 'node:timers/promises'
import { errorMessage } from '#contracts/core/coded-error.ts'
import type { FinalFrameMetadata } from '#contracts/frame/final-frame-metadata.ts'
import type { FrameRelay } from '#native/frame-relay/index.ts'
import type { NativeFrame } from '../frame/frame-distribution.ts'

const BUSY = /READERS_BUSY|ADMISSION_REJECTED/
const RETRY_MS = 8

/** Whether a relay had no place for a picture just now. */
export const isRelayBusy = (error: unknown) => BUSY.test(errorMessage(error))

/**
 * Copies every new picture of a page into a relay. A page that stands still shows one picture for hours, so that one must
 * arrive even when the relay is busy: it is tried again until there is place.
 */
export function createPictureRelay(relay: FrameRelay) {
  let copied: string | undefined
  let copying: Promise<boolean> = Promise.resolve(false)
  let closed = false

  async function copy({ textureInfo }: NativeFrame<FinalFrameMetadata>): Promise<boolean> {
    const { provider, content } = textureInfo.handle
    const look = `${provider}:${content}`
    if (look === copied) return false
    while (!closed) {
      try {
        await relay.copy({ textureInfo, topDown: true })
        copied = look
        return true
      } catch (error) {
        if (!isRelayBusy(error)) throw error
        await setTimeout(RETRY_MS)
      }
    }
    return false
  }

  return Object.freeze({
    /** Read it again after each picture. */
    handle: () => relay.handle,
    /** Answers whether the picture was a new one. */
    copy: (frame: NativeFrame<FinalFrameMetadata>): Promise<boolean> => (copying = copy(frame)),
    async close(): Promise<void> {
      closed = true
      await copying.catch(() => undefined)
      relay.dispose()
    },
  })
}

export type PictureRelay = ReturnType<typeof createPictureRelay>
