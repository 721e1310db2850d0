import { codedError } from '../core/coded-error.ts'
import { isKeyOf, type CommandsOf, type CommandTable } from '../core/command-table.ts'
import { accept, areDistinct, isBoolean, isOneOf, isRecord, ownField, shape, type Read } from '../core/shape.ts'
import { toNumber } from '../core/to-number.ts'
import { normalizeOverlayDefinition, OVERLAY_FITS, OVERLAY_SLOT_COUNT, type OverlayDefinition } from './overlay-definition.ts'

const NUMBERS = [
  'x',
  'y',
  'width',
  'height',
  'scale',
  'opacity',
  'fontSize',
  'backgroundOpacity',
  'borderRadius',
  'lineHeight',
  'effectDuration',
  'transitionDuration',
  'cropTop',
  'cropRight',
  'cropBottom',
  'cropLeft',
  'rotate',
] as const satisfies readonly (keyof OverlayDefinition)[]

/** What the operator may change for the moment while he edits. */
export type OverlayPreviewPatch = Partial<Pick<OverlayDefinition, (typeof NUMBERS)[number] | 'imageFit' | 'flipX' | 'flipY'>>

const PREVIEW_FIELDS: Readonly<Record<string, (value: unknown) => boolean>> = {
  ...Object.fromEntries(NUMBERS.map((key) => [key, Number.isFinite])),
  imageFit: isOneOf(OVERLAY_FITS),
  flipX: isBoolean,
  flipY: isBoolean,
}
const isPreviewField = isKeyOf(PREVIEW_FIELDS)

/** Most refusals of this contract carry nothing but a code, as their message. */
const refuse = (code: string) => () => new Error(code)

const isSlot = isOneOf(Array.from({ length: OVERLAY_SLOT_COUNT }, (_, index) => index + 1))
const isShortList = (value: unknown): value is readonly unknown[] => Array.isArray(value) && value.length <= OVERLAY_SLOT_COUNT
const areDifferentSlots = (values: readonly unknown[]): values is readonly number[] =>
  areDistinct(values) && [...values].every(isSlot)

/** A list of stored overlays, each with a slot of its own. */
export const isOverlayCollection = (value: unknown): value is readonly unknown[] =>
  isShortList(value) && areDifferentSlots(value.map((overlay) => ownField(overlay, 'slot')))

const readSlot: Read<number> = (value) => accept(isSlot, refuse('OVERLAY_SLOT_INVALID'))(toNumber(value))

const readSlotGroup = accept(
  (value): value is readonly number[] => isShortList(value) && value.length > 0 && areDifferentSlots(value),
  refuse('OVERLAY_GROUP_SLOTS_INVALID'),
)

/** Any stored overlay will do, except a capture that does not say what it shows. */
const readOverlay: Read<unknown> = (overlay) => {
  const { kind, source } = normalizeOverlayDefinition(overlay)
  if (kind === 'capture' && source === null)
    throw codedError('OVERLAY_CAPTURE_SOURCE_REQUIRED', 'Нужно выбрать источник захвата для оверлея.')
  return overlay
}

const readCollection: Read<readonly unknown[]> = (value) =>
  accept(isOverlayCollection, refuse('OVERLAY_COLLECTION_INVALID'))(value).map(readOverlay)

const readPreviewPatch = accept(
  (value): value is OverlayPreviewPatch =>
    isRecord(value) && Object.entries(value).every(([key, field]) => isPreviewField(key) && PREVIEW_FIELDS[key]?.(field)),
  refuse('OVERLAY_PREVIEW_PATCH_INVALID'),
)

const oneSlot = shape({ slot: readSlot })
const nothing = shape({})

const COMMANDS = {
  'overlay.collection.replace.v1': shape({ slots: readCollection }),
  'overlay.slot.put.v1': shape({ slot: readSlot, overlay: readOverlay }),
  'overlay.slot.preview.v1': shape({ slot: readSlot, patch: readPreviewPatch }),
  'overlay.slot.preview.cancel.v1': oneSlot,
  'overlay.slot.remove.v1': oneSlot,
  'overlay.slot.show.v1': oneSlot,
  'overlay.slots.show.v1': shape({ slots: readSlotGroup }),
  'overlay.slot.hide.v1': oneSlot,
  'overlay.slot.duplicate.v1': oneSlot,
  'overlay.slot.restart.v1': oneSlot,
  'overlay.hide-all.v1': nothing,
  'overlay.restart-visible.v1': nothing,
} satisfies CommandTable
const isOverlayCommandType = isKeyOf(COMMANDS)

export type OverlayCommand = CommandsOf<typeof COMMANDS> & {
  readonly commandId?: string
  readonly createdAt?: string
  /** The open project that the command was meant for. */
  readonly sessionGeneration?: number
}

/** Answers the command, with its slot as a number where it names one, or refuses what cannot be carried out. */
export function assertOverlayCommand(command: unknown): OverlayCommand {
  if (!isRecord(command)) throw new Error('OVERLAY_COMMAND_REQUIRED')
  const { type } = command
  if (!isOverlayCommandType(type)) throw new Error('OVERLAY_COMMAND_UNSUPPORTED')
  const fields = COMMANDS[type](command)
  return ('slot' in fields ? { ...command, slot: fields.slot } : command) as OverlayCommand
}
