import { isStudioMadeName } from '../../localization/studio-made-name.ts'
import type { SamplerController } from '../sampler/sampler-controller.ts'
import { element } from '../toolkit/element.ts'
import { offerChoices, settingNote, settingRow } from '../toolkit/setting-row.ts'
import { confirmStudioAction } from '../toolkit/studio-dialog.ts'
import type { SectionPlace, SettingsSection } from './settings-section.ts'

export type ClearableSampler = Pick<SamplerController, 'getSettingsSnapshot' | 'clearBank'>

const CLEAR = 'Очистить выбранный банк'

/** Frees all pads of a bank at once. */
export function createSamplerSection(document: Document, place: SectionPlace) {
  const bank = element(document, 'select', { 'data-sampler-settings-bank': true })
  const clear = element(
    document,
    'button',
    { type: 'button', class: 'danger', 'data-sampler-bank-clear': true, disabled: true },
    CLEAR,
  )
  let sampler: ClearableSampler | undefined

  function draw(): void {
    const { banks = [], activeBankId = '' } = sampler?.getSettingsSnapshot() ?? {}
    const chosen = banks.some(({ id }) => id === bank.value) ? bank.value : activeBankId
    offerChoices(
      bank,
      banks.map(({ id, name }) => ({ value: id, text: name, isOwnName: !isStudioMadeName(name) })),
      chosen,
    )
    clear.disabled = bank.value === ''
  }

  async function clearBank(): Promise<void> {
    const chosen = sampler?.getSettingsSnapshot().banks.find(({ id }) => id === bank.value)
    if (!sampler || !chosen) return
    const question = `Очистить все пэды банка «${chosen.name}»? Это действие нельзя отменить.`
    const options = { title: 'Очистка банка', acceptLabel: 'Очистить банк', danger: true }
    if ((await confirmStudioAction(document, question, options)) !== true) return
    await sampler.clearBank(chosen.id)
    draw()
  }

  const section: SettingsSection = {
    page: [
      element(
        document,
        'div',
        { class: 'settings-group' },
        element(document, 'h3', {}, 'Банки сэмплера'),
        settingRow(
          document,
          'Выбор банка',
          bank,
          settingNote(document, 'Очистка удалит все назначения пэдов только в выбранном банке'),
        ),
        settingRow(document, CLEAR, clear, settingNote(document, 'Действие потребует отдельного подтверждения')),
      ),
    ],
    clicks: { 'data-sampler-bank-clear': () => void place.run(clearBank) },
    activate: draw,
  }
  return {
    section,
    attachSampler(next: ClearableSampler): void {
      sampler = next
      if (place.isActive()) draw()
    },
  }
}
