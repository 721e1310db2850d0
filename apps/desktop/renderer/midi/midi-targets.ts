import { MIDI_MATERIAL_FIELDS, MIDI_OVERLAY_FIELDS } from './midi-setting-fields.ts'

export type MidiTargetMode = 'click' | 'range' | 'select-value' | 'command' | 'command-range'

/** Something in the operator's window that a controller can press or set. */
export interface MidiTarget {
  readonly id: string
  readonly category: string
  readonly label: string
  readonly mode: MidiTargetMode
  readonly selector?: string | undefined
  readonly value?: string
  /** Done by the controller's own pages, not by the studio. */
  readonly action?: string
  /** The target of the table that an element of the page stands for. */
  readonly commandId?: string | undefined
}

const BRAND = 'Vozora'
const PLAYER = 'Плеер'
const SAMPLER = 'Сэмплер'
const OVERLAYS = 'Оверлеи'

type Row = readonly [id: string, label: string, selector?: string | null, mode?: MidiTargetMode, value?: string]

const rows = (category: string, list: readonly Row[]): readonly MidiTarget[] =>
  list.map(([id, label, selector, mode = selector ? 'click' : 'command', value]) => ({
    id,
    category,
    label,
    mode,
    ...(selector && { selector }),
    ...(value !== undefined && { value }),
  }))

const marked = (name: string, value: string | number) => `[data-${name}="${value}"]`

export const TRANSPORT_STEPS = ['restart', 'previous', 'play', 'pause', 'next'] as const
const STEP_LABELS = ['С начала', 'Предыдущий', 'Воспроизвести', 'Пауза', 'Следующий']
export const transportSelector = (surface: string, step: string) =>
  `${marked('transport-surface', surface)} ${marked('transport-action', step)}`

const transport = (surface: string, category: string) =>
  rows(
    category,
    TRANSPORT_STEPS.map((step, index) => [`${surface}.${step}`, STEP_LABELS[index] ?? '', transportSelector(surface, step)]),
  )

const PLAYER_BUTTONS = [
  ['previous', 'Предыдущая композиция'],
  ['play', 'Воспроизвести'],
  ['pause', 'Пауза'],
  ['stop', 'Остановить'],
  ['next', 'Следующая композиция'],
  ['loop', 'Повтор композиции'],
] as const

export const OVERLAY_SLOTS = [1, 2, 3, 4, 5, 6, 7, 8] as const
const OVERLAY_VERBS = [
  ['show', 'Показать'],
  ['hide', 'Скрыть'],
  ['restart', 'Перезапустить эффект'],
] as const

export const AUDIO_BUSES = [
  ['master', 'Мастер'],
  ['preview', 'Предпросмотр'],
  ['material', 'Материалы эфира'],
  ['capture', 'Захват окна'],
  ['microphone', 'Микрофон'],
  ['auxiliary', 'Звук компьютера'],
  ['sampler', 'Сэмплер'],
  ['player', 'Аудиоплеер'],
] as const

export const PAGE_ACTIONS = ['midi.page.previous', 'midi.page.next'] as const

/** What controllers could always be given, whatever the page shows. Their ids are stored. */
export const MIDI_TARGETS: readonly MidiTarget[] = Object.freeze([
  ...rows(BRAND, [
    ['studio.take', 'Переход в основной экран', '#sceneTake'],
    ['studio.settings', 'Открыть настройки', '#appSettingsBtn'],
    ['studio.materials', 'Показать материалы', '#materialsModeBtn'],
    ['studio.player', 'Показать плеер', '#playerModeBtn'],
    ['studio.sampler', 'Показать сэмплер', '#samplerModeBtn'],
  ]),
  ...transport('preview', 'Предпросмотр'),
  ...transport('program', 'Основной экран'),
  ...rows(PLAYER, [
    ...PLAYER_BUTTONS.map(([step, label]): Row => [`player.${step}`, label, marked('player-command', step)]),
    ['player.playPause', 'Воспроизведение / пауза'],
    ['player.loopTrack', 'Повтор текущей композиции'],
    ['player.shuffle', 'Случайный порядок'],
    ['player.repeat', 'Режим повтора'],
    ['player.crossfade', 'Плавный переход, 0–12 сек.', null, 'command-range'],
    ['player.volume', 'Громкость', '#musicVolume', 'range'],
    ['player.previousPlaylist', 'Предыдущий плейлист'],
    ['player.nextPlaylist', 'Следующий плейлист'],
    ['player.expand', 'Развернуть рабочую область', '#auxWorkspaceExpandBtn'],
  ]),
  ...rows(SAMPLER, [
    ['sampler.previousBank', 'Предыдущий банк', '#samplerPrevBank'],
    ['sampler.nextBank', 'Следующий банк', '#samplerNextBank'],
    ['sampler.stopAll', 'Остановить все сэмплы', '#samplerStopAll'],
    ['sampler.volume', 'Громкость', '#samplerVolume', 'range'],
    ['sampler.mode.oneShot', 'Режим — Один раз', '#samplerMode', 'select-value', 'one-shot'],
    ['sampler.mode.toggle', 'Режим — Вкл./выкл.', '#samplerMode', 'select-value', 'toggle'],
    ['sampler.mode.hold', 'Режим — Удержание', '#samplerMode', 'select-value', 'hold'],
  ]),
  ...rows(OVERLAYS, [
    ['overlay.open', 'Открыть оверлеи', '#overlayModeBtn'],
    ...OVERLAY_SLOTS.map((slot): Row => [
      `overlay.slot.${slot}`,
      `Показать / скрыть слот ${slot}`,
      marked('overlay-quick-slot', slot),
    ]),
    ...OVERLAY_SLOTS.flatMap((slot) =>
      OVERLAY_VERBS.map(([verb, label]): Row => [`overlay.${verb}.${slot}`, `Оверлей ${slot} — ${label}`]),
    ),
    ['overlay.hideAll', 'Скрыть все оверлеи', '#overlayHideAllBtn'],
    ['overlay.restartVisible', 'Перезапустить эффекты', '#overlayRestartVisibleBtn'],
  ]),
  ...rows('МИДИ-страницы', [
    [PAGE_ACTIONS[0], 'Предыдущая страница пэдов'],
    [PAGE_ACTIONS[1], 'Следующая страница пэдов'],
  ]).map((target) => ({ ...target, action: target.id })),
  ...rows(
    'Звук',
    AUDIO_BUSES.flatMap(([bus, label]): readonly Row[] => [
      [`audio.${bus}.level`, `${label} — Громкость`, marked('audio-level', bus), 'range'],
      [`audio.${bus}.mute`, `${label} — Заглушить`, marked('audio-mute', bus)],
      [`audio.${bus}.enabled`, `${label} — Активно`, marked('audio-enabled', bus)],
    ]),
  ),
  ...rows(
    'Настройки материала',
    MIDI_MATERIAL_FIELDS.map(([field, label]): Row => [`material.screen.${field}`, label, null, 'command-range']),
  ),
  ...rows(
    OVERLAYS,
    MIDI_OVERLAY_FIELDS.map(([field, label]): Row => [
      `overlay.setting.${field}`,
      `Настройки выбранного оверлея — ${label}`,
      null,
      'command-range',
    ]),
  ),
])
