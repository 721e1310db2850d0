import type { Shortage } from '#platform/shell.ts'
import type { MainSection, Root } from '../root.ts'

const SENTENCES: Readonly<Record<Shortage, readonly [message: string, detail: string]>> = {
  'painted-pages': [
    'Установленный браузер не может рисовать титры и веб-страницы для эфира.',
    'Фото, видео, PDF и композиции из них выходят в эфир как обычно.',
  ],
  'picture-memory': [
    'Заканчивается память для изображений.',
    'Эфир продолжается, но новые материалы могут не появиться. Закройте лишние программы и источники.',
  ],
}

/** The operator hears of it once each time, beside his window: nothing that he does on air has to wait for an answer. */
function tellShortages({ shell, texts: { text } }: Root): void {
  const told = new Set<Shortage>()
  shell.onShortage((what) => {
    if (told.has(what)) return
    told.add(what)
    const [message, detail] = SENTENCES[what]
    console.warn(`[LYR2 SHORTAGE] ${what}`)
    shell.dialogs
      .message(undefined, { warning: true, message: text(message), detail: text(detail), buttons: [text('Понятно')] })
      .catch((error: unknown) => console.error('[LYR2 SHORTAGE]', error))
      .finally(() => told.delete(what))
  })
}

export const shortagesSection: MainSection = {
  name: 'shortages',
  steps: { 74: tellShortages },
}
