import { errorMessage } from '#contracts/core/coded-error.ts'
import { drawThumbnail } from '#adapters/image/draw-thumbnail.ts'
import type { ThumbnailAnswer, ThumbnailOrder } from '#adapters/image/thumbnail-processes.ts'

const answer = (message: ThumbnailAnswer) => void process.send?.(message, undefined, undefined, () => undefined)

// Ends by itself when the studio is gone.
process.on('message', ({ path, maxPixels }: ThumbnailOrder) => {
  drawThumbnail(path, maxPixels).then(answer, (error: unknown) => answer({ fault: errorMessage(error) }))
})
