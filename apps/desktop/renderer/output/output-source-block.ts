import { isAdditionalDirection, type DirectionId } from '#contracts/output/directions.ts'
import { element } from '../toolkit/element.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'
import { offerChoices, settingNote, settingRow, showTrouble } from '../toolkit/setting-row.ts'
import type { OutputSettingsBlock } from './output-settings-block.ts'

const CHOICES = [
  { value: 'independent', text: 'Самостоятельный выход' },
  { value: 'main', text: 'Повторять основной выход' },
]

/** Whether a further output has a program of its own. */
export function createOutputSourceBlock(
  document: Document,
  change: (outputId: DirectionId, sourceMode: string) => Promise<unknown>,
): OutputSettingsBlock {
  const select = element(document, 'select', { 'data-output-setting': 'sourceMode' })
  const hint = settingNote(document, 'Кадры, переходы и оверлеи общие. Геометрия и звук настраиваются для каждой линии.')
  const status = settingNote(document)
  status.setAttribute('role', 'status')
  const root = settingRow(document, 'Источник изображения', select, hint, status)
  let directionId: DirectionId = 'main'
  let shown = ''

  select.addEventListener('change', () => {
    const outputId = directionId
    select.disabled = true
    showTrouble(status, '')
    change(outputId, select.value)
      .catch((error: unknown) => outputId === directionId && showTrouble(status, userFacingError(error)))
      .finally(() => {
        select.disabled = false
        // What was refused shows again what holds.
        select.value = shown
      })
  })

  return {
    root,
    show(output) {
      if (output.directionId !== directionId) showTrouble(status, '')
      directionId = output.directionId
      shown = output.sourceMode
      root.hidden = !isAdditionalDirection(directionId)
      hint.hidden = shown !== 'main'
      if (!select.disabled) offerChoices(select, CHOICES, shown)
    },
  }
}
