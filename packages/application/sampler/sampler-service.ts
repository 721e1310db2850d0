import { AUDIO_COMMAND_TYPES } from '#contracts/audio/audio-command.ts'
import { validateSamplerSet } from '#contracts/bundle/sampler-set.ts'
import { codedError, errorMessage } from '#contracts/core/coded-error.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import { isFilledText, isOneOf, isWritten, ownEntry, ownField, type PlainRecord } from '#contracts/core/shape.ts'
import { unchangeableValue } from '#contracts/core/unchangeable.ts'
import { fileNameOf, withoutExtension } from '#contracts/material/file-names.ts'
import {
  SAMPLER_COMMAND_TYPES as TYPES,
  validateSamplerCommand,
  type SamplerCommand,
} from '#contracts/sampler/sampler-command.ts'
import {
  DEFAULT_PAD_COLOR,
  SAMPLER_MODES,
  type SamplerBank,
  type SamplerSet,
  type SamplerSlot,
} from '#contracts/sampler/sampler-set.ts'
import { loadSamplerSet, padColor } from '#domain/sampler/load-sampler-set.ts'
import type { AudioGraphPort, DecodedSound, MediaPathResolverPort, PadDecoderPort } from '#ports/audio/audio-decoder.ts'
import { assertAudioDecoderPort, assertMediaPathResolverPort, assertPlayerAudioGraphPort } from '#ports/core/port-checks.ts'
import { createCommandExecutor } from '../core/command-executor.ts'
import { createOnce } from '../core/once.ts'
import { createPublisher } from '../core/publisher.ts'
import { createSamplerAudition } from './sampler-audition.ts'
import type { SamplerEvent, SamplerNews } from './sampler-event.ts'
import { createSamplerOrder } from './sampler-order.ts'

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

interface Pad {
  readonly bankId: string
  readonly slotId: string
}

/** What a pad is to play; only the file has to be named. */
interface Assignment {
  readonly location: string
  readonly name?: string | undefined
  readonly color?: string | undefined
  readonly start?: unknown
  readonly end?: unknown
}

const LONGEST_NAME = 120
/** The mixer takes no longer ones. */
const LONGEST_SOURCE_NAME = 256
const UNNAMED = 'Сэмпл'
/** Commands that say what a pad is to do from now on. */
const INTENTS: readonly string[] = [TYPES.trigger, TYPES.stop, TYPES.slotClear, TYPES.assign]

const trackOf = ({ bankId, slotId }: Pad) => `${bankId}:${slotId}`
const clamp = (value: unknown, low: number, high: number) => Math.min(high, Math.max(low, Number(value) || 0))
const closed = () => codedError('SAMPLER_DISPOSED', 'Сэмплер закрыт.')
const missingBank = () => codedError('SAMPLER_BANK_NOT_FOUND', 'Банк не найден.')
const emptySlot = () => codedError('SAMPLER_SLOT_EMPTY', 'Пэд не назначен.')
const missingFile = () => codedError('SAMPLER_SLOT_MISSING', 'Файл сэмпла не найден.')

/** Stings and applause on pads, in banks. Owns the sampler's set and plays the pads into the mixer. */
export function createSamplerService<Sound extends DecodedSound>(options: SamplerServiceOptions<Sound>) {
  const { idFactory, now, slotCount = 64, initialState } = options
  const decoder = assertAudioDecoderPort(options.decoder)
  const audioGraph = assertPlayerAudioGraphPort(options.audioGraph)
  const pathResolver = assertMediaPathResolverPort(options.pathResolver)
  const executor = createCommandExecutor()
  const order = createSamplerOrder()
  const events = createPublisher<SamplerEvent>()
  let set = loadSamplerSet(initialState, slotCount)
  let disposed = false
  /** The open files of the pads. */
  const sounds = new Map<string, Sound>()
  /** Replaced, but not closed: tried once more at the end. */
  const retired = new Set<Sound>()

  function publish(news: SamplerNews): SamplerEvent {
    set = { ...set, revision: set.revision + 1 }
    const event = { ...news, state: unchangeableValue(set) }
    events.publish(event)
    return event
  }

  const send = (type: string, sourceId: string, fields: object = {}) =>
    audioGraph.handle({ type, commandId: idFactory(), createdAt: now(), sourceId, ...fields })
  const attach = (trackId: string, name: string) =>
    send(AUDIO_COMMAND_TYPES.attach, `sampler:${trackId}`, {
      sourceKind: 'sampler',
      bus: 'sampler',
      name: name.trim().slice(0, LONGEST_SOURCE_NAME) || UNNAMED,
    })
  const detach = (trackId: string) => send(AUDIO_COMMAND_TYPES.detach, `sampler:${trackId}`)
  const setBusLevel = (volume: number) => send(AUDIO_COMMAND_TYPES.level, 'sampler', { level: volume / 100 })

  const initialize = createOnce(() => setBusLevel(set.volume)).run

  /* ------------------------------------------------------------ banks and pads */

  function bankNamed(bankId: string): SamplerBank {
    const bank = set.banks.find(({ id }) => id === bankId)
    if (!bank) throw missingBank()
    return bank
  }

  const findSlot = ({ bankId, slotId }: Pad): SamplerSlot | undefined => ownEntry(bankNamed(bankId).slots, slotId)

  function slotOf(pad: Pad): SamplerSlot {
    const slot = findSlot(pad)
    if (!slot) throw emptySlot()
    return slot
  }

  function changeBank(bankId: string, change: Partial<SamplerBank>): void {
    set = { ...set, banks: set.banks.map((bank) => (bank.id === bankId ? { ...bank, ...change } : bank)) }
  }

  function putSlot({ bankId, slotId }: Pad, slot: SamplerSlot | undefined): void {
    const { [slotId]: _, ...others } = bankNamed(bankId).slots
    changeBank(bankId, { slots: slot ? { ...others, [slotId]: slot } : others })
  }

  function changeSlot(pad: Pad, change: Partial<SamplerSlot>): void {
    const slot = findSlot(pad)
    if (slot) putSlot(pad, { ...slot, ...change })
  }

  /* ------------------------------------------------------------ sounds */

  async function retire(sound: Sound): Promise<void> {
    retired.add(sound)
    try {
      await decoder.stop(sound)
      await decoder.release(sound)
      retired.delete(sound)
    } catch (error) {
      publish({ type: 'sampler.failed.v1', message: errorMessage(error), code: 'SAMPLER_RETIRED_RESOURCE_PENDING' })
    }
  }

  /** Opens the file and lets the pad sound like it from now on. When that fails the pad stays as it was. */
  async function prepare(pad: Pad, { location, name, color, start, end }: Assignment): Promise<SamplerSlot> {
    const trackId = trackOf(pad)
    const sound = await decoder.prepare(location, { trackId, deferBinding: true })
    const previous = sounds.get(trackId)
    const duration = Number(sound.duration) || 0
    const first = clamp(start, 0, duration)
    const slot: SamplerSlot = {
      id: pad.slotId,
      name: name ?? (sound.name || withoutExtension(fileNameOf(location)) || UNNAMED),
      location,
      status: 'ready',
      color: color ?? DEFAULT_PAD_COLOR,
      start: first,
      end: Number(end) > 0 ? clamp(end, first, duration) : duration,
      duration,
    }
    try {
      if (disposed) throw closed()
      await attach(trackId, slot.name)
      await decoder.bind?.(sound)
      // It waits where it will begin.
      if (first > 0) await decoder.seek(sound, first)
    } catch (failure) {
      await putBack(trackId, sound, previous, failure)
      throw failure
    }
    sounds.set(trackId, sound)
    if (previous) await retire(previous)
    return slot
  }

  async function putBack(trackId: string, sound: Sound, previous: Sound | undefined, failure: unknown): Promise<void> {
    try {
      await decoder.release(sound)
      await (previous ? decoder.bind?.(previous) : detach(trackId))
    } catch (second) {
      const all = new AggregateError([failure, second], 'Не удалось восстановить прежний сэмпл.', { cause: failure })
      throw Object.assign(all, { code: 'SAMPLER_REPLACEMENT_ROLLBACK_FAILED' })
    }
  }

  /** Nothing for a pad whose file isn't open. */
  async function silence(pad: Pad): Promise<void> {
    const sound = sounds.get(trackOf(pad))
    if (!sound) return
    await decoder.stop(sound)
    changeSlot(pad, { status: 'ready' })
  }

  async function clearSlot(pad: Pad): Promise<void> {
    const trackId = trackOf(pad)
    const sound = sounds.get(trackId)
    if (sound) {
      await silence(pad)
      await detach(trackId)
      await decoder.release(sound)
      sounds.delete(trackId)
    }
    putSlot(pad, undefined)
  }

  const padsOf = ({ id, slots }: SamplerBank): readonly Pad[] => Object.keys(slots).map((slotId) => ({ bankId: id, slotId }))
  const allPads = () => set.banks.flatMap(padsOf)

  const audition = createSamplerAudition({
    decoder,
    attach,
    detach,
    publish,
    initialize,
    isClosed: () => disposed,
    async slotOf(pad) {
      const slot = slotOf(pad)
      if (!(await pathResolver.exists(slot.location))) throw missingFile()
      return slot
    },
  })

  /* ------------------------------------------------------------ commands */

  async function assign(pad: Pad, command: Command<typeof TYPES.assign>): Promise<SamplerEvent> {
    const present = findSlot(pad)
    const location = await pathResolver.resolve(command.location)
    const [name, start, end] = ['name', 'start', 'end'].map((field) => ownField(command, field))
    const color = padColor(ownField(command, 'color'))
    if (await pathResolver.exists(location)) {
      const given = isWritten(name) ? name.trim().slice(0, LONGEST_NAME) : undefined
      putSlot(pad, await prepare(pad, { location, name: given, color, start, end }))
    } else if (present) {
      throw codedError('SAMPLER_SLOT_MISSING', 'Файл замены не найден. Прежний сэмпл сохранён.')
    } else {
      putSlot(pad, {
        id: pad.slotId,
        name: withoutExtension(fileNameOf(location)) || UNNAMED,
        location,
        status: 'missing',
        color: color ?? DEFAULT_PAD_COLOR,
        start: 0,
        end: 0,
        duration: 0,
      })
    }
    return publish({ type: 'sampler.slot.changed.v1', slotId: pad.slotId })
  }

  function update(pad: Pad, patch: PlainRecord): SamplerEvent {
    const slot = slotOf(pad)
    const { name, color, start, end } = patch
    const first = typeof start === 'number' && Number.isFinite(start) ? clamp(start, 0, slot.duration) : slot.start
    putSlot(pad, {
      ...slot,
      name: isWritten(name) ? name.trim().slice(0, LONGEST_NAME) : slot.name,
      color: padColor(color) ?? slot.color,
      start: first,
      end: clamp(end ?? slot.end, first, Math.max(first, slot.duration)),
    })
    return publish({ type: 'sampler.slot.changed.v1', slotId: pad.slotId })
  }

  async function trigger(pad: Pad, isWanted: () => boolean): Promise<SamplerEvent> {
    const { slotId } = pad
    const endsIt = () => set.mode === 'toggle' && slotOf(pad).status === 'playing'
    // What plays can be silenced whatever has become of its file.
    if (!endsIt() && !(await pathResolver.exists(slotOf(pad).location))) {
      changeSlot(pad, { status: 'missing' })
      throw missingFile()
    }
    if (slotOf(pad).status === 'missing') changeSlot(pad, { status: 'ready' })
    if (!sounds.has(trackOf(pad))) putSlot(pad, await prepare(pad, slotOf(pad)))
    if (!isWanted()) return publish({ type: 'sampler.trigger.cancelled.v1', slotId })
    const { start, end, duration } = slotOf(pad)
    const sound = sounds.get(trackOf(pad))
    if (!sound) throw emptySlot()
    if (endsIt()) await silence(pad)
    else {
      await decoder.stop(sound)
      if (decoder.playRange) await decoder.playRange(sound, start, end || duration)
      else {
        if (start > 0) await decoder.seek(sound, start)
        await decoder.play(sound)
      }
      changeSlot(pad, { status: 'playing' })
    }
    return publish({ type: 'sampler.triggered.v1', slotId })
  }

  async function runPad(command: PadCommand, pad: Pad, isWanted: () => boolean): Promise<SamplerEvent> {
    if (disposed) throw closed()
    bankNamed(pad.bankId)
    const { slotId } = pad
    switch (command.type) {
      case TYPES.assign:
        return assign(pad, command)
      case TYPES.slotUpdate:
        return update(pad, command.patch)
      case TYPES.trigger:
        await initialize()
        return trigger(pad, isWanted)
      case TYPES.slotClear:
        if (findSlot(pad)) await clearSlot(pad)
        return publish({ type: 'sampler.slot.changed.v1', slotId })
      default:
        await silence(pad)
        return publish({ type: 'sampler.state.changed.v1', slotId })
    }
  }

  async function stopAll(): Promise<SamplerEvent> {
    if (disposed) throw closed()
    await audition.end()
    await Promise.all(allPads().map(silence))
    return publish({ type: 'sampler.state.changed.v1' })
  }

  async function clearBank(bankId: string): Promise<SamplerEvent> {
    if (disposed) throw closed()
    for (const pad of padsOf(bankNamed(bankId))) await clearSlot(pad)
    return publish({ type: 'sampler.state.changed.v1' })
  }

  function addBank(bank: SamplerBank): void {
    set = { ...set, banks: [...set.banks, bank], activeBankId: bank.id }
  }

  function newBankId(given: unknown): string {
    const id = isFilledText(given) ? given : idFactory()
    if (set.banks.some((bank) => bank.id === id)) throw codedError('SAMPLER_BANK_ID_CONFLICT', 'Банк уже существует.')
    return id
  }

  async function duplicateBank(command: Command<typeof TYPES.bankDuplicate>): Promise<void> {
    const source = bankNamed(command.bankId)
    const id = newBankId(ownField(command, 'newBankId'))
    const name = ownField(command, 'name')
    const slots: Record<string, SamplerSlot> = {}
    try {
      for (const [slotId, slot] of Object.entries(source.slots)) {
        const isThere = await pathResolver.exists(slot.location)
        slots[slotId] = isThere ? await prepare({ bankId: id, slotId }, slot) : { ...slot, status: 'missing' }
      }
      if (disposed) throw closed()
      newBankId(id)
    } catch (error) {
      for (const slotId of Object.keys(source.slots)) await discard(trackOf({ bankId: id, slotId }))
      throw error
    }
    addBank({ id, name: isWritten(name) ? name.trim() : `${source.name} — копия`, slots })
  }

  async function discard(trackId: string): Promise<void> {
    const sound = sounds.get(trackId)
    sounds.delete(trackId)
    if (sound) await Promise.allSettled([detach(trackId), decoder.release(sound)])
  }

  function reorderBanks(bankIds: readonly string[]): void {
    const banks = bankIds.flatMap((id) => set.banks.find((bank) => bank.id === id) ?? [])
    if (new Set(banks).size !== set.banks.length || bankIds.length !== set.banks.length)
      throw codedError('SAMPLER_BANK_ORDER_INVALID', 'Состав банков не совпадает.')
    set = { ...set, banks }
  }

  async function changeSettings({ mode, volume }: PlainRecord): Promise<void> {
    // What is no number changes neither what is heard nor what is shown.
    const level = typeof volume === 'number' && Number.isFinite(volume) ? clamp(volume, 0, 100) : undefined
    if (level !== undefined) await setBusLevel(level)
    set = { ...set, mode: isOneOf(SAMPLER_MODES)(mode) ? mode : set.mode, volume: level ?? set.volume }
  }

  async function runBank(command: SamplerCommand): Promise<SamplerEvent> {
    if (disposed) throw closed()
    switch (command.type) {
      case TYPES.bankSelect:
        set = { ...set, activeBankId: bankNamed(command.bankId).id }
        break
      case TYPES.bankAdd:
        addBank({ id: newBankId(ownField(command, 'bankId')), name: command.name.trim(), slots: {} })
        break
      case TYPES.bankRename:
        changeBank(bankNamed(command.bankId).id, { name: command.name.trim() })
        break
      case TYPES.bankReorder:
        reorderBanks(command.bankIds)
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

  /** Pads that nothing else is about to change fall silent at once, however long the others take. */
  function silenceIdle(): void {
    for (const pad of allPads())
      if (findSlot(pad)?.status === 'playing' && !order.isBusy(trackOf(pad))) void silence(pad).catch(() => undefined)
  }

  function schedule(command: SamplerCommand): Promise<SamplerEvent> {
    const given = ownField(command, 'bankId')
    const bankId = isFilledText(given) ? given : set.activeBankId
    switch (command.type) {
      case TYPES.slotPreview: {
        const { slotId } = command
        const play = audition.accept({ bankId, slotId }, Number(command.start), Number(command.end))
        return order.editor(play)
      }
      case TYPES.previewStop: {
        audition.cancel()
        return order.editor(async () => {
          if (disposed) throw closed()
          await audition.end()
          return publish({ type: 'sampler.preview.stopped.v1' })
        })
      }
      case TYPES.stopAll:
        audition.cancel()
        silenceIdle()
        return order.stopAll(allPads().map(trackOf), stopAll)
      case TYPES.bankClear:
        return order.clear(command.bankId, () => clearBank(command.bankId))
      case TYPES.assign:
      case TYPES.slotUpdate:
      case TYPES.trigger:
      case TYPES.stop:
      case TYPES.slotClear: {
        const pad = { bankId, slotId: command.slotId }
        const place = { key: trackOf(pad), bankId, isIntent: INTENTS.includes(command.type) }
        return order.pad(place, (isWanted) => runPad(command, pad, isWanted))
      }
      default:
        return order.free(() => runBank(command))
    }
  }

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
      set = { ...set, volume: Math.min(1, Math.max(0, level)) * 100 }
    },
    /** Puts another set in the place of the present one. */
    async restoreProfile(given: unknown): Promise<SamplerEvent> {
      const next = deepCopy(validateSamplerSet(given))
      await handle({ type: TYPES.stopAll, commandId: idFactory(), createdAt: now() })
      // Pads pressed meanwhile wait for it: they would put their old files into the new set.
      return order.stopAll(allPads().map(trackOf), async () => {
        if (disposed) throw closed()
        await audition.end()
        for (const pad of allPads()) await clearSlot(pad)
        const { revision } = set
        const loaded = loadSamplerSet(next, slotCount)
        const banks = loaded.banks.map((bank) => ({
          ...bank,
          slots: Object.fromEntries(Object.entries(bank.slots).map(([id, slot]) => [id, { ...slot, status: 'ready' as const }])),
        }))
        set = { ...loaded, banks, revision }
        await setBusLevel(set.volume)
        return publish({ type: 'sampler.profile.restored.v1' })
      })
    },
    /** A pad has come to its end by itself. That cancels no press: one that came just before it plays the pad anew. */
    async ended(pad: Pad): Promise<void> {
      const place = { key: trackOf(pad), bankId: pad.bankId, isIntent: false }
      await order.pad(place, async () => {
        const sound = sounds.get(trackOf(pad))
        if (disposed || !sound || decoder.getState?.(sound).playing) return
        await silence(pad)
        publish({ type: 'sampler.state.changed.v1', slotId: pad.slotId })
      })
    },
    /** How much of its range a playing pad has behind it, from 0 to 1. */
    getPadProgress(bankId: string, slotId: string): number | null {
      const slot = ownEntry(set.banks.find(({ id }) => id === bankId)?.slots, slotId)
      const sound = sounds.get(trackOf({ bankId, slotId }))
      return slot?.status === 'playing' && sound ? (decoder.getProgress?.(sound) ?? null) : null
    },
    getEditorPlaybackState: audition.state,
    async dispose(): Promise<void> {
      if (disposed) return
      disposed = true
      audition.cancel()
      await order.whenIdle()
      const failures: unknown[] = []
      const attempt = async (work: () => unknown) => {
        try {
          await work()
        } catch (error) {
          failures.push(error)
        }
      }
      await attempt(audition.end)
      for (const sound of retired) await attempt(() => decoder.release(sound))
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
