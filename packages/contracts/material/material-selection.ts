import { AUDIO_EXTENSIONS, fileExtension, IMAGE_EXTENSIONS, VIDEO_EXTENSIONS } from './file-extensions.ts'

/** Kinds of material that come from a file or a folder. */
export type MaterialFileKind = 'image' | 'pdf' | 'presentation' | 'video' | 'audio' | 'image-folder'

/** One path that the operator chose, and what it is, or why it is nothing the studio can take. */
export type MaterialSelection =
  | { readonly location: string; readonly kind: MaterialFileKind; readonly error?: undefined }
  | { readonly location: string; readonly kind?: undefined; readonly error: { readonly code: string; readonly message: string } }

/** A drop or a dialog with more entries is refused as a whole. */
export const MAX_MATERIAL_SELECTIONS = 1000

const KINDS: ReadonlyMap<string, MaterialFileKind> = new Map<string, MaterialFileKind>([
  ...IMAGE_EXTENSIONS.map((extension) => [extension, 'image'] as const),
  ['pdf', 'pdf'],
  ['pptx', 'presentation'],
  ['ppt', 'presentation'],
  ...VIDEO_EXTENSIONS.map((extension) => [extension, 'video'] as const),
  ...AUDIO_EXTENSIONS.map((extension) => [extension, 'audio'] as const),
])

export const materialKindOfFile = (path: string): MaterialFileKind | undefined => KINDS.get(fileExtension(path))
