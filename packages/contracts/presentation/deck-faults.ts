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
      'Окно показа LibreOffice Impress закрыто. Нажмите «Подготовка», чтобы открыть эту презентацию снова.',
    ),
  unavailable: (message = 'LibreOffice Impress не установлен.') => codedError('PPTX_APP_UNAVAILABLE', message),
})
