import { PLAIN_TRANSFORM } from '#contracts/material/picture-settings.ts'
import { isFilledText, ownField } from '#contracts/core/shape.ts'
import type { OutputTransform } from '#contracts/output/output-snapshot.ts'
import { normalizeOutputTransform } from '#contracts/output/output-transform.ts'

/** What the operator chose for the output of a direction. */
export interface OutputSettings extends OutputTransform {
  /** "current" leaves the choice to the studio. */
  readonly outputDisplayId: string
  /** Whether the operator's own Program shows the picture as the output places it. */
  readonly showCalibration: boolean
  readonly smoothVideo: boolean
  /** "default" for the system's choice; empty for none, which only a physical output can have. */
  readonly audioDeviceId: string
}

/** What a reset brings back to its default. */
export const PLAIN_GEOMETRY = PLAIN_TRANSFORM
export type OutputGeometryField = keyof typeof PLAIN_GEOMETRY

/** Any stored record becomes whole settings: what it does not say, or says wrongly, is the default. */
export function normalizeOutputSettings(stored: unknown): OutputSettings {
  const text = (key: keyof OutputSettings, otherwise: string) => {
    const value = ownField(stored, key)
    return isFilledText(value) ? value : otherwise
  }
  return Object.freeze({
    ...normalizeOutputTransform(stored),
    outputDisplayId: text('outputDisplayId', 'current'),
    showCalibration: ownField(stored, 'showCalibration') !== false,
    smoothVideo: ownField(stored, 'smoothVideo') !== false,
    audioDeviceId: text('audioDeviceId', 'default'),
  })
}
