import { element } from '../toolkit/element.ts'
import { readCaptureThumbnails, type CaptureThumbnailSource } from './capture-thumbnail-reader.ts'
import { observeCardMotion } from './card-visibility.ts'

export interface SourceThumbnailOptions<Source extends CaptureThumbnailSource> {
  readonly document: Document
  readonly source: Source
  readonly readThumbnail: (id: string, source: Source) => Promise<string>
  readonly isCurrent?: () => boolean
}

/** A small picture of a live source that moves as long as somebody can see it. */
export function createSourceThumbnail<Source extends CaptureThumbnailSource>({
  document,
  source,
  readThumbnail,
  isCurrent = () => true,
}: SourceThumbnailOptions<Source>): HTMLElement {
  const area = element(document, 'div', { class: 'source-thumbnail' })
  area.dataset['thumbnailState'] = 'loading'
  let picture: HTMLImageElement | undefined

  function paint(url: string): void {
    if (url === '') {
      area.dataset['thumbnailState'] = 'unavailable'
      area.replaceChildren('Предпросмотр недоступен')
      picture = undefined
      return
    }
    if (!picture) {
      picture = element(document, 'img', { alt: '', draggable: 'false' })
      area.replaceChildren(picture)
    }
    if (picture.getAttribute('src') === url) return
    picture.src = url
    area.dataset['thumbnailState'] = 'ready'
  }

  async function readFirst(): Promise<void> {
    const first = (url: string) => isCurrent() && !picture && paint(url)
    try {
      first(isCurrent() ? await readThumbnail(source.id, source) : '')
    } catch {
      first('')
    }
  }

  const given = source['thumbnailUrl']
  if (typeof given === 'string' && given !== '') paint(given)
  else {
    area.textContent = 'Загружаем изображение…'
    queueMicrotask(() => void readFirst())
  }
  let stop = () => {}
  observeCardMotion(area, (visible) => {
    stop()
    stop = visible ? readCaptureThumbnails(document, source, (url) => url !== '' && isCurrent() && paint(url)) : () => {}
  })
  return area
}
