import { ownEntry, textOf } from '#contracts/core/shape.ts'
import { DEFAULT_PAGE_SIZE, LOGICAL_PADS, type MidiMapping, type MidiPadLayout } from '#contracts/midi/midi-mapping.ts'
import { pagePad } from './midi-pad-gate.ts'

interface PadLook {
  readonly status?: string
  readonly color?: string
}

/** What the studio does just now, as far as lights tell it. */
export interface FeedbackContext {
  readonly player: {
    readonly activeTrackId?: string | null
    readonly tracks?: readonly { readonly id: string; readonly status?: string; readonly loop?: boolean }[]
    readonly settings?: { readonly repeat?: string; readonly shuffle?: boolean }
  }
  readonly sampler: {
    readonly mode?: string
    readonly activeBankId?: string
    readonly banks?: readonly { readonly id: string; readonly slots?: Readonly<Record<string, PadLook>> }[]
  }
  readonly audio: { readonly buses?: Readonly<Record<string, { readonly muted?: boolean; readonly enabled?: boolean }>> }
  /** An empty slot is null. */
  readonly overlays: { readonly slots?: readonly ({ readonly visible?: boolean } | null)[] }
}

export interface MappingFeedback {
  readonly active: boolean
  /** The pad behind the control has no sound. */
  readonly empty?: boolean
  readonly color?: string | undefined
}

const MODES: Readonly<Record<string, string>> = { oneShot: 'one-shot', toggle: 'toggle', hold: 'hold' }

function isPlayerActive({ player }: FeedbackContext, what: string): boolean {
  const { activeTrackId, tracks = [], settings } = player
  const track = tracks.find(({ id }) => id === activeTrackId)
  switch (what) {
    case 'play':
    case 'playPause':
      return track?.status === 'playing'
    case 'pause':
      return track?.status === 'paused'
    case 'stop':
      return !track || track.status === 'ready' || track.status === 'stopped'
    case 'loop':
      return settings?.repeat === 'track' || track?.loop === true
    case 'loopTrack':
      return settings?.repeat === 'track'
    case 'repeat':
      return Boolean(settings?.repeat) && settings?.repeat !== 'off'
    case 'shuffle':
      return settings?.shuffle === true
    default:
      return false
  }
}

function isOverlayActive({ overlays }: FeedbackContext, verb: string, slot: string): boolean {
  const slots = overlays.slots ?? []
  const isVisible = slots[Number(slot) - 1]?.visible === true
  if (verb === 'hideAll') return !slots.some((one) => one?.visible)
  if (verb === 'restartVisible') return slots.some((one) => one?.visible)
  if (verb === 'hide') return !isVisible
  return ['slot', 'show', 'restart'].includes(verb) && isVisible
}

function isSamplerActive({ sampler }: FeedbackContext, what: string, mode: string): boolean {
  if (what === 'mode') return sampler.mode === MODES[mode]
  const pads = (sampler.banks ?? []).flatMap(({ slots = {} }) => Object.values(slots))
  return what === 'stopAll' && !pads.some(({ status }) => status === 'playing')
}

function padFeedback({ sampler }: FeedbackContext, mapping: MidiMapping, layout: Partial<MidiPadLayout>): MappingFeedback {
  const { payload, action } = mapping
  const page = { activePage: 0, pageSize: DEFAULT_PAGE_SIZE, logicalSlots: LOGICAL_PADS, ...layout }
  const slot = action === 'sampler.page-pad' ? pagePad(page, payload['physicalIndex']) : payload['slotId']
  const bank = sampler.banks?.find(({ id }) => id === sampler.activeBankId)
  const pad = ownEntry(bank?.slots, String(slot))
  return { active: pad?.status === 'playing', empty: !pad || pad.status === 'missing', color: pad?.color }
}

/** Whether the control's light tells that something goes on. `targetId`: of the command that an element stands for. */
export function midiMappingFeedback(
  mapping: MidiMapping,
  context: FeedbackContext & { readonly layout?: Partial<MidiPadLayout> },
  targetId = textOf(mapping.payload['targetId']),
): MappingFeedback {
  if (/^sampler\.(?:page-pad|trigger|release)$/.test(mapping.action)) return padFeedback(context, mapping, context.layout ?? {})
  const [area, what = '', detail = ''] = (targetId || mapping.action).split('.')
  const bus = context.audio.buses?.[what]
  if (area === 'audio')
    return { active: detail === 'mute' ? bus?.muted === true : detail === 'enabled' && bus?.enabled === false }
  if (area === 'player') return { active: isPlayerActive(context, what) }
  if (area === 'overlay') return { active: isOverlayActive(context, what, detail) }
  return { active: area === 'sampler' && isSamplerActive(context, what, detail) }
}
