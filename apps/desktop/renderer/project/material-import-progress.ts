import { fileNameOf } from '#contracts/material/file-names.ts'
import { element } from '../toolkit/element.ts'

/** Most files are there before anybody could read that they come. */
const SHOWN_AFTER = 500

/** Says where files are added that one is on its way: a slide show is printed first, and a share may be slow. */
export function createMaterialImportProgress(document: Document, place: HTMLElement) {
  const line = element(document, 'small', { class: 'import-progress', hidden: true })
  place.append(line)
  let timer: ReturnType<typeof setTimeout> | undefined

  function hide(): void {
    clearTimeout(timer)
    timer = undefined
    line.hidden = true
  }

  return {
    show(location: string | null): void {
      if (location === null) return hide()
      line.textContent = `Подготовка ${fileNameOf(location)}…`
      timer ??= setTimeout(() => (line.hidden = false), SHOWN_AFTER)
    },
    dispose: hide,
  }
}
