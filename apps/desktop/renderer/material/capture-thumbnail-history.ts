import { isRecord, isText, ownField } from '#contracts/core/shape.ts'
import type { Material } from '#contracts/project/project-document.ts'

const KEY = 'lyr2.capture-thumbnails.v1'
const LONGEST = 480_000
const FLUSH_MS = 160
const PICTURE = /^data:image\/(?:png|jpeg);base64,/

interface Stored {
  readonly source: string
  readonly url: string
}

type StoredMaterial = Pick<Material, 'id' | 'source'>

const isPicture = (url: unknown): url is string => isText(url) && url.length <= LONGEST && PICTURE.test(url)

/** A source that has changed its address is another one. */
const sourceText = ({ source }: StoredMaterial) =>
  JSON.stringify([source['captureKind'] ?? null, source.uri ?? null, source['browserUrl'] ?? null])

function readPairs(storage: Storage): readonly (readonly [string, Stored])[] {
  try {
    const pairs: unknown = JSON.parse(storage.getItem(KEY) ?? '[]')
    if (!Array.isArray(pairs)) return []
    return pairs.flatMap((pair: unknown) => {
      const [id, stored] = Array.isArray(pair) ? (pair as readonly unknown[]) : []
      const [source, url] = [ownField(stored, 'source'), ownField(stored, 'url')]
      return isText(id) && isRecord(stored) && isPicture(url) ? [[id, { source: String(source), url }] as const] : []
    })
  } catch {
    return []
  }
}

/** The last pictures of live sources, so that their cards show something at once after a restart. */
export function createCaptureThumbnailHistory(storage: Storage) {
  /** The oldest first. */
  const pictures = new Map(readPairs(storage))
  let timer: ReturnType<typeof setTimeout> | undefined

  function flush(): void {
    clearTimeout(timer)
    timer = undefined
    for (;;) {
      try {
        return storage.setItem(KEY, JSON.stringify([...pictures]))
      } catch (error) {
        const isFull = error instanceof DOMException && error.name === 'QuotaExceededError'
        if (!isFull || pictures.size <= 1) return
        for (const oldest of [...pictures.keys()].slice(0, Math.max(1, Math.floor(pictures.size / 4)))) pictures.delete(oldest)
      }
    }
  }
  const schedule = () => (timer ??= setTimeout(flush, FLUSH_MS))

  return Object.freeze({
    read(material: StoredMaterial): string {
      const stored = pictures.get(material.id)
      return stored?.source === sourceText(material) ? stored.url : ''
    },
    write(material: StoredMaterial, url: string): void {
      if (!isPicture(url)) return
      pictures.delete(material.id)
      pictures.set(material.id, { source: sourceText(material), url })
      schedule()
    },
    remove(materialId: string): void {
      if (pictures.delete(materialId)) schedule()
    },
    flush,
  })
}

export type CaptureThumbnailHistory = ReturnType<typeof createCaptureThumbnailHistory>
