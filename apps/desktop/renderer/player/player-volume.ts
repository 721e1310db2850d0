import type { AudioGraphCoordinator } from '#application/audio/audio-graph-coordinator.ts'
import type { PlayerService } from '#application/player/player-service.ts'
import { ownField } from '#contracts/core/shape.ts'
import type { PlayerSettings } from '#contracts/player/player-set.ts'
import { pageElement } from '../toolkit/page-element.ts'
import type { PreferenceClient } from '../toolkit/preference-client.ts'

export interface PlayerVolumeOptions {
  readonly pane: HTMLElement
  readonly signal: AbortSignal
  readonly graph: Pick<AudioGraphCoordinator, 'subscribe'>
  readonly preferences: Pick<PreferenceClient, 'get'>
  readonly player: Pick<PlayerService, 'snapshot' | 'syncBusLevel'>
  readonly changeSettings: (patch: Partial<PlayerSettings>) => void
}

/** The level that the mixer keeps for a bus, in percent; nothing when it keeps none. */
export function busVolume(state: unknown, bus: string): number | undefined {
  const level = ownField(ownField(ownField(state, 'buses'), bus), 'level')
  return typeof level === 'number' && Number.isFinite(level) ? level * 100 : undefined
}

/** How loud the music is: the slider of the pane and the fader of the mixer move each other. */
export function bindPlayerVolume({ pane, signal, graph, preferences, player, changeSettings }: PlayerVolumeOptions): void {
  const slider = pageElement<HTMLInputElement>(pane, '#musicVolume')
  const text = pageElement(pane, '#musicVolumeValue')

  function show(percent: number): void {
    slider.value = String(percent)
    text.textContent = `${Math.round(percent)}%`
  }

  function set(percent: number): void {
    show(percent)
    changeSettings({ volume: percent })
  }

  function followMixer(state: unknown): void {
    const percent = busVolume(state, 'player')
    if (percent === undefined) return
    player.syncBusLevel(percent / 100)
    show(percent)
  }

  slider.addEventListener('input', () => set(Number(slider.value)), { signal })
  const unsubscribe = graph.subscribe(({ state }) => followMixer(state))
  signal.addEventListener('abort', unsubscribe)
  followMixer(preferences.get('audio'))
  set(player.snapshot().settings.volume)
}
