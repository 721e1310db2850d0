import { statfs } from 'node:fs/promises'
import { FrameChannel } from './frames/frame-messages.ts'
import { createNotices } from './notices.ts'
import type { Channels, Shortage, Unsubscribe } from './shell.ts'

const SHARED_MEMORY = '/dev/shm'
const LOOK_MS = 2_000
/** Some pictures of the largest program. */
const SCARCE_BYTES = 150e6
const ENOUGH_BYTES = 2 * SCARCE_BYTES

/** Notices what the studio has to do without on this machine, when there is still somebody to tell. */
export function watchShortages(channels: Pick<Channels, 'on'>) {
  const notices = createNotices<{ shortage: (what: Shortage) => void }>()
  let isScarce = false
  let canPaint = true

  async function lookAtMemory(): Promise<void> {
    const { bavail, bsize } = await statfs(SHARED_MEMORY)
    const free = bavail * bsize
    if (!isScarce && free < SCARCE_BYTES) notices.emit('shortage', 'picture-memory')
    isScarce = free < (isScarce ? ENOUGH_BYTES : SCARCE_BYTES)
  }
  const timer = setInterval(() => void lookAtMemory().catch(() => undefined), LOOK_MS).unref()
  channels.on(FrameChannel.SurfacesWanted, (_, painted) => {
    if (canPaint && painted === false) notices.emit('shortage', 'painted-pages')
    canPaint = painted !== false
  })

  return {
    canPaint: () => canPaint,
    onShortage: (listener: (what: Shortage) => void): Unsubscribe => notices.on('shortage', listener),
    dispose: () => clearInterval(timer),
  }
}
