import { isOneOf, isRecord, ownField, textOf } from '../core/shape.ts'
import type { CaptureMode } from '../material/capture-mode.ts'
import type { Material } from '../project/project-document.ts'

export const CAPTURE_KINDS = ['screen', 'window', 'device', 'browser'] as const
export type CaptureKind = (typeof CAPTURE_KINDS)[number]
export const isCaptureKind = isOneOf(CAPTURE_KINDS)

/** By what a window is found again when its number has changed. */
export interface WindowIdentity {
  readonly bundleId: string
  readonly ownerName: string
  readonly title: string
  readonly pid: number
}

/** One thing that can be captured now, as the operator chooses it. */
export interface CaptureSourceEntry {
  readonly id: string
  readonly kind: CaptureKind
  readonly name: string
  readonly ownerName?: string
  readonly windowIdentity?: WindowIdentity
  readonly displayId?: string
  readonly deviceGroupId?: string
  readonly deviceLabel?: string
  readonly continuityCamera?: boolean
  readonly audioDeviceId?: string
  readonly audioGroupId?: string
  readonly thumbnailUrl?: string
  readonly iconUrl?: string
  readonly width?: number
  readonly height?: number
  readonly browserSlot?: number
  readonly browserUrl?: string
  readonly captureTopInset?: number
}

/** What a capture material shows. Written once, when it is added. */
export interface CaptureSource {
  readonly uri: string
  readonly captureId: string
  readonly captureKind: CaptureKind
  readonly ownerName: string
  readonly windowIdentity?: WindowIdentity
  readonly displayId: string
  readonly deviceGroupId: string
  readonly deviceLabel: string
  readonly continuityCamera: boolean
  readonly browserSlot: number
  readonly browserUrl: string
  readonly captureTopInset: number
}

/** A page of the web, and the browser that it was added with. */
export type BrowserPage = Pick<CaptureSource, 'browserSlot' | 'browserUrl'>

/** The settings of a capture that are not those of every picture. */
export interface CaptureSettings {
  readonly volume: number
  readonly muted: boolean
  readonly audioDeviceId: string
  readonly audioGroupId: string
  /** Null and absent leave the choice to the device. */
  readonly captureMode?: CaptureMode | null
}

export function readWindowIdentity(value: unknown): WindowIdentity | undefined {
  if (!isRecord(value)) return undefined
  const { bundleId, ownerName, title, pid } = value
  return { bundleId: textOf(bundleId), ownerName: textOf(ownerName), title: textOf(title), pid: Number(pid) || 0 }
}

/** A stored source; what an older project lacks is empty. */
export function captureSourceOf({ source }: Pick<Material, 'source'>): CaptureSource {
  const kind = ownField(source, 'captureKind')
  const identity = readWindowIdentity(ownField(source, 'windowIdentity'))
  return {
    uri: textOf(source.uri),
    captureId: textOf(ownField(source, 'captureId')),
    captureKind: isCaptureKind(kind) ? kind : 'screen',
    ownerName: textOf(ownField(source, 'ownerName')),
    ...(identity && { windowIdentity: identity }),
    displayId: textOf(ownField(source, 'displayId')),
    deviceGroupId: textOf(ownField(source, 'deviceGroupId')),
    deviceLabel: textOf(ownField(source, 'deviceLabel')),
    continuityCamera: ownField(source, 'continuityCamera') === true,
    browserSlot: Number(ownField(source, 'browserSlot')) || 0,
    browserUrl: textOf(ownField(source, 'browserUrl')),
    captureTopInset: Number(ownField(source, 'captureTopInset')) || 0,
  }
}

/**
 * Whether a material captures what the operator chooses. A browser shows one page after another, and both may begin at the same
 * address. A camera may have the id that another one had when it was added.
 */
export function capturesEntry(material: Pick<Material, 'source'>, entry: CaptureSourceEntry): boolean {
  const { captureKind, captureId, deviceLabel, browserSlot, browserUrl } = captureSourceOf(material)
  if (captureKind !== entry.kind) return false
  if (captureKind === 'browser') return browserSlot === entry.browserSlot && browserUrl === entry.browserUrl
  return captureId === entry.id && (!deviceLabel || !entry.deviceLabel || deviceLabel === entry.deviceLabel)
}
