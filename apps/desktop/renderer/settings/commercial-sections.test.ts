// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { createCommercialSections } from './commercial-sections.ts'

test('what is written while a ticket is on its way stays', async () => {
  const place = { isActive: () => true, isShown: () => true, isDisposed: () => false, run: async () => {} }
  const { updates, support } = createCommercialSections({
    document,
    commercial: { command: async <Answer>() => ({ ticket: { id: 7 } }) as Answer, subscribe: () => () => {} },
    places: { updates: place, support: place },
    readJournal: () => [],
  })
  document.body.replaceChildren(...support.page)
  const find = (mark: string) => document.querySelector<HTMLInputElement>(`[data-support-${mark}]`) ?? expect.unreachable(mark)
  const [subject, message, status] = [find('subject'), find('message'), find('status')]
  subject.value = 'Звук'
  message.value = 'Не слышно'
  support.clicks?.['data-support-send']?.(find('send'))
  message.value = 'И ещё вопрос'
  await vi.waitFor(() => expect(status.value).toBe('Обращение отправлено. Номер: 7.'))
  expect([subject.value, message.value]).toEqual(['', 'И ещё вопрос'])
  updates.dispose?.()
})
