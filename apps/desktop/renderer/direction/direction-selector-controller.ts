import { ADDITIONAL_DIRECTION_IDS, directionName, type AdditionalDirectionId } from '#contracts/output/directions.ts'
import { element } from '../toolkit/element.ts'
import { pageElement } from '../toolkit/page-element.ts'

export interface DirectionSelectorOptions {
  readonly document: Document
  readonly onOpen: (directionId: AdditionalDirectionId) => Promise<unknown>
}

/** The numbers in the title of Program: each opens the workspace of a further output. */
export function createDirectionSelectorController({ document, onOpen }: DirectionSelectorOptions) {
  const buttons = ADDITIONAL_DIRECTION_IDS.map((id, index) => {
    const title = directionName(id)
    const button = element(
      document,
      'button',
      { type: 'button', id: `direction-${id}`, title, 'aria-label': `Открыть ${title}` },
      String(index + 1),
    )
    button.addEventListener('click', () => {
      onOpen(id).catch((error: unknown) => console.error('[LYR2 DIRECTION WORKSPACE FAILED]', error))
    })
    return button
  })
  const row = element(
    document,
    'div',
    { class: 'direction-selector', role: 'group', 'aria-label': 'Физические выходы' },
    ...buttons,
  )
  pageElement(document, '.lyr-program-panel .lyr-panel-actions').before(row)
  return Object.freeze({ dispose: () => row.remove() })
}
