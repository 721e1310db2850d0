import { interfaceSourceAttribute } from '../../localization/page-source-texts.ts'
import { element, setControlActive, setControlTitle } from '../toolkit/element.ts'
import { settingRow } from '../toolkit/setting-row.ts'

export const UNNAMED_DESTINATION = 'Площадка'
const LONGEST_NAME = 128

/** Names that a server has until the operator finds a better one. */
const isUsualName = (name: string): boolean => /^Площадка(?: [1-9]\d*)?$/.test(name)

export interface ShownDestination {
  readonly id: string
  readonly name: string
  readonly enabled: boolean
  readonly endpoint: string
  /** Whether a key is stored. The key itself never comes to a page. */
  readonly secretConfigured: boolean
}

/** One server of the stream. Its key can be typed, replaced and deleted, but not read. */
export function createDestinationCard(document: Document, destination: ShownDestination) {
  const { id, secretConfigured } = destination
  const givenName = destination.name || UNNAMED_DESTINATION
  const name = element(document, 'input', {
    type: 'text',
    maxlength: LONGEST_NAME,
    'aria-label': 'Название площадки',
    'data-stream-name': true,
    value: givenName,
    'data-localize-value': isUsualName(givenName),
  })
  const enabled = element(document, 'input', {
    type: 'checkbox',
    role: 'switch',
    'aria-label': 'Использовать площадку',
    title: 'Использовать площадку',
    'data-stream-enabled': true,
  })
  enabled.checked = destination.enabled
  const remove = element(document, 'button', { type: 'button', class: 'icon-button', 'data-stream-remove': true }, '×')
  setControlTitle(remove, 'Удалить площадку')
  const endpoint = element(document, 'input', {
    type: 'url',
    placeholder: 'rtmps://сервер/трансляция',
    autocomplete: 'off',
    'data-stream-endpoint': true,
  })
  endpoint.value = destination.endpoint
  const secret = element(document, 'input', {
    type: 'password',
    autocomplete: 'new-password',
    placeholder: secretConfigured ? 'Ключ сохранён' : 'Не задан',
    'data-stream-secret': true,
  })
  const clear = element(document, 'button', { type: 'button', 'data-stream-secret-clear': true }, 'Удалить сохранённый ключ')

  const root = element(
    document,
    'div',
    { class: 'destination-card', role: 'group', 'data-stream-destination': id },
    element(document, 'div', { class: 'destination-head' }, name, enabled, remove),
    settingRow(document, 'Сервер RTMP/RTMPS', endpoint),
    settingRow(document, 'Ключ трансляции', secret, clear),
  )
  let isClearing = false
  function markClearing(isMarked: boolean): void {
    isClearing = isMarked
    root.dataset['secretClear'] = String(isMarked)
    setControlActive(clear, isMarked)
  }

  /** A name that nobody has touched is stored as it was, whatever language shows it. */
  const nameToStore = () => (name.value === name.defaultValue ? interfaceSourceAttribute(name, 'value') : name.value)?.trim()

  return {
    id,
    root,
    name,
    clearSecret(): void {
      markClearing(true)
      secret.value = ''
      secret.placeholder = 'Ключ будет удалён при сохранении'
    },
    /** A new key takes the place of the stored one, so that there is nothing to delete. */
    followSecret(): void {
      if (secret.value.trim() !== '' && isClearing) markClearing(false)
    },
    /** Without a key the stored one stays; an empty one deletes it. */
    read() {
      const typed = secret.value.trim()
      return {
        id,
        name: nameToStore() || UNNAMED_DESTINATION,
        enabled: enabled.checked,
        endpoint: endpoint.value.trim(),
        ...(isClearing ? { secret: '' } : typed !== '' && { secret: typed }),
      }
    },
  }
}

export type DestinationCard = ReturnType<typeof createDestinationCard>
