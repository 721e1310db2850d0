import { namedErrors } from '../core/named-errors.ts'
import { accept, isOneOf, isRecord } from '../core/shape.ts'

/** Where a prepared picture is laid out. */
export const PRESENTATION_SURFACE_IDS = Object.freeze({
  materialCard: 'material-card',
  studioPreview: 'studio-preview',
  studioProgram: 'studio-program',
  physicalOutput: 'physical-output',
  streamPreview: 'stream-preview',
  streamProgram: 'stream-program',
} as const)

/** The whole picture centred, the whole box filled, or both sides stretched. */
export const PRESENTATION_FIT_MODES = Object.freeze(['contain', 'cover', 'stretch'] as const)

export type PresentationSurfaceId = (typeof PRESENTATION_SURFACE_IDS)[keyof typeof PRESENTATION_SURFACE_IDS]
export type PresentationFitMode = (typeof PRESENTATION_FIT_MODES)[number]

/** In pixels. */
export interface PresentationViewport {
  readonly width: number
  readonly height: number
}

const refuse = namedErrors('PresentationSurfaceContractError')

const isSurfaceId = isOneOf(Object.values(PRESENTATION_SURFACE_IDS))
export const isFitMode = isOneOf(PRESENTATION_FIT_MODES)
const isLength = (value: unknown): value is number => Number.isFinite(value) && (value as number) > 0

export const validateSurfaceId = accept(isSurfaceId, (surfaceId) =>
  refuse('SURFACE_ID_INVALID', 'Неизвестная область отображения.', { surfaceId }),
)

export const validateFitMode = accept(isFitMode, (fit) =>
  refuse('SURFACE_FIT_INVALID', 'Неизвестный режим отображения.', { fit }),
)

export function validateViewport(viewport: unknown): PresentationViewport {
  if (isRecord(viewport)) {
    const { width, height } = viewport
    if (isLength(width) && isLength(height)) return Object.freeze({ width, height })
  }
  throw refuse('SURFACE_VIEWPORT_INVALID', 'Размер области отображения должен быть положительным.', { viewport })
}
