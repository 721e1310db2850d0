/*
 * Owns the sampler's set, runs the commands that change it and plays pads and previews into the
 * mixer. A command is validated and copied, then `schedule` decides at once what it waits for; the
 * work runs when its turn comes and ends by publishing an event with the new state. The set is one
 * variable, replaced rather than changed in place. Open files are held apart from it, so a slot
 * can exist without one until it is first pressed. Closing bars new work, waits for what is
 * running and then releases the files.
 */
import { validateSamplerSet } from '#contracts/bundle/sampler-set.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import { isFilledText, isOneOf, isWritten, ownEntry, ownField, type PlainRecord } from '#contracts/core/shape.ts'
import { unchangeableValue } from '#contracts/core/unchangeable.ts'
import {
  SAMPLER_COMMAND_TYPES as TYPES,
  validateSamplerCommand,
  type SamplerCommand,
} from '#contracts/sampler/sampler-command.ts'
import { SAMPLER_MODES, type SamplerSet, type SamplerSlot } from '#contracts/sampler/sampler-set.ts'
import { loadSamplerSet } from '#domain/sampler/load-sampler-set.ts'
import { editedSlot, missingSlot, padColor, padName } from '#domain/sampler/pad-slots.ts'
import {
  bankNamed,
  findSlot,
  padsOf,
  slotOf,
  trackOf,
  withBank,
  withBanksInOrder,
  withNewBank,
  withSlot,
  type Pad,
} from '#domain/sampler/sampler-banks.ts'
import type { AudioGraphPort, DecodedSound, MediaPathResolverPort, PadDecoderPort } from '#ports/audio/audio-decoder.ts'
import { assertAudioDecoderPort, assertMediaPathResolverPort, assertPlayerAudioGraphPort } from '#ports/core/port-checks.ts'
import { createCommandExecutor } from '../core/command-executor.ts'
import { createOnce } from '../core/once.ts'
import { createPublisher } from '../core/publisher.ts'
import { createPadSounds } from './pad-sounds.ts'
import { createSamplerAudition } from './sampler-audition.ts'
import { createSamplerBus } from './sampler-bus.ts'
import type { SamplerEvent, SamplerNews } from './sampler-event.ts'
import { createPadPressOrder } from './pad-press-order.ts'

export interface SamplerServiceOptions<Sound extends DecodedSound> {
  readonly decoder: PadDecoderPort<Sound>
  readonly audioGraph: AudioGraphPort
  readonly pathResolver: MediaPathResolverPort
  readonly idFactory: () => string
  readonly now: () => string
  readonly slotCount?: number
  /** A stored set. */
  readonly initialState?: unknown
}

type Command<Type extends SamplerCommand['type']> = Extract<SamplerCommand, { readonly type: Type }>
type PadCommand = Extract<SamplerCommand, { readonly slotId: string }>

/** Commands that say what a pad is to do from now on. */
const INTENTS: readonly string[] = [TYPES.trigger, TYPES.stop, TYPES.slotClear, TYPES.assign]

/**
 * Made anew for each failure, so the stack shows where it arose.
 */
const missingFile = () => codedError('SAMPLER_SLOT_MISSING', 'Файл сэмпла не найден.')

/** Stings and applause on pads, in banks. Owns the sampler's set and plays the pads into the mixer. */
export function createSamplerService<Sound extends DecodedSound>(options: SamplerServiceOptions<Sound>) {
  const { idFactory, now, slotCount = 64, initialState } = options
  const decoder = assertAudioDecoderPort(options.decoder)
  const audioGraph = assertPlayerAudioGraphPort(options.audioGraph)
  const pathResolver = assertMediaPathResolverPort(options.pathResolver)
  const executor = createCommandExecutor()
  const order = createPadPressOrder()
  const events = createPublisher<SamplerEvent>()
  // Other commands may replace it during any await. Code that goes on after one has to read it
  // again and not write back an older copy.
  let set = loadSamplerSet(initialState, slotCount)
  let disposed = false

  function assertOpen(): void {
    if (disposed) throw codedError('SAMPLER_DISPOSED', 'Сэмплер закрыт.')
  }

  function publish(news: SamplerNews): SamplerEvent {
    // The count rises before the state is taken: at revision 4, the event carries 5.
    set = { ...set, revision: set.revision + 1 }
    const event = { ...news, state: unchangeableValue(set) }
    events.publish(event)
    return event
  }

  const bus = createSamplerBus({ audioGraph, idFactory, now })
  // The volume is read when this first runs, not here, so a level set before then is the one sent.
  const initialize = createOnce(() => bus.setVolume(set.volume)).run
  const sounds = createPadSounds({ decoder, bus, publish, assertOpen })
  const audition = createSamplerAudition({
    decoder,
    bus,
    publish,
    initialize,
    assertOpen,
    async slotOf(pad) {
      // Looked up when the preview's turn comes, so edits made while it waited count.
      const slot = slotOf(set, pad)
      if (!(await pathResolver.exists(slot.location))) throw missingFile()
      return slot
    },
  })

  function putSlot(pad: Pad, slot: SamplerSlot | undefined): void {
    set = withSlot(set, pad, slot)
  }

  function setStatus(pad: Pad, status: SamplerSlot['status']): void {
    const slot = findSlot(set, pad)
    // An empty pad stays empty; a status alone makes no slot.
    if (slot) putSlot(pad, { ...slot, status })
  }

  const allPads = () => set.banks.flatMap(padsOf)

  /* ------------------------------------------------------------ pads */

  /** Nothing for a pad whose file isn't open. */
  async function silence(pad: Pad): Promise<void> {
    const sound = sounds.of(pad)
    if (!sound) return
    await decoder.stop(sound)
    // Set after the stop has succeeded: if it fails, the pad is still shown as playing.
    setStatus(pad, 'ready')
  }

  async function clearSlot(pad: Pad): Promise<void> {
    if (sounds.of(pad)) {
      await silence(pad)
      await sounds.close(pad)
    }
    // Goes last. If closing fails, the slot stays in the set, and `dispose`, which walks the pads
    // of the set, can still find the open file.
    putSlot(pad, undefined)
  }

  async function assign(pad: Pad, command: Command<typeof TYPES.assign>): Promise<SamplerEvent> {
    const present = findSlot(set, pad)
    const location = await pathResolver.resolve(command.location)
    const [name, color, start, end] = ['name', 'color', 'start', 'end'].map((field) => ownField(command, field))
    const assignment = { location, name: padName(name), color: padColor(color), start, end }
    // The slot changes only after the new file is open and bound, so a failure leaves the old one
    // in the set. A missing file is refused where it would replace a slot, but is kept as missing
    // on an empty pad.
    if (await pathResolver.exists(location)) putSlot(pad, await sounds.prepare(pad, assignment))
    else if (present) throw codedError('SAMPLER_SLOT_MISSING', 'Файл замены не найден. Прежний сэмпл сохранён.')
    else putSlot(pad, missingSlot(pad.slotId, assignment))
    return publish({ type: 'sampler.slot.changed.v1', slotId: pad.slotId })
  }

  async function trigger(pad: Pad, isWanted: () => boolean): Promise<SamplerEvent> {
    const { slotId } = pad
    // A function and not a value, because the mode can change while the file is looked up or
    // opened; it is asked again just before acting.
    const endsIt = () => set.mode === 'toggle' && slotOf(set, pad).status === 'playing'
    // What plays can be silenced whatever has become of its file.
    if (!endsIt() && !(await pathResolver.exists(slotOf(set, pad).location))) {
      setStatus(pad, 'missing')
      throw missingFile()
    }
    // Needed where the file stayed open while it was missing from its place: it isn't prepared
    // again then, so nothing else would take the mark away.
    if (slotOf(set, pad).status === 'missing') setStatus(pad, 'ready')
    // Slots from a stored or restored set have no open file yet, so their first press opens it.
    if (!sounds.of(pad)) putSlot(pad, await sounds.prepare(pad, slotOf(set, pad)))
    // Asked after the opening, which is the long wait. A cancelled press leaves the file open for
    // the next one.
    if (!isWanted()) return publish({ type: 'sampler.trigger.cancelled.v1', slotId })
    if (endsIt()) await silence(pad)
    else {
      // Read anew, since opening may have moved the end to fit the file.
      await sounds.play(pad, slotOf(set, pad))
      setStatus(pad, 'playing')
    }
    return publish({ type: 'sampler.triggered.v1', slotId })
  }

  async function runPad(command: PadCommand, pad: Pad, isWanted: () => boolean): Promise<SamplerEvent> {
    assertOpen()
    // The bank was named when the command was queued; whether it is there is checked at its turn.
    bankNamed(set, pad.bankId)
    const { slotId } = pad
    switch (command.type) {
      case TYPES.assign:
        return assign(pad, command)
      case TYPES.trigger:
        // The mixer has to know the sampler's level before the first pad sounds.
        await initialize()
        return trigger(pad, isWanted)
      case TYPES.slotUpdate:
        // Touches the set alone: a pad that is playing keeps its range until it is pressed again.
        putSlot(pad, editedSlot(slotOf(set, pad), command.patch))
        break
      case TYPES.slotClear:
        // Clearing an empty pad closes nothing but is still reported as a change.
        if (findSlot(set, pad)) await clearSlot(pad)
        break
      default:
        await silence(pad)
        return publish({ type: 'sampler.state.changed.v1', slotId })
    }
    return publish({ type: 'sampler.slot.changed.v1', slotId })
  }

  async function stopAll(): Promise<SamplerEvent> {
    assertOpen()
    // The preview belongs to no slot, so walking the pads would miss it.
    await audition.end()
    await Promise.all(allPads().map(silence))
    return publish({ type: 'sampler.state.changed.v1' })
  }

  /* ------------------------------------------------------------ banks */

  async function clearBank(bankId: string): Promise<SamplerEvent> {
    assertOpen()
    // The pads are listed once, before the loop takes slots out of the set.
    for (const pad of padsOf(bankNamed(set, bankId))) await clearSlot(pad)
    return publish({ type: 'sampler.state.changed.v1' })
  }

  function newBankId(given: unknown): string {
    const id = isFilledText(given) ? given : idFactory()
    if (set.banks.some((bank) => bank.id === id)) throw codedError('SAMPLER_BANK_ID_CONFLICT', 'Банк уже существует.')
    return id
  }

  async function duplicateBank(command: Command<typeof TYPES.bankDuplicate>): Promise<void> {
    // The copy follows the bank as it is now; edits made while files are opening don't reach it.
    const source = bankNamed(set, command.bankId)
    const id = newBankId(ownField(command, 'newBankId'))
    const name = ownField(command, 'name')
    // Gathered outside the set, so a copy that fails halfway is never seen in it.
    const slots: Record<string, SamplerSlot> = {}
    try {
      for (const [slotId, slot] of Object.entries(source.slots)) {
        const isThere = await pathResolver.exists(slot.location)
        slots[slotId] = isThere ? await sounds.prepare({ bankId: id, slotId }, slot) : { ...slot, status: 'missing' }
      }
      assertOpen()
      // Bank commands don't wait for one another, so the id may have been taken or the sampler
      // closed while the files were opening.
      newBankId(id)
    } catch (error) {
      // Goes over the source's pads, including those not reached; for a pad without an open file
      // `discard` does nothing.
      for (const slotId of Object.keys(source.slots)) await sounds.discard({ bankId: id, slotId })
      throw error
    }
    // Without a written name, `Банк 1` is copied as `Банк 1 — копия`.
    set = withNewBank(set, { id, name: isWritten(name) ? name.trim() : `${source.name} — копия`, slots })
  }

  async function changeSettings({ mode, volume }: PlainRecord): Promise<void> {
    // What is no number changes neither what is heard nor what is shown.
    const level = typeof volume === 'number' && Number.isFinite(volume) ? Math.min(100, Math.max(0, volume)) : undefined
    // The mixer comes first: if it refuses, the set keeps the old volume. A volume of 130 is cut
    // to 100 and one of -5 raised to 0 before it is sent.
    if (level !== undefined) await bus.setVolume(level)
    // Built from the set as it is after the await, so changes made meanwhile aren't lost.
    set = { ...set, mode: isOneOf(SAMPLER_MODES)(mode) ? mode : set.mode, volume: level ?? set.volume }
  }

  async function runBank(command: SamplerCommand): Promise<SamplerEvent> {
    assertOpen()
    switch (command.type) {
      case TYPES.bankSelect:
        set = { ...set, activeBankId: bankNamed(set, command.bankId).id }
        break
      case TYPES.bankAdd:
        set = withNewBank(set, { id: newBankId(ownField(command, 'bankId')), name: command.name.trim(), slots: {} })
        break
      case TYPES.bankRename:
        set = withBank(set, command.bankId, { name: command.name.trim() })
        break
      case TYPES.bankReorder:
        set = withBanksInOrder(set, command.bankIds)
        break
      case TYPES.bankDuplicate:
        await duplicateBank(command)
        break
      case TYPES.settings:
        await changeSettings(command.patch)
        break
    }
    return publish({ type: 'sampler.state.changed.v1' })
  }

  /* ------------------------------------------------------------ what waits for what */

  /** Pads that nothing else is about to change fall silent at once, however long the others take. */
  function silenceIdle(): void {
    // Busy pads are left to `stopAll`, which runs after their work. It also silences the others
    // once more and rejects if that fails, so a failure here can be dropped.
    for (const pad of allPads())
      if (findSlot(set, pad)?.status === 'playing' && !order.isBusy(trackOf(pad))) void silence(pad).catch(() => undefined)
  }

  function schedule(command: SamplerCommand): Promise<SamplerEvent> {
    const given = ownField(command, 'bankId')
    // Settled now and not at the command's turn: selecting another bank in between doesn't send it
    // to a different pad.
    const bankId = isFilledText(given) ? given : set.activeBankId
    switch (command.type) {
      case TYPES.slotPreview: {
        const { slotId } = command
        // Called before queuing, so the preview now being prepared is aborted at once and the
        // queue moves on.
        const play = audition.accept({ bankId, slotId }, Number(command.start), Number(command.end))
        return order.editor(play)
      }
      case TYPES.previewStop: {
        // Cancelling can't wait for the queue, because what it cancels may be what holds the queue
        // up.
        audition.cancel()
        return order.editor(async () => {
          assertOpen()
          await audition.end()
          return publish({ type: 'sampler.preview.stopped.v1' })
        })
      }
      case TYPES.stopAll:
        audition.cancel()
        silenceIdle()
        // From this call on, presses still under way count as unwanted, though the stop itself
        // waits for them to finish.
        return order.stopAll(allPads().map(trackOf), stopAll)
      case TYPES.bankClear:
        return order.clear(command.bankId, () => clearBank(command.bankId))
      case TYPES.assign:
      case TYPES.slotUpdate:
      case TYPES.trigger:
      case TYPES.stop:
      case TYPES.slotClear: {
        const pad = { bankId, slotId: command.slotId }
        // An edit is no intent, so it doesn't cancel a press that is still opening its file.
        const place = { key: trackOf(pad), bankId, isIntent: INTENTS.includes(command.type) }
        return order.pad(place, (isWanted) => runPad(command, pad, isWanted))
      }
      default:
        return order.free(() => runBank(command))
    }
  }

  // The copy is taken before any waiting, so a caller who changes the command afterwards has no
  // effect on it.
  const handle = (command: unknown): Promise<SamplerEvent> => executor.run(deepCopy(validateSamplerCommand(command)), schedule)

  return Object.freeze({
    handle,
    snapshot: (): SamplerSet => unchangeableValue(set),
    subscribe: events.subscribe,
    /** Gives the mixer the sampler's level. Once: from then on each of them follows the other. */
    async initialize(): Promise<void> {
      await initialize()
    },
    syncBusLevel(level: number): void {
      // Turns a level from 0 to 1 into percent, so 0.5 becomes 50 and 1.4 becomes 100. Nothing is
      // sent to the mixer, which would otherwise get its own change back.
      set = { ...set, volume: Math.min(1, Math.max(0, level)) * 100 }
    },
    /** Puts another set in the place of the present one. */
    async restoreProfile(given: unknown): Promise<SamplerEvent> {
      // Comes before the stop, so a set that is refused interrupts nothing.
      const next = deepCopy(validateSamplerSet(given))
      // Goes through `handle` like any stop, so playing pads fall silent and waiting presses are
      // cancelled before the exchange begins.
      await handle({ type: TYPES.stopAll, commandId: idFactory(), createdAt: now() })
      // Pads pressed meanwhile wait for it: they would put their old files into the new set.
      return order.stopAll(allPads().map(trackOf), async () => {
        assertOpen()
        await audition.end()
        // While the old set is still in place, because the files are found through its pads.
        for (const pad of allPads()) await clearSlot(pad)
        // The present count is carried over, so revisions go on rising whatever the loaded set
        // says.
        const { revision } = set
        const loaded = loadSamplerSet(next, slotCount)
        // No file of the new set is open yet, so a status stored as playing or missing would be
        // out of date.
        const banks = loaded.banks.map((bank) => ({
          ...bank,
          slots: Object.fromEntries(Object.entries(bank.slots).map(([id, slot]) => [id, { ...slot, status: 'ready' as const }])),
        }))
        set = { ...loaded, banks, revision }
        await bus.setVolume(set.volume)
        return publish({ type: 'sampler.profile.restored.v1' })
      })
    },
    /** A pad has come to its end by itself. That cancels no press: one that came just before it plays the pad anew. */
    async ended(pad: Pad): Promise<void> {
      const place = { key: trackOf(pad), bankId: pad.bankId, isIntent: false }
      await order.pad(place, async () => {
        const sound = sounds.of(pad)
        // If the sound plays again, a press queued ahead of this has restarted it. A decoder that
        // can't tell its state is taken to have stopped.
        if (disposed || !sound || decoder.getState?.(sound).playing) return
        await silence(pad)
        publish({ type: 'sampler.state.changed.v1', slotId: pad.slotId })
      })
    },
    /** How much of its range a playing pad has behind it, from 0 to 1. */
    getPadProgress(bankId: string, slotId: string): number | null {
      const slot = ownEntry(set.banks.find(({ id }) => id === bankId)?.slots, slotId)
      const sound = sounds.of({ bankId, slotId })
      // Null also when the decoder doesn't report progress.
      return slot?.status === 'playing' && sound ? (decoder.getProgress?.(sound) ?? null) : null
    },
    getEditorPlaybackState: audition.state,
    async dispose(): Promise<void> {
      if (disposed) return
      // Set before waiting: commands still in the queue then fail at `assertOpen` instead of
      // opening more files.
      disposed = true
      audition.cancel()
      // Work already begun may still open or replace files, and those have to be known before they
      // are released.
      await order.whenIdle()
      const failures: unknown[] = []
      // Collects errors instead of throwing, so one file that can't be closed doesn't keep the
      // rest open.
      const attempt = async (work: () => unknown) => {
        try {
          await work()
        } catch (error) {
          failures.push(error)
        }
      }
      await attempt(audition.end)
      // Replaced files belong to no pad any more, so the loop over the pads would not reach them.
      for (const sound of sounds.unreleased()) await attempt(() => decoder.release(sound))
      for (const pad of allPads()) await attempt(() => clearSlot(pad))
      if (failures.length === 0) {
        events.dispose()
        return
      }
      const all = new AggregateError(failures, 'Не все звуковые ресурсы сэмплера удалось закрыть.')
      throw Object.assign(all, { code: 'SAMPLER_CLEANUP_FAILED' })
    },
  })
}

export type SamplerService = ReturnType<typeof createSamplerService>
