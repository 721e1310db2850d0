import { DEFAULT_PICTURE_SETTINGS } from '../material/picture-settings.ts'

/** What a film's material remembers, next to how its picture lies. */
export interface VideoSettings {
  readonly autoplay: boolean
  readonly restartOnShow: boolean
  readonly pauseOnHide: boolean
  readonly loop: boolean
  /** Forward and backward without end, and without sound. */
  readonly pingPong: boolean
  /** Seconds of the file; null is its end. */
  readonly trimStart: number
  readonly trimEnd: number | null
  readonly muted: boolean
  readonly volume: number
  readonly [field: string]: unknown
}

export const DEFAULT_VIDEO_SETTINGS: VideoSettings = Object.freeze({
  autoplay: true,
  restartOnShow: false,
  pauseOnHide: true,
  ...DEFAULT_PICTURE_SETTINGS,
  loop: false,
  pingPong: false,
  trimStart: 0,
  trimEnd: null,
  muted: false,
  volume: 100,
})

/** Projects of other versions may lack any of them. */
export const videoSettingsOf = (settings: Readonly<Record<string, unknown>> | undefined): VideoSettings => ({
  ...DEFAULT_VIDEO_SETTINGS,
  ...settings,
})
