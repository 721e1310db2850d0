import { isStudioMadeName } from '../../localization/studio-made-name.ts'
import { FIT_CHOICES } from '../material/fit-choices.ts'
import { withPatch } from '../material/settings/material-records.ts'
import { fitOf } from '../scene/material-presentation-style.ts'
import { element } from '../toolkit/element.ts'
import type { StreamCatalogItem } from './stream-catalog-read-model.ts'
import type { MaterialPatch } from './stream-material-actions.ts'
import { canLoop, isAudible, isFootage, isSilent, volumeOf } from './stream-material-card.ts'

/** The few settings of a material that a workspace needs during the show. */
export function createStreamMaterialSettings(document: Document, change: (materialId: string, patch: MaterialPatch) => void) {
  const title = element(document, 'strong', {}, 'Настройки материала')
  const close = element(document, 'button', { type: 'button', class: 'icon-button', 'aria-label': 'Закрыть' }, '×')
  const name = element(document, 'input', { type: 'text', 'aria-label': 'Название' })
  const fit = element(
    document,
    'select',
    { 'aria-label': 'Отображение' },
    ...FIT_CHOICES.map(([value, text]) => element(document, 'option', { value }, text)),
  )
  const volume = element(document, 'input', { type: 'range', min: 0, max: 100, step: 1, 'aria-label': 'Громкость' })
  const volumeText = element(document, 'output')
  const line = (label: string, ...controls: readonly HTMLElement[]) =>
    element(document, 'label', { class: 'setting-line' }, element(document, 'span', {}, label), ...controls)
  const toggle = (label: string) =>
    element(document, 'input', { type: 'checkbox', role: 'switch', class: 'fills-line', 'aria-label': label })
  const muted = toggle('Без звука')
  const loop = toggle('Зациклить материал')
  const pingPong = toggle('Бесконечный реверсивный цикл')
  const volumeLine = line('Громкость', volume, volumeText)
  const mutedLine = line('Без звука', muted)
  const loopLine = line('Зациклить материал', loop)
  const pingPongLine = line('Бесконечный реверсивный цикл', pingPong)
  const root = element(
    document,
    'aside',
    { class: 'stream-material-settings', 'aria-label': 'Настройки материала', hidden: true },
    element(document, 'header', { class: 'section-title' }, title, close),
    line('Название', name),
    line('Отображение', fit),
    volumeLine,
    mutedLine,
    loopLine,
    pingPongLine,
  )
  let selected: string | undefined
  let opener: HTMLElement | undefined

  const patch = (fields: MaterialPatch) => {
    if (selected !== undefined) change(selected, fields)
  }
  for (const type of ['input', 'change']) name.addEventListener(type, () => patch({ name: name.value }))
  fit.addEventListener('change', () => patch({ fit: fit.value }))
  volume.addEventListener('input', () => {
    volumeText.textContent = `${volume.value}%`
    patch({ volume: Number(volume.value) })
  })
  muted.addEventListener('change', () => patch({ muted: muted.checked }))
  loop.addEventListener('change', () => patch({ loop: loop.checked }))
  pingPong.addEventListener('change', () => patch({ pingPong: pingPong.checked }))
  close.addEventListener('click', () => {
    hide()
    opener?.focus()
  })

  function hide(): void {
    selected = undefined
    root.hidden = true
  }

  return {
    root,
    open(materialId: string, from: HTMLElement): void {
      selected = materialId
      opener = from
    },
    /** Shows the selected material, or nothing when it is gone. */
    show(items: readonly StreamCatalogItem[], unsettledOf: (materialId: string) => MaterialPatch | undefined): void {
      if (selected === undefined) return
      const material = items.find((item) => item.material.id === selected)?.material
      if (!material) return hide()
      root.hidden = false
      title.textContent = material.name
      title.translate = isStudioMadeName(material.name)
      // As it was asked for: footage that runs forth and back takes minutes to make.
      const wanted = withPatch(material, unsettledOf(material.id) ?? {})
      const isHeld = (control: HTMLElement) => document.activeElement === control
      if (!isHeld(name)) name.value = wanted.name
      if (!isHeld(fit)) fit.value = fitOf(wanted)
      if (!isHeld(volume)) volume.value = String(volumeOf(wanted))
      volumeText.textContent = `${volume.value}%`
      muted.checked = isSilent(material)
      muted.disabled = isFootage(material)
      loop.checked = material.settings['loop'] === true
      pingPong.checked = wanted.settings['pingPong'] === true
      volumeLine.hidden = !isAudible(material)
      mutedLine.hidden = !isAudible(material)
      loopLine.hidden = !canLoop(material)
      pingPongLine.hidden = material.kind !== 'video'
    },
  }
}
