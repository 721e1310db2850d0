const LARGEST = { width: 256, height: 144 }
const QUALITY = 0.82

/** What a playing element shows now, as a small picture; empty when it shows nothing. `topInset`: rows of a browser above its page. */
export function captureThumbnail(document: Document, video: HTMLVideoElement, topInset = 0): string {
  const { videoWidth: width, videoHeight: height } = video
  if (width === 0 || height === 0) return ''
  const inset = Math.min(Math.max(0, topInset), height - 1)
  const rest = height - inset
  const scale = Math.min(LARGEST.width / width, LARGEST.height / rest, 1)
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.round(width * scale))
  canvas.height = Math.max(1, Math.round(rest * scale))
  const context = canvas.getContext('2d', { alpha: false })
  context?.drawImage(video, 0, inset, width, rest, 0, 0, canvas.width, canvas.height)
  return context ? canvas.toDataURL('image/jpeg', QUALITY) : ''
}
