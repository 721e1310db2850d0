import { fileNameOf } from './file-names.ts'

/** Endings of the files that the studio takes, without the dot, in lower case. */
export const PROJECT_EXTENSION = 'lyrstudio2'
/** Projects of the previous generation: they are read and never written. */
export const PREVIOUS_PROJECT_EXTENSION = 'lyrstudio'

export const VIDEO_EXTENSIONS = Object.freeze([
  'mp4',
  'mov',
  'm4v',
  'webm',
  'mkv',
  'avi',
  'mpg',
  'mpeg',
  'mts',
  'm2ts',
  'ts',
  'wmv',
  'flv',
  'ogv',
] as const)

export const IMAGE_EXTENSIONS = Object.freeze(['png', 'jpg', 'jpeg', 'webp', 'gif', 'bmp', 'heic', 'heif'] as const)

export const OVERLAY_IMAGE_EXTENSIONS = Object.freeze(['png', 'jpg', 'jpeg', 'webp'] as const)

export const AUDIO_EXTENSIONS = Object.freeze(['mp3', 'wav', 'flac', 'm4a', 'aac', 'ogg', 'opus', 'aif', 'aiff'] as const)

export const MATERIAL_EXTENSIONS = Object.freeze([
  'pptx',
  'ppt',
  'pdf',
  ...IMAGE_EXTENSIONS,
  ...VIDEO_EXTENSIONS,
  ...AUDIO_EXTENSIONS,
] as const)

/** The ending of a path without its dot, in lower case; empty when there is none. */
export function fileExtension(path: string): string {
  const name = fileNameOf(path)
  const dot = name.lastIndexOf('.')
  return dot > 0 ? name.slice(dot + 1).toLowerCase() : ''
}
