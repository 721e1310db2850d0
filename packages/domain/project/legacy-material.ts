import { codedError } from '#contracts/core/coded-error.ts'
import { isFilledText, isOneOf, ownField, type PlainRecord } from '#contracts/core/shape.ts'
import { toText } from '#contracts/core/to-text.ts'
import { fileExtension } from '#contracts/material/file-extensions.ts'
import type { Material, ProjectFileSource } from '#contracts/project/project-document.ts'

const isFileKind = isOneOf(['image', 'image-folder', 'pdf', 'video', 'audio', 'presentation'])
const isFit = isOneOf(['contain', 'cover', 'stretch'])

/** Where a material of the previous generation could stand; it had one position for all of them. */
const SURFACES = ['preview', 'program', 'stream-preview', 'stream-program'] as const

/** The value as a number: null, false and the empty text count as 0. What is no number gives the fallback. */
export function numberOr(value: unknown, fallback: number): number {
  const number = Number(value)
  return Number.isFinite(number) ? number : fallback
}

export const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : [])

/** Live captures belonged to the session and are not taken over. */
export const isLegacyCapture = (legacy: unknown): boolean =>
  ownField(legacy, 'type') === 'capture' || ownField(legacy, 'kind') === 'capture'

/** A file of the previous generation as a material of today, under its new id. */
export function convertLegacyMaterial(legacy: unknown, id: string): Material {
  const field = (key: string) => ownField(legacy, key)
  const kind = kindOf(legacy)
  const source = sourceOf(legacy, kind, id)
  return {
    id,
    kind,
    name: toText(field('name')) || (source.lastKnownPath.split(/[\\/]/).findLast((segment) => segment !== '') ?? ''),
    source,
    settings: settingsOf(legacy, kind),
    positions: Object.fromEntries(SURFACES.map((surface) => [surface, positionOf(legacy, kind)])),
    ...(kind === 'presentation' && {
      metadata: { route: 'powerpoint-capture', slideCount: slideCountOf(legacy), preparationRequired: true },
    }),
  }
}

function kindOf(legacy: unknown) {
  const stated = ownField(legacy, 'type') || ownField(legacy, 'kind')
  const kind = playlistItems(legacy).length > 0 ? 'image-folder' : stated === 'document' ? documentKind(legacy) : stated
  if (isFileKind(kind)) return kind
  throw codedError(
    'LEGACY_MATERIAL_KIND_UNSUPPORTED',
    kind ? `Неизвестный вид материала: ${toText(kind)}.` : 'Неизвестный вид материала: не указан.',
  )
}

type FileKind = ReturnType<typeof kindOf>

function documentKind(legacy: unknown): string {
  const extension = fileExtension(toText(ownField(legacy, 'path') || ownField(legacy, 'name')))
  if (extension === 'pptx' || extension === 'ppt') return 'presentation'
  return extension === 'pdf' ? 'pdf' : 'document'
}

const playlistItems = (legacy: unknown) => listOf(ownField(ownField(legacy, 'imagePlaylist'), 'items'))

function sourceOf(legacy: unknown, kind: FileKind, id: string): ProjectFileSource & { readonly lastKnownPath: string } {
  const uri = `external-file:${id}`
  const field = (key: string) => ownField(legacy, key)
  if (kind !== 'image-folder') return { uri, lastKnownPath: pathOf(field('path') || field('file') || field('url')) }
  const itemPaths = playlistItems(legacy).map((item) => pathOf(ownField(item, 'path')))
  const folder = ownField(field('imagePlaylist'), 'folderPath') || field('folderPath')
  return { uri, lastKnownPath: folder ? pathOf(folder) : commonFolder(itemPaths), itemPaths }
}

function pathOf(value: unknown): string {
  if (!isFilledText(value)) throw missingSource()
  if (!value.startsWith('file:')) return value
  try {
    return decodeURIComponent(new URL(value).pathname)
  } catch (error) {
    throw missingSource(error)
  }
}

const missingSource = (cause?: unknown) =>
  codedError('LEGACY_MATERIAL_SOURCE_MISSING', 'У материала нет сохранённого пути к файлу.', { cause })

/** The deepest folder that holds every picture. */
function commonFolder([first, ...others]: readonly string[]): string {
  if (first === undefined) throw missingSource()
  const above = (path: string) => path.slice(0, path.lastIndexOf('/'))
  let folder = above(first)
  while (folder !== '' && !others.every((path) => path.startsWith(`${folder}/`))) folder = above(folder)
  return folder || '/'
}

function settingsOf(legacy: unknown, kind: FileKind): PlainRecord {
  const field = (key: string) => ownField(legacy, key)
  const transform = (key: string) => ownField(field('transform'), key)
  const transformed = (fallback: number, ...keys: string[]) =>
    Object.fromEntries(keys.map((key) => [key, numberOr(transform(key), fallback)]))
  const fit = transform('fit') || field('fitMode')
  const routes = field('audioRoutes')
  return {
    fit: isFit(fit) ? fit : 'contain',
    background: transform('background') || '#000000',
    ...transformed(100, 'scale', 'stretchX', 'stretchY'),
    ...transformed(0, 'offsetX', 'offsetY', 'rotate', 'cropTop', 'cropRight', 'cropBottom', 'cropLeft'),
    autoplay: field('autoplay') === undefined ? kind !== 'pdf' && kind !== 'image-folder' : field('autoplay') !== false,
    loop: Boolean(field('looped')),
    muted: Boolean(field('muted')),
    volume: numberOr(field('volume'), 100),
    audioRoutes: Object.fromEntries(
      ['air', 'monitor', 'record', 'stream'].map((route) => [route, ownField(routes, route) !== false]),
    ),
    ...(kind === 'image-folder' && slideShowOf(field('imagePlaylist'))),
    ...((kind === 'pdf' || kind === 'presentation') && slideShowOf(field('pdfPlayback') ?? ownField(field('pdf'), 'playback'))),
    ...(kind === 'video' && trimOf(legacy)),
    ...(kind === 'pdf' && {
      pageCount: Math.max(1, numberOr(ownField(field('pdf'), 'numPages') ?? field('totalPages'), 1)),
    }),
  }
}

function slideShowOf(show: unknown): PlainRecord {
  return {
    intervalMs: numberOr(ownField(show, 'intervalMs'), numberOr(ownField(show, 'intervalSeconds'), 5) * 1000),
    shuffle: Boolean(ownField(show, 'shuffle')),
    transitionType: ownField(show, 'transitionType') || 'cut',
    transitionDurationMs: numberOr(ownField(show, 'transitionDurationMs'), 500),
  }
}

function trimOf(legacy: unknown): PlainRecord {
  const range = ownField(legacy, 'playbackRange')
  const end = Number(ownField(range, 'out') ?? NaN)
  return {
    pingPong: ownField(legacy, 'playbackMode') === 'pingpong',
    trimStart: Math.max(0, numberOr(ownField(range, 'in'), 0)),
    trimEnd: Number.isFinite(end) ? end : null,
  }
}

function positionOf(legacy: unknown, kind: FileKind): number {
  if (kind === 'pdf') return Math.max(1, numberOr(ownField(legacy, 'page'), 1))
  if (kind === 'presentation') return Math.max(1, numberOr(ownField(legacy, 'slide'), 1))
  if (kind === 'image-folder') return Math.max(1, numberOr(ownField(ownField(legacy, 'imagePlaylist'), 'currentIndex'), 0) + 1)
  return Math.max(0, numberOr(ownField(legacy, 'currentTime'), 0))
}

function slideCountOf(legacy: unknown): number {
  const presentation = ownField(legacy, 'presentation')
  const slides = ownField(presentation, 'slides')
  const count = ownField(presentation, 'slideCount') ?? (Array.isArray(slides) ? slides.length : ownField(legacy, 'totalPages'))
  return Math.max(1, numberOr(count, 1))
}
