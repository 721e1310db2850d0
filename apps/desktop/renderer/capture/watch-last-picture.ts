const LOOK_EVERY_MS = 100

/** Holds the picture that is there anyway, without a copy. Nothing between two pictures. */
function take(video: HTMLVideoElement): VideoFrame | undefined {
  try {
    return new VideoFrame(video)
  } catch {
    return undefined
  }
}

function draw(document: Document, picture: VideoFrame): HTMLCanvasElement {
  const canvas = document.createElement('canvas')
  canvas.width = picture.displayWidth
  canvas.height = picture.displayHeight
  canvas.getContext('2d')?.drawImage(picture, 0, 0)
  return canvas
}

/**
 * The browser turns a live video black when its source ends. Whoever shows it gets its last picture at that moment. Ends by
 * itself as soon as the video shows something else, or stands nowhere any more.
 */
export function watchLastPicture(video: HTMLVideoElement, ended: (picture: HTMLCanvasElement) => void): void {
  const stream = video.srcObject
  const track = stream instanceof MediaStream ? stream.getVideoTracks()[0] : undefined
  if (!track) return
  let last: VideoFrame | undefined

  function end(): void {
    clearInterval(timer)
    track?.removeEventListener('ended', look)
    last?.close()
  }
  function look(): void {
    if (!video.isConnected || video.srcObject !== stream) return end()
    if (track?.readyState === 'live') {
      const now = take(video)
      if (now) last?.close()
      last = now ?? last
      return
    }
    if (last) ended(draw(video.ownerDocument, last))
    end()
  }
  const timer = setInterval(look, LOOK_EVERY_MS)
  track.addEventListener('ended', look)
  look()
}
