import type { PlayerSettings } from '#contracts/player/player-set.ts'
import { PLAYER_LONGEST_FADE_MS } from '#contracts/player/player-set.ts'
import type { PlayerController } from '../player/player-controller.ts'
import { element } from '../toolkit/element.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'
import type { SectionPlace, SettingsControl, SettingsSection } from './settings-section.ts'

export type SettablePlayer = Pick<PlayerController, 'snapshot' | 'subscribe' | 'updateSettings'>

type Name = keyof PlayerSettings

/** How the music player goes from track to track. */
export function createPlayerSection(document: Document, place: SectionPlace) {
  const status = element(document, 'output', { role: 'status', class: 'section-status', 'data-player-settings-status': true })
  let player: SettablePlayer | undefined
  let endPlayer = () => {}

  const toggle = (name: Name, label: string) =>
    element(document, 'input', { type: 'checkbox', role: 'switch', 'data-player-setting': name, 'aria-label': label })
  const switchRow = (name: Name, label: string) =>
    element(document, 'label', { class: 'player-setting' }, element(document, 'span', {}, label), toggle(name, label))
  function fadeRow(fade: 'manualFadeOut' | 'manualFadeIn' | 'autoFadeOut' | 'autoFadeIn', label: string): HTMLElement {
    const time = element(document, 'input', {
      type: 'number',
      min: 0,
      max: PLAYER_LONGEST_FADE_MS,
      step: 50,
      'data-player-setting': `${fade}Ms`,
      'aria-label': `${label}: длительность`,
    })
    const controls = element(document, 'span', { class: 'fade-controls' }, toggle(fade, label), time, ' мс')
    return element(document, 'div', { class: 'player-setting' }, element(document, 'span', {}, label), controls)
  }
  const group = (title: string, ...rows: readonly HTMLElement[]) =>
    element(document, 'div', { class: 'settings-group' }, element(document, 'h3', {}, title), ...rows)
  const fades = (kind: 'manual' | 'auto') => [
    fadeRow(`${kind}FadeOut`, 'Плавно убрать текущий трек'),
    fadeRow(`${kind}FadeIn`, 'Плавно ввести следующий трек'),
  ]
  const page = [
    group('Воспроизведение', switchRow('autoAdvanceEnabled', 'Автоматически переходить на следующий трек')),
    group('Когда вы включаете другой трек', switchRow('manualTransitionEnabled', 'Включить ручное сведение'), ...fades('manual')),
    group('Автоматический переход', switchRow('autoTransitionEnabled', 'Включить автоматическое сведение'), ...fades('auto')),
    status,
  ]
  const controls = page.flatMap((part) => [...part.querySelectorAll<HTMLInputElement>('[data-player-setting]')])

  /** The control that is being used is not written over. */
  function draw(): void {
    const settings = player?.snapshot().settings
    if (!settings) return
    for (const control of controls) {
      if (control === document.activeElement) continue
      const value = settings[control.dataset['playerSetting'] as Name]
      if (control.type === 'checkbox') control.checked = value === true
      else control.value = String(value ?? 0)
    }
  }

  async function change(control: SettingsControl, isCommitted: boolean): Promise<void> {
    const isSwitch = control instanceof HTMLInputElement && control.type === 'checkbox'
    if (!player || (isSwitch && !isCommitted)) return
    const value = isSwitch ? control.checked : Math.min(PLAYER_LONGEST_FADE_MS, Math.max(0, Number(control.value) || 0))
    try {
      await player.updateSettings({ [control.dataset['playerSetting'] ?? '']: value })
      status.textContent = ''
    } catch (error) {
      status.textContent = `Не удалось сохранить: ${userFacingError(error)}`
    }
    draw()
  }

  const section: SettingsSection = {
    page,
    changes: { 'data-player-setting': (control, isCommitted) => void change(control, isCommitted) },
    activate: draw,
    dispose: () => endPlayer(),
  }
  return {
    section,
    attachPlayer(next: SettablePlayer): void {
      endPlayer()
      player = next
      endPlayer = next.subscribe(() => place.isActive() && draw())
      draw()
    },
  }
}
