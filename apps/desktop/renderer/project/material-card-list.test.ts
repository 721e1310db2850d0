// @vitest-environment happy-dom
import fc from 'fast-check'
import { expect, test } from 'vitest'
import { createMaterialCardList } from './material-card-list.ts'
import type { MaterialCardEntry } from './material-card.ts'

test('the list shows what it was handed last, and a card lives as long as its material', () => {
  // Seven ids and two names are few enough that successive renders often share, move, rename or
  // drop the same materials.
  const entry = fc.record({ id: fc.nat(6), name: fc.constantFrom('a', 'b') })
  const entries = fc.uniqueArray(entry, { selector: ({ id }) => id })
  fc.assert(
    fc.property(fc.array(entries), (renders) => {
      document.body.innerHTML = '<div id="list"></div>'
      const { element, render } = createMaterialCardList(document, '#list', 'image')
      const known = new Map<string, MaterialCardEntry>()
      let before = new Map<string, Element>()
      for (const wanted of renders) {
        const handed = wanted.map(({ id, name }) => {
          const key = `${id} ${name}`
          // The same id and name give the very same object, as the list compares entries by
          // identity. Fresh objects would make every entry look changed and leave the skipping of
          // unchanged ends untested.
          const same = known.get(key) ?? { material: { id: String(id), name }, status: 'ready' as const }
          known.set(key, same)
          return same
        })
        render(handed)
        const cards = [...element.children] as HTMLElement[]
        const shown = cards.map((card) => [card.dataset['materialId'], card.querySelector('.media-title-name')?.textContent])
        expect(shown).toEqual(handed.map(({ material }) => [material.id, material.name]))
        // A card whose id was in the previous render must be the same element, even if renamed or
        // moved. A new id is compared with itself and passes.
        for (const card of cards) expect(before.get(card.dataset['materialId'] ?? '') ?? card).toBe(card)
        // Only the last render counts: a material that was gone for one render may return with a
        // new card.
        before = new Map(cards.map((card) => [card.dataset['materialId'] ?? '', card]))
      }
    }),
  )
})
