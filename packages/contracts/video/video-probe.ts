/** What has to be done to a file's own pictures before they are shown. */
export interface PictureTraits {
  /** Degrees from 0 to below 360 by which they have to be turned. */
  readonly rotation: number
  /** Each of them holds two moments, in every other line. */
  readonly interlaced?: boolean
  /** Their light goes beyond that of usual displays. */
  readonly hdr?: boolean
  /** How transparent they are lies in pictures of its own, as in WebM. */
  readonly alphaApart?: boolean
}

/** What is known of a video file before it plays. */
export interface VideoProbe extends PictureTraits {
  readonly location: string
  /** Another one after each time that the file is saved anew; a copy of it has the same. */
  readonly version: string
  readonly codedWidth: number
  readonly codedHeight: number
  /** The displayed size: the coded one turned by `rotation`. */
  readonly width: number
  readonly height: number
  readonly frameCount: number | null
  /** What the file's own clock shows at its beginning, in seconds. All other times count from there. */
  readonly clockStart: number
  /** When its first picture comes, where its sound begins sooner. */
  readonly firstPicture: number
  /** When its sound is over; null when the file does not tell. */
  readonly soundEnd: number | null
  /** Numerator, slash, denominator. */
  readonly frameRate: string
  /** Seconds, 0 when the container does not tell. */
  readonly duration: number
  readonly hasAudio: boolean
}
