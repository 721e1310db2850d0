import { codedError } from '../core/coded-error.ts'
import { accept, isNumberFrom, isText, isWholeNumberFrom, ownField, shape, type ShapeOf } from '../core/shape.ts'

const refuse = () => codedError('CAPTURE_MODE_INVALID', 'Неверное разрешение или частота кадров захвата.')

const length = accept(isWholeNumberFrom(1, 8192), refuse)
const readMode = shape({ width: length, height: length, fps: accept(isNumberFrom(1, 60), refuse) })

/** The size and rate that the operator fixed for a camera. */
export type CaptureMode = ShapeOf<typeof readMode>

/** Null leaves the choice to the device. */
export function normalizeCaptureMode(mode: unknown): CaptureMode | null {
  return mode === null ? null : readMode(mode)
}

export function isDeckLinkCaptureSource(source: unknown): boolean {
  const captureId = ownField(source, 'captureId')
  const label = ownField(source, 'deviceLabel')
  return (
    (isText(captureId) && captureId.startsWith('decklink:')) ||
    (isText(label) && /\b(blackmagic|decklink|ultrastudio)\b/i.test(label))
  )
}

/** Cameras and USB capture cards take a mode; DeckLink cards follow the signal. */
export function supportsManualCaptureMode(source: unknown): boolean {
  return ownField(source, 'captureKind') === 'device' && !isDeckLinkCaptureSource(source)
}
