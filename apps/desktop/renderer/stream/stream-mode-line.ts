import { element } from '../toolkit/element.ts'
import type { StreamCatalogSnapshot } from './stream-catalog-read-model.ts'
import type { OutputStatuses } from './stream-output-controls.ts'
import { materialOn } from './stream-transport-state.ts'

/** A stream that is on its way: the network may be away for minutes. */
const STREAM_COMES: Readonly<Record<string, string>> = { connecting: 'Подключение…', reconnecting: 'Переподключение…' }

/** What becomes of the pictures: whether they are streamed, and whether they are recorded. */
export function statusText({ stream, record }: OutputStatuses): string {
  const isLive = stream.state === 'live'
  if (record.state === 'recording') return isLive ? 'Трансляция + запись' : 'Только локальная запись'
  if (isLive) return 'Трансляция без записи'
  const coming = STREAM_COMES[stream.state]
  if (coming) return coming
  return record.state === 'finalizing' ? 'Запись сохраняется' : 'Трансляция и запись выключены'
}

export const mixNumber = (mixId: string | null | undefined): string => mixId?.split('-').at(-1) ?? ''

/** The line above the stages of the stream: what becomes of the pictures, which ones they are, and what is wrong. */
export function createStreamModeLine(document: Document, line: HTMLElement) {
  let drawn = ''

  return {
    /** The same words stand there once, and empty ones not at all. */
    show(snapshot: StreamCatalogSnapshot, outputs: OutputStatuses, words: readonly string[]): void {
      const { liveMode, liveMixId } = snapshot.scene
      const own = materialOn(snapshot, 'live')
      const shown =
        liveMode === 'mix'
          ? `микс физического выхода ${mixNumber(liveMixId)}`
          : liveMode === 'mirror'
            ? 'зеркало студии'
            : (own?.material.name ?? 'собственная сцена')
      const parts = [statusText(outputs), ' · ', shown]
      const troubles = [...new Set(words)].filter(Boolean)
      const key = [...parts, ...troubles].join('\n')
      if (key === drawn) return
      drawn = key
      // Each part is translated by itself; the name of a material is not.
      line.replaceChildren(
        ...parts.map((part, index) => element(document, 'span', { translate: own && index === 2 ? 'no' : null }, part)),
        ...troubles.map((trouble) => element(document, 'span', { class: 'is-error', title: trouble }, trouble)),
      )
    },
  }
}
