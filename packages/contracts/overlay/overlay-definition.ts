import { isColour } from '../core/colour.ts'
import { isOneOf, isText, isWritten, ownField } from '../core/shape.ts'
import { toNumber } from '../core/to-number.ts'
import { toText } from '../core/to-text.ts'

export const OVERLAY_SLOT_COUNT = 8
export const OVERLAY_KINDS = Object.freeze(['text', 'image', 'lower-third', 'video', 'capture'] as const)
export const OVERLAY_EFFECTS = Object.freeze(['none', 'fade', 'slide-horizontal', 'slide-vertical', 'float', 'wander'] as const)
export const OVERLAY_FITS = Object.freeze(['contain', 'cover', 'fill'] as const)

export type OverlayKind = (typeof OVERLAY_KINDS)[number]

/** A capture of the open project. */
export interface CaptureOverlaySource {
  readonly materialId: string
}

/** A picture or video file. */
export interface FileOverlaySource {
  readonly uri: string
  readonly lastKnownPath?: string
  /** SHA-256 of the studio's own copy of a picture. */
  readonly assetId?: string
  readonly assetExtension?: string
}

/** What is known before the fields are read, because their defaults depend on it. */
interface Place {
  readonly slot: number
  readonly kind: OverlayKind
}

type ReadField = (value: unknown, place: Place) => unknown

const DAY = 86_400
const MAX_TEXT_LENGTH = 10_000
const MAX_TEXT_LINES = 50
const ASSET_EXTENSIONS = ['.png', '.jpg', '.webp', '.gif'] as const

/**
 * The fields of an overlay in their stored order, each with what it makes of any stored value. The type comes from here.
 * Boxes are in percent of the picture they lie on, x and y name the centre.
 */
const FIELDS = {
  id: (_, { slot }) => `overlay-slot-${slot}`,
  slot: (_, { slot }) => slot,
  kind: (_, { kind }) => kind,
  name: (value, { slot }) => filledText(value, `Оверлей ${slot}`).slice(0, 512),
  locked: isTrue,
  loop: isTrue,
  trimStart: within(0, DAY, 0),
  trimEnd: (value): number | null => (value === null || value === undefined ? null : clamp(value, 0, DAY, 0)),
  duration: within(0, DAY, 0),
  hasAudio: (value, { kind }) => kind !== 'capture' && value === true,
  muted: (value, { kind }) => kind === 'capture' || value === true,
  volume: within(0, 100, 100),
  /** Kept as stored; null when there are none. Whoever mixes sound reads them with `materialAudioRoutes`. */
  audioRoutes: (value, { kind }): unknown => (kind === 'capture' || value === undefined ? null : structuredClone(value)),
  exclusiveGroup: (value, { kind }) => {
    if (kind !== 'video') return ''
    return value === null || value === undefined ? 'video-stoppers' : toText(value).slice(0, 80)
  },
  startedAt: within(0, Number.MAX_SAFE_INTEGER, 0),
  text: (value, { kind }) => boundedText(value, kind === 'text' ? 'Текст' : ''),
  subtitle: (value) => boundedText(value, ''),
  source: (value, place) => (place.kind === 'capture' ? captureSource(value) : fileSource(value, place.slot)),
  sourceUrl: (value, { kind }) => (kind === 'capture' ? '' : toText(value)),
  x: within(0, 100, 50, { capture: 78 }),
  y: within(0, 100, 50, { capture: 78 }),
  width: within(1, 100, 56, { capture: 36, image: 100, video: 100 }),
  height: within(1, 100, 20, { capture: 36, image: 100, video: 100 }),
  scale: within(10, 300, 100),
  cropTop: within(0, 100, 0),
  cropRight: within(0, 100, 0),
  cropBottom: within(0, 100, 0),
  cropLeft: within(0, 100, 0),
  rotate: within(0, 360, 0),
  flipX: isTrue,
  flipY: isTrue,
  opacity: within(0, 100, 100),
  color: colour('#ffffff'),
  background: colour('#231b38'),
  backgroundOpacity: within(0, 100, 0, { 'lower-third': 90 }),
  /** Pixels on a picture 1920 pixels wide. */
  fontSize: within(12, 160, 48, { 'lower-third': 42 }),
  fontFamily: (value) => filledText(value, '-apple-system').slice(0, 256),
  fontWeight: oneOf(['bold', 'normal']),
  italic: isTrue,
  underline: isTrue,
  lineHeight: within(70, 220, 110),
  textAlign: oneOf(['center', 'left', 'right']),
  imageFit: oneOf(OVERLAY_FITS),
  borderRadius: within(0, 50, 0),
  effect: oneOf(OVERLAY_EFFECTS),
  effectDuration: within(0.5, 30, 5),
  effectIteration: oneOf(['loop', 'once']),
  effectDirection: oneOf(['normal', 'reverse', 'alternate']),
  transitionDuration: within(0, 3, 0.35),
} satisfies Record<string, ReadField>

export type OverlayDefinition = { readonly [Field in keyof typeof FIELDS]: ReturnType<(typeof FIELDS)[Field]> }

/** Makes a complete overlay of whatever was stored or sent. Refuses nothing: what can't be used takes its default. */
export function normalizeOverlayDefinition(stored?: unknown, slot = ownField(stored, 'slot')): OverlayDefinition {
  const place: Place = {
    slot: Math.trunc(clamp(slot, 1, OVERLAY_SLOT_COUNT, 1)),
    kind: oneOf(OVERLAY_KINDS)(ownField(stored, 'kind')),
  }
  const fields = Object.entries<ReadField>(FIELDS).map(([key, read]) => [key, read(ownField(stored, key), place)])
  return Object.freeze(Object.fromEntries(fields) as OverlayDefinition)
}

/** Whether an overlay, or a material, shows a picture of its own in a box. */
export function isVisualOverlay(value: unknown): boolean {
  const kind = ownField(value, 'kind') ?? ownField(value, 'type')
  return kind === 'image' || kind === 'video' || kind === 'capture'
}

function isTrue(value: unknown): boolean {
  return value === true
}

function clamp(value: unknown, min: number, max: number, fallback: number): number {
  const number = typeof value === 'boolean' ? Number(value) : toNumber(value)
  return Number.isFinite(number) ? Math.min(max, Math.max(min, number)) : fallback
}

function within(min: number, max: number, fallback: number, byKind: Partial<Record<OverlayKind, number>> = {}) {
  return (value: unknown, { kind }: Place): number => clamp(value, min, max, byKind[kind] ?? fallback)
}

/** One of the values; the first of them for anything else. */
function oneOf<const Value>(values: readonly [Value, ...Value[]]) {
  const isKnown = isOneOf(values)
  return (value: unknown): Value => (isKnown(value) ? value : values[0])
}

function colour(fallback: string) {
  return (value: unknown): string => (isColour(value) ? value : fallback)
}

function filledText(value: unknown, fallback: string): string {
  return toText(value) || fallback
}

function boundedText(value: unknown, fallback: string): string {
  const lines = filledText(value, fallback).slice(0, MAX_TEXT_LENGTH).split(/\r?\n/)
  return lines.slice(0, MAX_TEXT_LINES).join('\n')
}

function captureSource(stored: unknown): CaptureOverlaySource | null {
  const materialId = ownField(stored, 'materialId')
  return isWritten(materialId) ? Object.freeze({ materialId }) : null
}

function fileSource(stored: unknown, slot: number): FileOverlaySource | null {
  const path = isText(stored) ? stored : toText(ownField(stored, 'lastKnownPath'))
  const uri = toText(ownField(stored, 'uri'))
  const assetId = ownField(stored, 'assetId')
  if (path === '' && !uri.startsWith('project-file:')) return null
  return Object.freeze({
    uri: /^(external|project)-file:/.test(uri) ? uri : `external-file:overlay-slot-${slot}`,
    ...(path !== '' && { lastKnownPath: path }),
    ...(isText(assetId) &&
      /^[0-9a-f]{64}$/.test(assetId) && {
        assetId,
        assetExtension: oneOf(ASSET_EXTENSIONS)(ownField(stored, 'assetExtension')),
      }),
  })
}
