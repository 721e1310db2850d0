/** What is known of a video file before it plays. */
export interface VideoProbe {
  readonly location: string
  readonly codedWidth: number
  readonly codedHeight: number
  /** The displayed size: the coded one turned by `rotation`. */
  readonly width: number
  readonly height: number
  /** Degrees from 0 to below 360. */
  readonly rotation: number
  /** Each of its pictures holds two moments, in every other line. */
  readonly interlaced?: boolean
  /** Its light goes beyond that of usual displays. */
  readonly hdr?: boolean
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
