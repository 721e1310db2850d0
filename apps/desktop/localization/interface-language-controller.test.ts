// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { createInterfaceLanguageController } from './interface-language-controller.ts'
import { createInterfaceTranslators } from './interface-translators.ts'
import { interfaceSourceAttribute, interfaceSourceText } from './page-source-texts.ts'

const words = [
  ['Закрыть', 'close'],
  ['Эфир', 'air'],
  ['Сеть', 'network'],
  ['Звук', 'sound'],
  ['Камера', 'camera'],
] as const

const PAGE = `
<button title="Закрыть">Закрыть</button>
<div class="media-item" data-material-id="a" title="Камера"><b class="media-title-name">Камера</b><i title="Звук">Звук</i></div>
<div class="media-item" data-material-id="b" data-localize-display-name title="Камера"></div>
<p translate="no" title="Звук">Звук <i>Эфир</i></p>
<select><option>Эфир</option></select>
<em data-lyr-health-label="Сеть" title="Сеть · Связь · Звук"></em>
<s data-send-source="x" aria-label="Звук → Эфир"></s>
<u data-mac-audio-route="x" aria-label="Звук: Эфир"></u>
<textarea placeholder="Звук">Звук</textarea>
<input value="Звук"><input data-localize-value="" value="Звук">`

function openPage() {
  document.body.innerHTML = PAGE
  const load = createInterfaceTranslators(async (language) => words.map(([source, word]) => [source, `${language} ${word}`]))
  return createInterfaceLanguageController({ document, loadTranslator: load })
}
const later = () => new Promise((resolve) => setTimeout(resolve))

test('a page changes its language and back, and leaves alone what the operator wrote', async () => {
  const controller = openPage()
  const before = document.body.innerHTML
  expect(await controller.setLanguage('ru')).toBe(false)
  expect(await controller.setLanguage('de')).toBe(true)
  expect(document.documentElement.lang).toBe('de')
  expect(document.body.innerHTML).toBe(`
<button title="de close">de close</button>
<div class="media-item" data-material-id="a" title="Камера"><b class="media-title-name">Камера</b><i title="de sound">de sound</i></div>
<div class="media-item" data-material-id="b" data-localize-display-name="" title="de camera"></div>
<p translate="no" title="Звук">Звук <i>Эфир</i></p>
<select><option value="Эфир">de air</option></select>
<em data-lyr-health-label="de network" title="de network · Связь · de sound"></em>
<s data-send-source="x" aria-label="de sound → de air"></s>
<u data-mac-audio-route="x" aria-label="Звук: de air"></u>
<textarea placeholder="de sound">Звук</textarea>
<input value="Звук"><input data-localize-value="" value="de sound">`)
  expect(interfaceSourceText(document.querySelector('button'))).toBe('Закрыть')
  expect(interfaceSourceAttribute(document.querySelector('s')!, 'aria-label')).toBe('Звук → Эфир')
  expect(await controller.setLanguage('ru')).toBe(true)
  expect(document.body.innerHTML).toBe(before.replace('<option>', '<option value="Эфир">'))
})

test('cards that nobody sees follow in the newest language', async () => {
  const controller = openPage()
  document.body.innerHTML = '<div class="media-item out-of-sight"><i title="Звук">Звук</i></div>'.repeat(50)
  await controller.setLanguage('fr')
  await controller.setLanguage('de')
  // Chosen once more, it changes nothing and must not stop them.
  await controller.setLanguage('de')
  await vi.waitFor(() => expect(document.body.textContent).toBe('de sound'.repeat(50)))
  controller.dispose()
})

test('what the page writes later is translated, and what it copies keeps its source', async () => {
  const controller = openPage()
  const [slow, quick] = await Promise.all([controller.setLanguage('de'), controller.setLanguage('fr')])
  expect([slow, quick]).toEqual([false, true])
  const button = document.querySelector('button')!
  button.textContent = 'Эфир'
  button.title = 'Камера'
  button.insertAdjacentHTML('afterend', '<label title="Звук">Звук</label>')
  await later()
  const label = document.querySelector('label')!
  expect([button.outerHTML, label.outerHTML]).toEqual([
    '<button title="fr camera">fr air</button>',
    '<label title="fr sound">fr sound</label>',
  ])
  label.firstChild!.nodeValue = `${label.textContent}`
  await controller.setLanguage('ru')
  expect(label.outerHTML).toBe('<label title="Звук">Звук</label>')
  controller.dispose()
  expect(await controller.setLanguage('de')).toBe(false)
})
