/*
 * Turns a clicker's key binding and its connection state into the Russian text shown to the
 * operator. Both functions compute their text from their arguments alone and keep no state between
 * calls.
 */
import type { ClickerAction, ClickerBinding } from '#contracts/clicker/clicker-binding.ts'
import type { ClickerDevice, ClickerStatus } from '#contracts/clicker/clicker-device.ts'

export const ACTION_NAMES: Readonly<Record<ClickerAction, string>> = { next: 'Вперёд', previous: 'Назад' }

const KEY_NAMES: Readonly<Record<string, string>> = {
  PageDown: 'Page Down',
  PageUp: 'Page Up',
  ArrowRight: 'Стрелка вправо',
  ArrowLeft: 'Стрелка влево',
  ArrowDown: 'Стрелка вниз',
  ArrowUp: 'Стрелка вверх',
  Space: 'Пробел',
  AudioVolumeUp: 'Громкость выше',
  AudioVolumeDown: 'Громкость ниже',
  AudioVolumeMute: 'Выключить звук',
}

/**
 * Unset modifiers leave falsy entries that the filter drops, so code PageDown with ctrlKey gives
 * "Ctrl + Page Down". A code outside KEY_NAMES is shown as it is.
 */
export function bindingLabel({ code, ctrlKey, altKey, shiftKey, metaKey }: Partial<ClickerBinding>): string {
  if (!code) return 'Не назначено'
  const held = [ctrlKey && 'Ctrl', altKey && 'Alt', shiftKey && 'Shift', metaKey && 'Super']
  return [...held, KEY_NAMES[code] ?? code].filter(Boolean).join(' + ')
}

/**
 * The order of checks decides: a missing device outranks the switch, and the switch outranks any
 * status.
 */
export function clickerStatusText(device: ClickerDevice | null, enabled: boolean, status: ClickerStatus | undefined): string {
  if (!device) return 'Выберите приёмник кликера'
  if (!enabled) return 'Кликер не захватывается.'
  if (status?.state === 'powerpoint') return 'Кликер передан PowerPoint. Блокировка Студии выключена.'
  if (status?.state === 'held') return 'Кликер под управлением Студии.'
  if (status?.state === 'waiting') return 'Приёмник кликера отключён. Ожидаем подключения.'
  return status?.error?.message || 'Кликер не захватывается.'
}
