import type { MainOutputResolution, MainOutputResolutionService } from '#application/output/main-output-resolution.ts'
import { MAIN_DIRECTION_ID } from '#contracts/output/directions.ts'
import { element } from '../toolkit/element.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'
import { offerChoices, settingNote, settingRow } from '../toolkit/setting-row.ts'
import type { OutputSettingsBlock } from './output-settings-block.ts'
import type { OutputCommandPort } from './output-settings-profile.ts'

type State = ReturnType<MainOutputResolutionService['state']>

const CHOICES = [
  { value: '1080p', text: 'Full HD · 1920 × 1080' },
  { value: '2160p', text: '4K UHD · 3840 × 2160' },
]
const NAMES: Readonly<Record<MainOutputResolution, string>> = { '1080p': 'Full HD', '2160p': '4K UHD' }
const ADVICE = 'Для сигнала 4K выберите режим 3840 × 2160 для внешнего экрана в настройках компьютера.'

/** How large the main program's picture is. */
export function createOutputResolutionBlock(
  document: Document,
  output: OutputCommandPort,
  report: (error: unknown) => void,
): OutputSettingsBlock & { readonly refresh: () => Promise<void> } {
  const select = element(document, 'select', { 'data-output-setting': 'resolution' })
  const status = settingNote(document)
  status.setAttribute('role', 'status')
  const root = settingRow(document, 'Разрешение Основного выхода', select, status)
  let isMain = true
  let state: State | undefined
  let target: MainOutputResolution | undefined
  let trouble = ''

  function draw(): void {
    root.hidden = !isMain || !state?.supported
    if (!state) return
    offerChoices(select, CHOICES, target ?? state.active)
    select.disabled = target !== undefined
    const doing = target ? `Подготовка ${NAMES[target]}…` : trouble || ADVICE
    status.textContent = `Кадр Студии: ${NAMES[state.active]}. ${doing}`
    status.classList.toggle('is-error', !target && trouble !== '')
  }

  async function change(): Promise<void> {
    if (!state?.supported || target) return
    target = select.value as MainOutputResolution
    trouble = ''
    draw()
    try {
      state = await output.command<State>({
        type: 'main-resolution-set',
        outputId: MAIN_DIRECTION_ID,
        resolution: target,
      })
    } catch (error) {
      trouble = `Переключение не выполнено. ${userFacingError(error)}`
      report(error)
    }
    target = undefined
    draw()
  }
  select.addEventListener('change', () => void change())

  return {
    root,
    show({ directionId }) {
      isMain = directionId === MAIN_DIRECTION_ID
      draw()
    },
    async refresh() {
      state = await output.command<State>({ type: 'main-resolution' })
      draw()
    },
  }
}
