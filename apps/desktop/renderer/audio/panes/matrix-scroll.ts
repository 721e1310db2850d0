import { element, setControlTitle } from '../../toolkit/element.ts'

/** The width of a column that can't be measured. */
const USUAL_WIDTH = 146

/** Two buttons that move the matrix by whole destinations, as long as it is wider than its place. */
export function createMatrixScroll(document: Document, area: HTMLElement) {
  const button = (text: string, title: string, next: (place: number, width: number) => number) => {
    const created = element(document, 'button', { type: 'button', class: 'icon-button' }, text)
    setControlTitle(created, title)
    created.addEventListener('click', () => {
      const width = area.querySelector('th + th')?.getBoundingClientRect().width || USUAL_WIDTH
      area.scrollTo({ left: next(area.scrollLeft, width) * width })
    })
    return created
  }
  const left = button('←', 'Прокрутить звуковую матрицу влево', (place, width) => Math.ceil((place - 1) / width) - 1)
  const right = button('→', 'Прокрутить звуковую матрицу вправо', (place, width) => Math.floor((place + 1) / width) + 1)
  const root = element(document, 'div', { class: 'matrix-scroll' }, left, right)

  function update(): void {
    const rest = area.scrollWidth - area.clientWidth
    root.hidden = rest < 2
    left.disabled = area.scrollLeft <= 1
    right.disabled = rest - area.scrollLeft <= 1
  }
  const sizes = new ResizeObserver(update)
  sizes.observe(area)
  area.addEventListener('scroll', update)

  return { root, update, dispose: () => sizes.disconnect() }
}
