import { captureSourceOf } from '#contracts/capture/capture-source.ts'
import { isDeckLinkCaptureSource } from '#contracts/material/capture-mode.ts'
import type { Material } from '#contracts/project/project-document.ts'
import type { PictureSize } from '#platform/frames/exchange-file.ts'
import type { VideoTracks } from '#platform/frames/video-tracks.ts'
import { liveTrack, shownStream, type AcquiredCapture } from './acquired-capture.ts'
import { createCaptureVideoContinuity, type CaptureVideoContinuityOptions } from './capture-video-continuity.ts'
import { usesUsbVideoSignalBars } from './usb-video-signal.ts'

function showsSignalBars(material: Material, stream: MediaStream): boolean {
  const { captureKind, deviceLabel } = captureSourceOf(material)
  const track = stream.getVideoTracks()[0]
  if (captureKind !== 'device' || isDeckLinkCaptureSource(material.source) || !track) return false
  return [track.label, deviceLabel, material.name].some(usesUsbVideoSignalBars)
}

/** Puts the last real picture in place of the colour bars that some cards show without a signal. */
export function guardVideo(
  material: Material,
  capture: AcquiredCapture,
  stream: MediaStream,
  news: CaptureVideoContinuityOptions,
): void {
  if (!showsSignalBars(material, stream)) return
  if (!capture.videoContinuity) {
    capture.videoContinuity = createCaptureVideoContinuity(news)
    capture.visualStream = capture.videoContinuity.stream
  }
  capture.videoContinuity.replace(liveTrack(stream) ?? null)
}

const trackToOffer = (capture: AcquiredCapture) => liveTrack(shownStream(capture)) ?? null

/** Lets the program have the pictures. */
export function offerVideo(capture: AcquiredCapture, videos: VideoTracks | undefined): void {
  capture.offer = videos?.offer(capture.sourceId, () => capture.recovery?.lost())
  capture.offer?.follow(trackToOffer(capture))
}

/** Whoever shows the capture goes on with this stream; until its first picture comes the last one stays. */
export function replaceVideo(capture: AcquiredCapture, stream: MediaStream, expectedSize?: PictureSize | null): void {
  const track = liveTrack(stream) ?? null
  if (!capture.videoContinuity) return capture.offer?.follow(track, expectedSize)
  capture.videoContinuity.replace(track, expectedSize)
  // The first time that a card is there, it was offered without its pictures.
  capture.offer?.follow(trackToOffer(capture))
}

/** Whoever shows the capture keeps its last picture. */
export function suspendVideo(capture: AcquiredCapture): void {
  if (capture.videoContinuity) capture.videoContinuity.replace(null)
  else capture.offer?.follow(null)
}
