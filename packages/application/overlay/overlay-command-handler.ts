import { codedError } from '#contracts/core/coded-error.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import { deepEqual } from '#contracts/core/deep-equal.ts'
import { isFilledText, isRecord, ownField, type PlainRecord } from '#contracts/core/shape.ts'
import { assertOverlayCommand } from '#contracts/overlay/overlay-command.ts'
import { normalizeOverlayDefinition } from '#contracts/overlay/overlay-definition.ts'
import { overlayFilePath } from '#contracts/overlay/overlay-file-path.ts'
import type { OverlayEvent } from '#contracts/overlay/overlay-event.ts'
import type { OverlayLayer, OverlayState } from '#contracts/overlay/overlay-state.ts'
import { overlayGroupLayers } from '#domain/overlay/overlay-group.ts'
import { definedOverlays, visibleOverlays } from '#domain/overlay/overlay-layers.ts'
import { createCommandExecutor } from '../core/command-executor.ts'
import type { OverlayCoordinator } from './overlay-coordinator.ts'

/** Whether an overlay is only kept in its slot, takes the place of one on air, or is about to be shown. */
export type OverlayPurpose = 'keep' | 'replace' | 'show'

/** Makes the files of an overlay ready and answers it with them. */
export type PrepareOverlay = (overlay: unknown, purpose: OverlayPurpose) => Promise<unknown>

export interface OverlayCommandHandlerOptions {
  readonly coordinator: Pick<OverlayCoordinator, 'handle' | 'snapshot'>
  readonly prepareAsset?: PrepareOverlay
}

/** The layers that a command is about to show, or shows anew. */
function shownBy(command: PlainRecord, state: OverlayState): readonly OverlayLayer[] {
  const { type, slot } = command
  if (type === 'overlay.slots.show.v1') {
    const group = assertOverlayCommand(command)
    return 'slots' in group ? overlayGroupLayers(state.slots, group.slots as readonly number[]) : []
  }
  if (type === 'overlay.restart-visible.v1') return visibleOverlays(state)
  if (type !== 'overlay.slot.show.v1' && type !== 'overlay.slot.restart.v1') return []
  return definedOverlays(state).filter((layer) => layer.slot === Number(slot))
}

/**
 * Prepares the files of overlays before the coordinator sees a command. That takes time, so it is proven afterwards that
 * the project and the slots are still what they were: nothing lands in a slot that the operator changed meanwhile.
 */
export function createOverlayCommandHandler({
  coordinator,
  prepareAsset = async (overlay) => overlay,
}: OverlayCommandHandlerOptions) {
  if (typeof coordinator?.handle !== 'function') throw new TypeError('OVERLAY_COORDINATOR_REQUIRED')
  const commands = createCommandExecutor()
  /** The slots that are being prepared for showing. Whoever is hidden meanwhile is taken out. */
  const awaited = new Set<Set<number>>()

  /** What is on air stays there until another clip can be played in its place. */
  function purposeOf(slot: unknown, overlay: unknown): OverlayPurpose {
    const present = coordinator.snapshot().slots[Number(slot) - 1]
    return present?.visible && overlayFilePath(present) !== overlayFilePath(overlay) ? 'replace' : 'keep'
  }

  /**
   * A collection may come from another machine, whose files are not here: such an overlay keeps its slot, and whoever shows it
   * hears what is missing. Its name is added to `unavailable`.
   */
  async function prepareKept(command: PlainRecord, unavailable: string[]): Promise<PlainRecord> {
    const { type, slots, slot, overlay } = command
    if (type === 'overlay.slot.put.v1' && isRecord(overlay))
      return { ...command, overlay: await prepareAsset({ ...overlay, slot }, purposeOf(slot, overlay)) }
    if (type !== 'overlay.collection.replace.v1' || !Array.isArray(slots)) return command
    const keep = (one: unknown) =>
      prepareAsset(one, 'keep').catch(() => {
        unavailable.push(normalizeOverlayDefinition(one).name)
        return one
      })
    return { ...command, slots: await Promise.all(slots.map(keep)) }
  }

  /** What preparing changed, by slot. */
  async function prepareShown(layers: readonly OverlayLayer[], session: number): Promise<ReadonlyMap<number, unknown>> {
    if (layers.length === 0) return new Map()
    const wanted = new Set(layers.map(({ slot }) => slot))
    awaited.add(wanted)
    const preparing = Promise.all(layers.map((layer) => prepareAsset(layer, 'show')))
    const prepared = await preparing.finally(() => awaited.delete(wanted))
    const now = coordinator.snapshot()
    if (now.sessionGeneration !== session)
      throw codedError('OVERLAY_PROJECT_REPLACED', 'Проект изменился во время подготовки оверлея.')
    if (!layers.every((layer) => wanted.has(layer.slot) && deepEqual(layer, now.slots[layer.slot - 1])))
      throw codedError('OVERLAY_DEFINITION_REPLACED', 'Оверлей изменился во время подготовки. Повторите включение.')
    return new Map(
      layers.flatMap((layer, index) => (deepEqual(layer, prepared[index]) ? [] : [[layer.slot, prepared[index]] as const])),
    )
  }

  function noticeHiding({ type, slot }: PlainRecord): void {
    for (const wanted of awaited) {
      if (type === 'overlay.hide-all.v1') wanted.clear()
      if (type === 'overlay.slot.hide.v1') wanted.delete(Number(slot))
    }
  }

  async function run(given: PlainRecord, session: number): Promise<OverlayEvent> {
    noticeHiding(given)
    const unavailable: string[] = []
    const command = await prepareKept(given, unavailable)
    const prepared = await prepareShown(shownBy(command, coordinator.snapshot()), session)
    if (command['type'] === 'overlay.slots.show.v1') return coordinator.handle(command, prepared)
    for (const [slot, overlay] of prepared) {
      const commandId = `${String(command['commandId'])}:asset:${slot}`
      coordinator.handle({ ...command, type: 'overlay.slot.put.v1', commandId, slot, overlay })
    }
    const event = coordinator.handle(command)
    return unavailable.length > 0 ? { ...event, unavailable } : event
  }

  return Object.freeze({
    /** Fails at once when the command is not whole or belongs to another project, everything else fails the promise. */
    handle(command: unknown): Promise<OverlayEvent> {
      const commandId = ownField(command, 'commandId')
      if (!isRecord(command) || !isFilledText(commandId) || !isFilledText(command['createdAt']))
        throw codedError('OVERLAY_COMMAND_ENVELOPE_INVALID', 'OVERLAY_COMMAND_ENVELOPE_INVALID')
      const session = coordinator.snapshot().sessionGeneration
      const { sessionGeneration = session, ...rest } = command
      if (sessionGeneration !== session) throw codedError('OVERLAY_PROJECT_REPLACED', 'Проект оверлея уже закрыт.')
      const own = { ...deepCopy(rest), commandId, sessionGeneration }
      return commands.run(own, () => run(own, session))
    },
  })
}

export type OverlayCommandHandler = ReturnType<typeof createOverlayCommandHandler>
