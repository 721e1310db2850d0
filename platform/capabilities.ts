/**
 * What this machine really delivers. A capability is true only when the real thing works; the studio asks this
 * record wherever its behaviour differs, never the name of the operating system.
 */
export interface Capabilities {
  /** Pictures travel and are mixed natively: program compositors, native views, video decoders, stream views. */
  readonly nativeFrames: boolean
  readonly hardwareAudioInputs: boolean
  readonly applicationAudio: boolean
  readonly mixerClock: boolean
  readonly deckLink: boolean
  readonly hevc: boolean
  readonly imageThumbnailer: boolean
  readonly powerPoint: boolean
  readonly permissionStatus: boolean
  readonly hiddenTitleBar: boolean
  readonly volumeWatch: boolean
  /** Whole screens can be captured. Some desktops keep them, and the windows of most programs, to themselves. */
  readonly screenCapture: boolean
}

export const NO_CAPABILITIES: Capabilities = Object.freeze({
  nativeFrames: false,
  hardwareAudioInputs: false,
  applicationAudio: false,
  mixerClock: false,
  deckLink: false,
  hevc: false,
  imageThumbnailer: false,
  powerPoint: false,
  permissionStatus: false,
  hiddenTitleBar: false,
  volumeWatch: false,
  screenCapture: false,
})
