import { element, setControlActive } from '../toolkit/element.ts'
import { showTrouble } from '../toolkit/setting-row.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'

export interface OutputActionsOptions {
  /** In the marks of the buttons. */
  readonly name: 'stream' | 'record'
  readonly start: string
  readonly stop: string
  readonly stopped: string
  readonly sign: string
}

/** The last line of a section that puts something on air: how it stands, "Save", and the button that starts and stops it. */
export function createOutputActions(document: Document, { name, start, stop, stopped, sign }: OutputActionsOptions) {
  const status = element(document, 'p', { role: 'status', [`data-${name}-status`]: true }, stopped)
  const unsaved = element(document, 'p', { role: 'status', hidden: true }, 'Есть несохранённые изменения.')
  const save = element(document, 'button', { type: 'button', [`data-${name}-save`]: true }, 'Сохранить')
  const toggle = element(document, 'button', {
    type: 'button',
    class: 'air-button',
    [`data-${name}-start`]: true,
    'data-sign': sign,
  })

  function paint(isOn: boolean, isConnecting = false): void {
    toggle.textContent = isOn ? stop : start
    setControlActive(toggle, isOn)
    toggle.classList.toggle('live', isOn)
    toggle.setAttribute('aria-busy', String(isConnecting))
  }
  paint(false)

  return {
    root: element(document, 'div', { class: 'settings-actions' }, status, unsaved, save, toggle),
    save,
    toggle,
    paint,
    tell(text: string): void {
      showTrouble(status, '')
      status.textContent = text
    },
    isUnsaved: () => !unsaved.hidden,
    /** Streams, and recordings that are begun elsewhere, take what was stored last, whatever stands in the fields. */
    setUnsaved: (on: boolean) => void (unsaved.hidden = !on),
    fail: (error: unknown) => showTrouble(status, `Ошибка: ${userFacingError(error)}`),
    /** What went wrong, in words of its own. */
    warn: (text: string) => showTrouble(status, text),
  }
}

export type OutputActions = ReturnType<typeof createOutputActions>
