import { element, type ElementAttributes } from '../toolkit/element.ts'

export type PermissionKind = 'screen' | 'audio' | 'accessibility' | 'automation' | 'microphone' | 'camera'

const SETTLED = new Set(['granted', 'previously-granted', 'unavailable'])

/** Whether the operator has to do something for it. */
export const permissionNeedsAction = (state: string): boolean => !SETTLED.has(state)

/** The checklist of permissions, not shown yet. Rows and the buttons' work come from the caller. */
export function createPermissionDialog(document: Document, applicationName: string): HTMLDialogElement {
  const make = <Tag extends keyof HTMLElementTagNameMap>(
    tag: Tag,
    attributes: ElementAttributes,
    ...children: (Node | string)[]
  ) => element(document, tag, attributes, ...children)
  return make(
    'dialog',
    {
      class: 'studio-dialog permission-dialog',
      'data-studio-permissions': true,
      closedby: 'none',
      'aria-labelledby': 'permissionTitle',
    },
    make('span', { class: 'permission-platform', translate: 'no' }, 'macOS'),
    make('h2', { id: 'permissionTitle' }, 'Разрешения Студии'),
    make('p', {}, 'Управляйте доступом к источникам, звуку и PowerPoint.'),
    make(
      'p',
      { class: 'permission-note' },
      'В настройках macOS выберите ',
      make('strong', { 'data-permission-app-name': true, translate: 'no' }, `«${applicationName}»`),
      '. Vozora перепроверит доступ, когда вы вернётесь в окно.',
    ),
    make('ul', { 'data-permission-list': true }),
    make(
      'p',
      { class: 'permission-help' },
      'Для сложной PPTX управление запускает показ, захват экрана получает кадры, а системный звук передаёт звук презентации.',
    ),
    make('p', { 'data-permission-message': true, role: 'status' }),
    make(
      'div',
      { class: 'studio-dialog-actions' },
      make('button', { type: 'button', 'data-permission-all': true }, 'Запросить все'),
      make('button', { type: 'button', 'data-permission-refresh': true }, 'Перепроверить'),
      make(
        'button',
        { type: 'button', 'data-permission-done': true, class: 'main-button', autofocus: true },
        'Продолжить в Студию',
      ),
    ),
  )
}

function rowTexts(
  kind: PermissionKind,
  state: string,
): { readonly shown: string; readonly text: string; readonly action?: string } {
  if (state === 'granted') return { shown: state, text: 'Доступ есть' }
  if (state === 'previously-granted') return { shown: state, text: 'Доступ подтверждён ранее' }
  if (state === 'unavailable')
    return { shown: state, text: kind === 'automation' ? 'PowerPoint не установлен' : 'Устройство или функция недоступны' }
  if (state === 'unverified') return { shown: state, text: 'Ещё не проверено', action: 'Проверить' }
  return { shown: 'needed', text: 'Нужен доступ', action: 'Настроить' }
}

export function createPermissionRow(document: Document, kind: PermissionKind, name: string, state: string) {
  const { shown, text, action = '' } = rowTexts(kind, state)
  const spoken = action === 'Проверить' ? 'Проверить и запросить' : action
  const button = element(
    document,
    'button',
    { type: 'button', hidden: !permissionNeedsAction(state), 'aria-label': `${spoken} — ${name}` },
    action,
  )
  const row = element(
    document,
    'li',
    { 'data-permission': kind, 'data-state': shown },
    element(document, 'span', { class: 'permission-name' }, name),
    element(document, 'span', { class: 'permission-state' }, text),
    button,
  )
  return { row, button }
}
