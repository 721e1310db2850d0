import { codedError } from '../core/coded-error.ts'

/** What keeps a slide show from being used, in the words for the operator. */
export const deckFaults = Object.freeze({
  damaged: (code: 'PPT_PACKAGE_INVALID' | 'PPTX_PACKAGE_INVALID', cause?: unknown) =>
    codedError(code, 'Повреждённый файл PowerPoint.', { cause }),
  locked: (cause?: unknown) =>
    codedError('PPTX_PASSWORD_REQUIRED', 'Презентация защищена паролем. Сохраните её без пароля.', { cause }),
  showClosed: () =>
    codedError(
      'PPTX_SHOW_CLOSED',
      'Окно показа LibreOffice Impress закрыто. Нажмите «Подготовить», чтобы открыть эту презентацию снова.',
    ),
  showReplaced: (by: string) =>
    codedError(
      'PPTX_SHOW_REPLACED',
      `Показ закрыт: его место заняла презентация «${by}». Нажмите «Подготовить», чтобы открыть эту презентацию снова.`,
    ),
  allShown: (names: readonly string[]) =>
    codedError(
      'PPTX_SESSION_LIMIT',
      `Сразу могут работать три презентации, и все они сейчас на экранах: ${names.map((name) => `«${name}»`).join(', ')}. Уберите одну из них и повторите подготовку.`,
    ),
  unavailable: (message = 'LibreOffice Impress не установлен.') => codedError('PPTX_APP_UNAVAILABLE', message),
})
