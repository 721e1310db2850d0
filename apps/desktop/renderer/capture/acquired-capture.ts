import { captureSourceOf, type WindowIdentity } from '#contracts/capture/capture-source.ts'
import { textOf } from '#contracts/core/shape.ts'
import type { CaptureMode } from '#contracts/material/capture-mode.ts'
import type { Material } from '#contracts/project/project-document.ts'
import type { VideoOffer } from '#platform/frames/video-tracks.ts'
import { stopTracks } from './camera-modes.ts'
import type { CaptureRecoverySession } from './capture-recovery-session.ts'
import type { CaptureVideoContinuity } from './capture-video-continuity.ts'

/** The one live source of a capture material. It stays the same while its streams come and go. */
export interface AcquiredCapture {
  /** What is captured, with which microphone. */
  key: string
  captureId: string
  /** Of a DeckLink card, whatever its material is called by. */
  deckLinkId?: string | undefined
  /** Absent while the source was never there. */
  stream: MediaStream | undefined
  /** The picture of a card that shows colour bars instead of saying that its signal is gone. */
  visualStream?: MediaStream | undefined
  videoContinuity?: CaptureVideoContinuity | undefined
  noVideoSignal: boolean
  captureMode: CaptureMode | null
  /** By what a window is found again. */
  windowIdentity: WindowIdentity | null
  /** Under this name compositors ask for its pictures. */
  readonly sourceId: string
  /** Its pictures for the program. */
  offer?: VideoOffer | undefined
  unavailable: boolean
  /** The cameras that were there beside this one as long as it was: none of them is this one, however alike. */
  others?: readonly string[] | undefined
  recovery?: CaptureRecoverySession | undefined
  recoveryError: string
  /** The element in which its first picture was proved. */
  preparedVideo?: HTMLVideoElement | undefined
  /** Its camera is being opened anew. */
  switchingCaptureMode: boolean
}

/** How a source is opened. */
export interface SourceOpening {
  readonly signal?: AbortSignal
  /** The operator has just chosen the mode. */
  readonly modeUpdate?: boolean
  /** What is being brought back: its sound goes on. */
  readonly retained?: AcquiredCapture
}

/** What was just opened, and by what it is known from now on. */
export interface OpenedSource extends Readonly<Pick<AcquiredCapture, 'captureId' | 'deckLinkId' | 'others'>> {
  readonly stream: MediaStream
  readonly windowIdentity?: WindowIdentity | null
}

export const captureKey = (material: Pick<Material, 'source' | 'settings'>): string =>
  `${captureSourceOf(material).captureId}:${textOf(material.settings['audioDeviceId'])}`

export const captureModeOf = ({ settings }: Pick<Material, 'settings'>): CaptureMode | null =>
  (settings['captureMode'] as CaptureMode | undefined) ?? null

/** What everybody shows of it. */
export const shownStream = ({ visualStream, stream }: AcquiredCapture): MediaStream | undefined => visualStream ?? stream

export const liveTrack = (stream: MediaStream | undefined): MediaStreamTrack | undefined =>
  stream?.getVideoTracks().find(({ readyState }) => readyState === 'live')

export const liveSounds = (stream: MediaStream | undefined): readonly MediaStreamTrack[] =>
  stream?.getAudioTracks().filter(({ readyState }) => readyState === 'live') ?? []

/** Whether the operator has chosen a microphone for a camera. */
export const hasOwnSound = ({ source, settings }: Pick<Material, 'source' | 'settings'>): boolean =>
  captureSourceOf({ source }).captureKind === 'device' && Boolean(settings['audioDeviceId'] || settings['audioGroupId'])

/** A camera goes on without a microphone that is away, and takes it back when it comes. */
export const lacksSound = (material: Pick<Material, 'source' | 'settings'>, capture: AcquiredCapture): boolean =>
  isLive(capture) && hasOwnSound(material) && liveSounds(capture.stream).length === 0

export const isLive = (capture: AcquiredCapture): boolean => !capture.unavailable && liveTrack(capture.stream) !== undefined

/** Calls back when a video track of the stream ends by itself. */
export function watchVideoEnd(stream: MediaStream | undefined, ended: () => void): () => void {
  const tracks = stream?.getVideoTracks() ?? []
  for (const track of tracks) track.addEventListener('ended', ended)
  return () => {
    for (const track of tracks) track.removeEventListener('ended', ended)
  }
}

export function stopCapture(capture: AcquiredCapture): void {
  capture.recovery?.dispose()
  capture.videoContinuity?.dispose()
  capture.offer?.end()
  stopTracks(capture.stream)
}
