import { textOf } from '#contracts/core/shape.ts'
import type { Material } from '#contracts/project/project-document.ts'
import { pictureSettingsOf } from './material-records.ts'
import type { MaterialPatch } from './patch-queue.ts'
import { isSettingControl, isUnfinished, writeField, type SettingControl } from './setting-fields.ts'
import type { SettingsDesk } from './settings-section.ts'

export interface CommonControlsOptions {
  readonly desk: Pick<SettingsDesk, 'document' | 'opened' | 'send'>
  /** Changes of a material that its owner has not answered yet. */
  readonly unsettled: (materialId: string) => MaterialPatch | undefined
  readonly signal: AbortSignal
}

/** While a slider moves nothing is sent. */
const SLIDER_PAUSE_MS = 180
const TEXTS: readonly string[] = ['name', 'fit']

const isSlider = (control: SettingControl) => control.type === 'range'
const valueOf = (control: SettingControl) =>
  TEXTS.includes(control.dataset['setting'] ?? '') ? control.value : Number(control.value)

/** The fields and sliders of what every kind of material has, wherever they stand in the panel. */
export function createCommonControls(root: HTMLElement, { desk, unsettled, signal }: CommonControlsOptions) {
  const { document, opened, send } = desk
  const controls = [...root.querySelectorAll<SettingControl>('[data-setting]')]
  /** What held before a number was typed. */
  let typed: { readonly materialId: string; readonly before: MaterialPatch } | undefined

  function follow({ target, type }: Event): void {
    const field = isSettingControl(target) ? target.dataset['setting'] : undefined
    if (!isSettingControl(target) || field === undefined) return
    const record = opened()
    if (isUnfinished(target)) {
      // A field that was left empty says again what holds.
      if (type === 'change' && record) writeField(target, String(pictureSettingsOf(record.material)[field as 'scale']))
      return
    }
    if (type === 'input') send({ [field]: valueOf(target) }, { deferMs: isSlider(target) ? SLIDER_PAUSE_MS : 0 })
    else if (isSlider(target)) send({ [field]: valueOf(target) }, { final: true })
  }

  function beginTyping({ target }: Event): void {
    const record = opened()
    if (!record || !(target instanceof HTMLInputElement) || target.type !== 'number') return
    const { id } = record.material
    const field = target.dataset['setting']
    if (field === undefined || unsettled(id)) return
    typed = { materialId: id, before: { [field]: pictureSettingsOf(record.material)[field as 'scale'] } }
  }

  for (const type of ['input', 'change']) root.addEventListener(type, follow, { signal })
  for (const type of ['focusin', 'change']) root.addEventListener(type, beginTyping, { signal })

  return Object.freeze({
    /** A number that is just being typed anew is left alone. */
    show(material: Material): void {
      const values: Readonly<Record<string, unknown>> = { ...pictureSettingsOf(material), name: material.name }
      for (const control of controls) {
        if (control === document.activeElement && isUnfinished(control)) continue
        const value = values[control.dataset['setting'] ?? '']
        writeField(control, typeof value === 'number' ? String(value) : textOf(value))
      }
    },
    /** Each key goes on air: of 600, which is too much, the 60 before it would stay there. */
    takeBackTyped(materialId: string, refused: MaterialPatch): void {
      if (!typed || typed.materialId !== materialId || materialId !== opened()?.material.id) return
      const isTyped = Object.entries(typed.before).some(([field, value]) => field in refused && refused[field] !== value)
      if (isTyped) send(typed.before)
    },
  })
}
