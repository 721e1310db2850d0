import { fileNameOf } from '#contracts/material/file-names.ts'
import { element } from '../toolkit/element.ts'

/** Most files are there before anybody could read that they come. */
const SHOWN_AFTER = 500
const READABLE_FOR = 4000

/**
 * Says where files are added that one is on its way: a slide show is printed first, and a share may be slow. One that goes to
 * another page than the operator sees is always named, with its page: nothing else shows him what became of it.
 */
export function createMaterialImportProgress(document: Document, ...places: readonly HTMLElement[]) {
  const lines = places.map((place) => {
    const line = element(document, 'small', { class: 'import-progress', hidden: true })
    place.append(line)
    return line
  })
  let timer: ReturnType<typeof setTimeout> | undefined
  let goesElsewhere = false

  function setHidden(hidden: boolean): void {
    clearTimeout(timer)
    timer = undefined
    for (const line of lines) line.hidden = hidden
  }
  const hide = () => setHidden(true)

  return {
    show(location: string | null, otherPage?: string): void {
      if (location === null) {
        if (!goesElsewhere) return hide()
        clearTimeout(timer)
        timer = setTimeout(hide, READABLE_FOR)
        return
      }
      const name = fileNameOf(location)
      goesElsewhere = otherPage !== undefined
      for (const line of lines) line.textContent = goesElsewhere ? `На страницу «${otherPage}»: ${name}` : `Подготовка ${name}…`
      // Words that are about to go stay for the next file.
      if (goesElsewhere || lines.some(({ hidden }) => !hidden)) setHidden(false)
      else timer ??= setTimeout(() => setHidden(false), SHOWN_AFTER)
    },
    dispose: hide,
  }
}
