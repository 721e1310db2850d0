const LARGEST = { width: 256, height: 144 }
const QUALITY = 0.82

/** What a playing element shows now, as a small picture; empty when it shows nothing. */
export function captureThumbnail(document: Document, video: HTMLVideoElement): string {
  const { videoWidth: width, videoHeight: height } = video
  if (width === 0 || height === 0) return ''
  const scale = Math.min(LARGEST.width / width, LARGEST.height / height, 1)
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.round(width * scale))
  canvas.height = Math.max(1, Math.round(height * scale))
  const context = canvas.getContext('2d', { alpha: false })
  context?.drawImage(video, 0, 0, canvas.width, canvas.height)
  return context ? canvas.toDataURL('image/jpeg', QUALITY) : ''
}
