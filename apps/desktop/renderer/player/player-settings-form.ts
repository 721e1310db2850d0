import { PLAYER_SETTINGS, type PlayerSettings } from '#contracts/player/player-set.ts'
import { setControlActive } from '../toolkit/element.ts'
import { pageElement } from '../toolkit/page-element.ts'

type Name = keyof PlayerSettings

/** How tracks follow each other. The form shows what the player has and sends all of it with every change. */
export function bindPlayerSettingsForm(
  document: Document,
  { onChange, signal }: { readonly onChange: (patch: Partial<PlayerSettings>) => void; readonly signal: AbortSignal },
) {
  const form = pageElement<HTMLFormElement>(document, '#musicSettings')
  const opener = pageElement<HTMLButtonElement>(document, '#musicSettingsBtn')
  const fields = [...form.querySelectorAll<HTMLInputElement>('input[name]')].filter(({ name }) =>
    Object.hasOwn(PLAYER_SETTINGS, name),
  )
  const valueOf = (field: HTMLInputElement) => (field.type === 'checkbox' ? field.checked : Number(field.value))

  function show(isOpen: boolean): void {
    const hadFocus = form.contains(document.activeElement)
    form.hidden = !isOpen
    setControlActive(opener, isOpen)
    if (hadFocus) opener.focus({ preventScroll: true })
  }
  opener.addEventListener('click', () => show(form.hidden !== false), { signal })
  pageElement(form, '#musicSettingsClose').addEventListener('click', () => show(false), { signal })
  form.addEventListener('submit', (event) => event.preventDefault(), { signal })
  form.addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Escape') return
      event.stopPropagation()
      show(false)
    },
    { signal },
  )
  form.addEventListener('change', () => onChange(Object.fromEntries(fields.map((field) => [field.name, valueOf(field)]))), {
    signal,
  })

  return (settings: PlayerSettings): void => {
    for (const field of fields) {
      if (field === document.activeElement && field.type !== 'checkbox') continue
      const value = settings[field.name as Name]
      if (typeof value === 'boolean') field.checked = value
      else field.value = String(value)
    }
  }
}
