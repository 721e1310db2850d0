/*
 * Draws the list of compositions as buttons, with a button for a new one and a form for renaming.
 * It changes no composition itself: opening, renaming and menus are passed to the given actions,
 * and the caller paints the list again with the new entries. Buttons are kept by key between
 * paintings, and a rename in progress ends when its entry disappears.
 */
import { interfaceSourceText } from '../../localization/page-source-texts.ts'
import { isStudioMadeName } from '../../localization/studio-made-name.ts'
import type { MenuPlace } from '../toolkit/context-menu.ts'
import { arrangeChildren, element, setControlActive } from '../toolkit/element.ts'
import { invalidFieldMessage } from '../toolkit/invalid-field-message.ts'

/** The id of a composition; null stands for the one that was never saved. */
export type CompositionKey = string | null

export interface LibraryEntry {
  readonly key: CompositionKey
  readonly name: string
  readonly color: string | undefined
}

export interface CompositionLibraryActions {
  readonly open: (key: CompositionKey) => void
  readonly openMenu: (key: CompositionKey, at: MenuPlace) => void
  readonly rename: (key: CompositionKey, name: string) => void
  readonly refuse: (reason: string) => void
}

/** As long as the name of a material can be. */
const LONGEST_NAME = 180

/** The list of all compositions, with the one that is being made at its end. */
export function createCompositionLibrary(document: Document, actions: CompositionLibraryActions) {
  // Reusing the button of a key keeps its listeners and lets it be focused later. Null is a valid
  // key here.
  const buttons = new Map<CompositionKey, HTMLButtonElement>()
  // Undefined means that nothing is being renamed; null cannot serve for that, because it names
  // the unsaved composition.
  let renamed: CompositionKey | undefined

  const list = element(document, 'div')
  const add = element(
    document,
    'button',
    { type: 'button', class: 'new-composition' },
    element(document, 'span', { 'aria-hidden': 'true' }, '＋'),
    element(document, 'span', {}, 'Новая композиция'),
  )
  add.addEventListener('click', () => actions.open(null))

  const name = element(document, 'input', {
    type: 'text',
    maxlength: LONGEST_NAME,
    autocomplete: 'off',
    'aria-label': 'Название композиции',
  })
  const cancel = element(document, 'button', { type: 'button' }, 'Отмена')
  const form = element(
    document,
    'form',
    { class: 'rename-form', hidden: true },
    name,
    element(document, 'button', { type: 'submit' }, 'Применить'),
    cancel,
  )
  const root = element(document, 'nav', { class: 'module-list', 'aria-label': 'Список композиций' }, list, form, add)

  function endRename(): void {
    // The key is set aside before it is cleared, so focus can return to its button. If the button
    // is gone, focus is not moved.
    const key = renamed
    renamed = undefined
    form.hidden = true
    if (key !== undefined) buttons.get(key)?.focus({ preventScroll: true })
  }

  form.addEventListener('submit', (event) => {
    event.preventDefault()
    const wanted = name.value.trim()
    // The form stays open after a valid name is handed on; closing it is left to a call of
    // endRename.
    if (wanted !== '' && renamed !== undefined) return actions.rename(renamed, wanted)
    // A name of spaces alone passes for filled in the browser, so the field is emptied before its
    // message is asked for.
    name.value = ''
    name.ariaInvalid = 'true'
    name.focus()
    actions.refuse(invalidFieldMessage(name))
  })
  form.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape') return
    // Keeps this Escape from also reaching handlers further up the page.
    event.stopPropagation()
    endRename()
  })
  cancel.addEventListener('click', endRename)

  function createEntry(key: CompositionKey): HTMLButtonElement {
    const button = element(
      document,
      'button',
      { type: 'button', class: 'row color-row' },
      element(document, 'span', { class: 'one-line' }),
    )
    button.addEventListener('click', () => actions.open(key))
    button.addEventListener('contextmenu', (event) => {
      event.preventDefault()
      actions.openMenu(key, event)
    })
    button.addEventListener('keydown', (event) => {
      // The menu key and Shift+F10 open the menu from the keyboard. With no pointer position, the
      // lower left corner of the button is used.
      if (event.key !== 'ContextMenu' && !(event.key === 'F10' && event.shiftKey)) return
      event.preventDefault()
      const { left, bottom } = button.getBoundingClientRect()
      actions.openMenu(key, { clientX: left, clientY: bottom })
    })
    return button
  }

  return {
    root,
    paint(entries: readonly LibraryEntry[], current: CompositionKey | undefined, canAdd: boolean): void {
      const keys = new Set(entries.map(({ key }) => key))
      for (const key of buttons.keys()) if (!keys.has(key)) buttons.delete(key)
      // Runs after the stale buttons are dropped, so endRename finds no button and does not focus
      // a vanished entry.
      if (renamed !== undefined && !keys.has(renamed)) endRename()
      const drawn = entries.map((entry) => {
        const button = buttons.get(entry.key) ?? createEntry(entry.key)
        buttons.set(entry.key, button)
        button.translate = isStudioMadeName(entry.name)
        // The text is written only when the name differs, which leaves unchanged entries
        // untouched.
        if (interfaceSourceText(button) !== entry.name && button.firstElementChild)
          button.firstElementChild.textContent = entry.name
        button.title = entry.name
        // An empty value removes the property, so a reused button does not keep an old color.
        button.style.setProperty('--queue-color', entry.color ?? '')
        setControlActive(button, entry.key === current)
        return button
      })
      arrangeChildren(list, drawn)
      add.disabled = !canAdd
    },
    startRename(key: CompositionKey, present: string): void {
      renamed = key
      form.hidden = false
      name.value = present
      // Clears the mark that a refused name may have left.
      name.ariaInvalid = null
      name.focus()
      name.select()
    },
    endRename,
    focus: (key: CompositionKey) => buttons.get(key)?.focus({ preventScroll: true }),
  }
}
