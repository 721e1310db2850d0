import { MIDI_MATERIAL_FIELDS, MIDI_OVERLAY_FIELDS } from './midi-setting-fields.ts'
import { AUDIO_BUSES, OVERLAY_SLOTS, TRANSPORT_STEPS, transportSelector } from './midi-targets.ts'
import type { StudioAction, StudioActionRouter } from './studio-action-router.ts'

interface SettingPanel {
  applyMidiSetting(field: string, value: number): unknown
}

/** Who does what controllers ask for. Some of them come later than the router, so they are asked for at each call. */
export interface StudioMediaOwners {
  readonly player: {
    control(action: string): unknown
    updateSettings(patch: object): unknown
    movePlaylist(step: number): unknown
  }
  readonly sampler: {
    moveBank(step: number): unknown
    stopAll(): unknown
    updateSettings(patch: object): unknown
  }
  readonly audio: {
    snapshot(): { readonly buses?: Readonly<Record<string, { readonly muted?: boolean; readonly enabled?: boolean }>> }
    setBusLevel(bus: string, level: number): unknown
    setBusMuted(bus: string, muted: boolean): unknown
    setBusEnabled(bus: string, enabled: boolean): unknown
  }
  readonly overlay: () =>
    | (SettingPanel & {
        toggleSlot(slot: number): unknown
        showSlot(slot: number): unknown
        hideSlot(slot: number): unknown
        restartSlot(slot: number): unknown
        hideAll(): unknown
        restartVisible(): unknown
      })
    | undefined
  readonly materialSettings: () => SettingPanel | undefined
  readonly take: () => unknown
  readonly transport: (surface: string, step: string) => unknown
}

const LONGEST_FADE_MS = 12_000

/** For knobs and faders; a key has no position. */
const byValue =
  (apply: (value: number) => unknown): StudioAction =>
  ({ normalized }) =>
    normalized === null ? undefined : apply(normalized)

type Row = readonly [actionId: string, handler: StudioAction, ...selectors: readonly string[]]

function playerActions({ player }: StudioMediaOwners): readonly Row[] {
  const steps = ['previous', 'play', 'pause', 'stop', 'next', 'loop', 'playPause', 'loopTrack', 'shuffle', 'repeat']
  const crossfade = byValue((value) => {
    const length = Math.round(value * LONGEST_FADE_MS)
    return player.updateSettings({ autoTransitionEnabled: value > 0, autoFadeOutMs: length, autoFadeInMs: length })
  })
  return [
    ...steps.map((step): Row => [
      `player.${step}`,
      () => player.control(step),
      `[data-player-command="${step}"]`,
      ...(step === 'loop' ? ['#musicLoopTrackBtn'] : []),
    ]),
    ['player.crossfade', crossfade],
    ['player.volume', byValue((value) => player.updateSettings({ volume: value * 100 })), '#musicVolume'],
    ['player.previousPlaylist', () => player.movePlaylist(-1)],
    ['player.nextPlaylist', () => player.movePlaylist(1)],
  ]
}

function samplerActions({ sampler }: StudioMediaOwners): readonly Row[] {
  const mode = (value: string) => () => sampler.updateSettings({ mode: value })
  return [
    ['sampler.previousBank', () => sampler.moveBank(-1), '#samplerPrevBank'],
    ['sampler.nextBank', () => sampler.moveBank(1), '#samplerNextBank'],
    ['sampler.stopAll', () => sampler.stopAll(), '#samplerStopAll'],
    ['sampler.volume', byValue((value) => sampler.updateSettings({ volume: value * 100 })), '#samplerVolume'],
    ['sampler.mode.oneShot', mode('one-shot')],
    ['sampler.mode.toggle', mode('toggle')],
    ['sampler.mode.hold', mode('hold')],
  ]
}

function overlayActions({ overlay }: StudioMediaOwners): readonly Row[] {
  return [
    ...OVERLAY_SLOTS.flatMap((slot): readonly Row[] => [
      [`overlay.slot.${slot}`, () => overlay()?.toggleSlot(slot), `[data-overlay-quick-slot="${slot}"]`],
      [`overlay.show.${slot}`, () => overlay()?.showSlot(slot)],
      [`overlay.hide.${slot}`, () => overlay()?.hideSlot(slot)],
      [`overlay.restart.${slot}`, () => overlay()?.restartSlot(slot)],
    ]),
    ['overlay.hideAll', () => overlay()?.hideAll(), '#overlayHideAllBtn'],
    ['overlay.restartVisible', () => overlay()?.restartVisible(), '#overlayRestartVisibleBtn'],
    ...MIDI_OVERLAY_FIELDS.map(([field]): Row => [
      `overlay.setting.${field}`,
      byValue((value) => overlay()?.applyMidiSetting(field, value)),
    ]),
  ]
}

function audioActions({ audio }: StudioMediaOwners): readonly Row[] {
  const stateOf = (bus: string) => audio.snapshot().buses?.[bus]
  return AUDIO_BUSES.flatMap(([bus]): readonly Row[] => [
    [`audio.${bus}.level`, byValue((value) => audio.setBusLevel(bus, value)), `[data-audio-level="${bus}"]`],
    [`audio.${bus}.mute`, () => audio.setBusMuted(bus, !stateOf(bus)?.muted), `[data-audio-mute="${bus}"]`],
    [`audio.${bus}.enabled`, () => audio.setBusEnabled(bus, stateOf(bus)?.enabled === false), `[data-audio-enabled="${bus}"]`],
  ])
}

/** Lets controllers reach all that plays. The answered function takes it back. */
export function registerStudioMediaActions(router: Pick<StudioActionRouter, 'register'>, owners: StudioMediaOwners): () => void {
  const { take, transport, materialSettings } = owners
  const table: readonly Row[] = [
    ['studio.take', take, '#sceneTake'],
    ...['preview', 'program'].flatMap((surface) =>
      TRANSPORT_STEPS.map((step): Row => [
        `${surface}.${step}`,
        () => transport(surface, step),
        transportSelector(surface, step),
      ]),
    ),
    ...playerActions(owners),
    ...samplerActions(owners),
    ...overlayActions(owners),
    ...audioActions(owners),
    ...MIDI_MATERIAL_FIELDS.map(([field]): Row => [
      `material.screen.${field}`,
      byValue((value) => materialSettings()?.applyMidiSetting(field, value)),
    ]),
  ]
  const ends = table.map(([actionId, handler, ...selectors]) => router.register(actionId, handler, { selectors }))
  return () => {
    for (const end of ends) end()
  }
}
