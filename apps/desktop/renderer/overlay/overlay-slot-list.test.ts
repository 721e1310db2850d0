// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { createOverlaySlotList } from './overlay-slot-list.ts'

test('titles that nobody has named are told apart by whom they name', () => {
  const strip = document.createElement('div')
  const list = createOverlaySlotList({ document, strip, galleryCardClass: '', slotCount: 3 })
  const title = (name: string, text: string) => ({ kind: 'lower-third', name, text, visible: false }) as never
  list.paint([title('Нижняя треть', 'Анна Орлова\nредактор'), title('Ведущий', 'Олег'), null], 1)
  expect([...strip.children].map(({ textContent }) => textContent)).toEqual(['1Анна Орлова', '2Ведущий', '3Свободно'])
})
