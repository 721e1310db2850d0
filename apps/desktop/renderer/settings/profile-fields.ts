import { element } from '../toolkit/element.ts'
import { offerChoices, settingRow } from '../toolkit/setting-row.ts'

type ProfileControl = HTMLInputElement | HTMLSelectElement

export interface ProfileField {
  readonly name: string
  readonly label: string
  /** A number between these. */
  readonly range?: { readonly min: number; readonly max: number; readonly step: number | 'any' }
  /** One of these: value and text. */
  readonly words?: readonly (readonly [string, string])[]
}

/** The picture of a stream or a recording. Encoders take whole pixels in pairs. */
export const PICTURE_FIELDS: readonly ProfileField[] = [
  { name: 'width', label: 'Ширина', range: { min: 320, max: 7680, step: 2 } },
  { name: 'height', label: 'Высота', range: { min: 180, max: 4320, step: 2 } },
  { name: 'fps', label: 'Кадров в секунду', words: ['25', '30', '50', '60'].map((fps) => [fps, fps]) },
]

/** The controls of an encoding profile. Each carries the given mark with the name of its field. */
export function createProfileFields(document: Document, mark: string, fields: readonly ProfileField[]) {
  const controls = new Map<string, ProfileControl>()

  function createControl({ name, range, words = [] }: ProfileField): ProfileControl {
    if (range) return element(document, 'input', { type: 'number', required: true, ...range, [mark]: name })
    const select = element(document, 'select', { [mark]: name })
    offerChoices(
      select,
      words.map(([value, text]) => ({ value, text })),
      words[0]?.[0] ?? '',
    )
    return select
  }

  const rows = fields.map((field) => {
    const control = createControl(field)
    controls.set(field.name, control)
    return settingRow(document, field.label, control)
  })

  return {
    rows,
    controls: [...controls.values()],
    show(profile: Readonly<Record<string, string | number | undefined>>): void {
      for (const [name, control] of controls) control.value = String(profile[name] ?? '')
    },
    /** As typed: numbers where a number is asked for, an empty field as 0. */
    read: (): Readonly<Record<string, string | number>> =>
      Object.fromEntries(
        fields.map(({ name, range }) => {
          const value = controls.get(name)?.value ?? ''
          return [name, range || name === 'fps' ? Number(value) : value]
        }),
      ),
  }
}
