import { DRAGGED_MATERIAL } from '../project/catalog-drag.ts'

/** The material of the card at this place. */
const materialAt = (target: EventTarget | null): string | undefined =>
  target instanceof Element ? target.closest<HTMLElement>('[data-stream-material]')?.dataset['streamMaterial'] : undefined

/** Lets cards be dragged to another place among those of a workspace, and fetched from the main desk. */
export function bindMaterialDrag(grid: HTMLElement, receive: (materialId: string, droppedOn: string | undefined) => void): void {
  let pressed: EventTarget | null = null
  grid.addEventListener('pointerdown', ({ target }) => (pressed = target), { capture: true })
  grid.addEventListener('dragstart', (event) => {
    // The hand is on the level, and the card would follow it.
    if (pressed instanceof HTMLInputElement) return event.preventDefault()
    const materialId = materialAt(event.target)
    if (materialId) event.dataTransfer?.setData(DRAGGED_MATERIAL, materialId)
  })
  grid.addEventListener('dragover', (event) => {
    if (!event.dataTransfer?.types.includes(DRAGGED_MATERIAL)) return
    event.preventDefault()
    event.dataTransfer.dropEffect = 'copy'
  })
  grid.addEventListener('drop', (event) => {
    const materialId = event.dataTransfer?.getData(DRAGGED_MATERIAL)
    if (!materialId) return
    event.preventDefault()
    const droppedOn = materialAt(event.target)
    if (droppedOn !== materialId) receive(materialId, droppedOn)
  })
}
