import { isPhysicalOutputDisplay } from '#contracts/output/directions.ts'
import { isShowing } from '#contracts/output/output-snapshot.ts'
import type { DisplayRecord } from '#ports/output/display-output.ts'
import { element } from '../toolkit/element.ts'
import { offerChoices, settingNote, settingRow, showTrouble } from '../toolkit/setting-row.ts'
import type { EditedOutput, OutputSettingsBlock } from './output-settings-block.ts'
import type { OutputCommandPort } from './output-settings-profile.ts'

export interface OutputDisplayBlock extends OutputSettingsBlock {
  /** Asks again which displays there are. */
  readonly refresh: () => Promise<void>
}

const AUTOMATIC = 'current'

function conflictText({ directionId, settings, outputs }: EditedOutput): string {
  const other = outputs.find(
    ({ id, displayId, state }) => id !== directionId && displayId === settings.outputDisplayId && isShowing(state),
  )
  return other ? `Экран занят выходом «${other.name}». Для эфира выберите другой экран или выключите этот выход.` : ''
}

/** On which display the output stands. */
export function createOutputDisplayBlock(
  document: Document,
  output: OutputCommandPort,
  choose: (displayId: string) => void,
): OutputDisplayBlock {
  const select = element(document, 'select', { 'data-output-setting': 'outputDisplayId' })
  const conflict = settingNote(document)
  conflict.setAttribute('role', 'status')
  let displays: readonly DisplayRecord[] | undefined
  let chosen = AUTOMATIC
  let reads = 0
  select.addEventListener('change', () => choose(select.value))

  function draw(): void {
    const known = (displays ?? []).map(({ id, name, width, height }) => ({
      value: String(id),
      text: `${name} · ${width} × ${height}`,
    }))
    const isMissing = displays !== undefined && chosen !== AUTOMATIC && !known.some(({ value }) => value === chosen)
    const found = known.length > 0 ? 'Автоматически — внешний экран' : 'Внешний экран не подключён'
    const automatic = displays ? found : 'Автоматически: внешний экран'
    const missing = { value: chosen, text: 'Выбранное устройство недоступно', disabled: true }
    offerChoices(select, [{ value: AUTOMATIC, text: automatic }, ...known, ...(isMissing ? [missing] : [])], chosen)
  }

  return {
    root: settingRow(document, 'Экран вывода', select, conflict),
    show(edited) {
      chosen = edited.settings.outputDisplayId
      draw()
      showTrouble(conflict, conflictText(edited))
    },
    async refresh() {
      const own = (reads += 1)
      const found = await output.command<readonly DisplayRecord[]>({ type: 'displays' })
      if (own !== reads) return
      displays = found.filter((display) => isPhysicalOutputDisplay(display, { allowPrimary: true }))
      draw()
    },
  }
}
