import type { CommandTable } from '../core/command-table.ts'
import { namedErrors } from '../core/named-errors.ts'
import { patchOf } from '../core/patch.ts'
import { payloadCommandValidator, type PayloadCommandsOf } from '../core/payload-commands.ts'
import { accept, isBoolean, isFilledText, isOneOf, isWholeNumberFrom, ownField, shape } from '../core/shape.ts'
import { IMPORT_TARGET } from '../material/material-import.ts'
import { isMaterialSurface } from '../presentation/material-surfaces.ts'
import { PAGE_INTERVAL_MAX_MS, PAGE_INTERVAL_MIN_MS } from '../presentation/page-interval.ts'
import { isPageTransitionSetting, PAGE_TRANSITION_MAX_MS } from '../presentation/page-transition.ts'

const refuse = namedErrors('PdfCommandError')

const location = accept(isFilledText, () => refuse('PDF_LOCATION_REQUIRED', 'Для импорта PDF требуется location.'))
const materialId = (purpose: string) =>
  accept(isFilledText, () => refuse('PDF_MATERIAL_REQUIRED', `Для ${purpose} требуется materialId.`))
const surface = accept(isMaterialSurface, () => refuse('PDF_SURFACE_INVALID', 'Нужно указать Preview или Program.'))

const isObject = (value: unknown): value is object => typeof value === 'object' && value !== null

/** Whether the page is really turned to, or only looked at while the operator searches. */
export const readSelectPurpose = accept(isOneOf(['navigation', 'scrub-preview', null, undefined]), () =>
  refuse('PDF_SELECT_PURPOSE_INVALID', 'Неизвестный режим выбора страницы.'),
)

const readTransport = shape({
  materialId: materialId('управления PDF'),
  action: accept(isOneOf(['play', 'pause', 'stop', 'restart', 'toggle-loop']), () =>
    refuse('PDF_PLAYBACK_ACTION_INVALID', 'Действие воспроизведения PDF не поддерживается.'),
  ),
})

/** Looping belongs to the document, everything else to the place where it is shown. */
function readPlayback(payload: unknown) {
  const transport = readTransport(payload)
  return { ...transport, surface: transport.action === 'toggle-loop' ? undefined : surface(ownField(payload, 'surface')) }
}

/** How the pages of a document turn by themselves. Slide shows take the same settings. */
export const readPageSettings = shape({
  materialId: materialId('настроек PDF'),
  patch: patchOf(
    {
      autoplay: accept(isBoolean, () => refuse('PDF_AUTOPLAY_INVALID', 'Автопоказ должен быть включён или выключен.')),
      loop: accept(isBoolean, () => refuse('PDF_LOOP_INVALID', 'Цикл должен быть включён или выключен.')),
      intervalMs: accept(isWholeNumberFrom(PAGE_INTERVAL_MIN_MS, PAGE_INTERVAL_MAX_MS), () =>
        refuse('PDF_INTERVAL_INVALID', 'Интервал PDF должен быть от 250 мс до 1 часа.'),
      ),
      transitionType: accept(isPageTransitionSetting, () => refuse('PDF_TRANSITION_INVALID', 'Переход PDF не поддерживается.')),
      transitionDurationMs: accept(isWholeNumberFrom(0, PAGE_TRANSITION_MAX_MS), () =>
        refuse('PDF_TRANSITION_DURATION_INVALID', 'Длительность перехода PDF должна быть от 0 до 10 секунд.'),
      ),
    },
    {
      notARecord: () => refuse('PDF_SETTINGS_INVALID', 'Нужны настройки PDF.'),
      unknownKey: (key) => refuse('PDF_SETTING_UNSUPPORTED', 'Настройка PDF не поддерживается.', { key }),
    },
  ),
})

const PAYLOADS = {
  'material.pdf.import.v1': shape({ location, ...IMPORT_TARGET }),
  'material.pdf.remove.v1': shape({ materialId: materialId('удаления PDF') }),
  'pdf.page.select.v1': shape({
    purpose: readSelectPurpose,
    materialId: materialId('выбора страницы'),
    page: accept(isWholeNumberFrom(1), () => refuse('PDF_PAGE_INVALID', 'Номер страницы PDF должен быть целым числом от 1.')),
    surface,
  }),
  'pdf.playback.control.v1': readPlayback,
  'pdf.settings.update.v1': readPageSettings,
} satisfies CommandTable

export type PdfCommand = PayloadCommandsOf<typeof PAYLOADS>

/** Hands the command on as it is, or refuses it. */
export const validatePdfCommand = payloadCommandValidator(PAYLOADS, {
  refuse,
  codePrefix: 'PDF',
  subject: 'PDF',
  readPayload: accept(isObject, () => refuse('PDF_COMMAND_PAYLOAD_INVALID', 'Нужны параметры команды PDF.')),
})
