import type { CaptureSourceEntry } from '#contracts/capture/capture-source.ts'
import { codedError, errorMessage } from '#contracts/core/coded-error.ts'
import { isOneOf, ownField } from '#contracts/core/shape.ts'
import { createCaptureAddCommand } from '#contracts/material/capture-command.ts'
import type { MaterialImportScope } from '#contracts/material/material-import.ts'
import { pageAddress } from '#platform/page/media-address.ts'
import { readCaptureThumbnails } from '../material/capture-thumbnail-reader.ts'
import { observeCardMotion } from '../material/card-visibility.ts'
import { element } from '../toolkit/element.ts'

export interface StreamSourcePickerOptions {
  readonly document: Document
  readonly list: HTMLElement
  readonly refreshButton: HTMLButtonElement
  readonly captureCommands: { handle(command: object): Promise<unknown> }
  readonly idFactory: () => string
  readonly now: () => string
  readonly getSession: () => unknown
  /** The catalogue that takes the new material. */
  readonly catalogScope: () => MaterialImportScope
  readonly listSources: () => Promise<readonly CaptureSourceEntry[]>
  readonly readSourceThumbnail: (source: CaptureSourceEntry, isCurrent: () => boolean) => Promise<string | null | undefined>
  /** Answers nothing when the operator chose something else meanwhile. */
  readonly assignPreview: (materialId: string) => Promise<unknown>
  readonly onSelected?: (materialId: string) => void
  readonly onError: (error: unknown) => void
}

const isOffered = isOneOf(['screen', 'window', 'device', 'browser'])

/** Lists what can be captured. One press makes it a material and puts it on Preview. */
export function createStreamSourcePicker({
  document,
  list,
  refreshButton,
  captureCommands,
  idFactory,
  now,
  getSession,
  catalogScope,
  listSources,
  readSourceThumbnail,
  assignPreview,
  onSelected = () => {},
  onError,
}: StreamSourcePickerOptions) {
  const bindings = new AbortController()
  const { signal } = bindings
  let listing = 0
  let adding: Promise<unknown> | undefined
  let stopWatching: readonly (() => void)[] = []

  const say = (text: string) => list.replaceChildren(element(document, 'p', { class: 'empty-place' }, text))

  function endWatching(): void {
    for (const stop of stopWatching) stop()
    stopWatching = []
  }

  function createCard(source: CaptureSourceEntry, isCurrent: () => boolean): HTMLElement {
    const picture = element(document, 'img', { alt: '', draggable: 'false', hidden: true })
    const thumbnail = element(document, 'span', { class: 'source-thumbnail', 'data-thumbnail-state': 'loading' }, picture)
    const choose = element(document, 'button', { type: 'button' }, 'Выбрать')
    const name = element(document, 'span', { class: 'one-line', translate: source.name ? 'no' : null }, source.name || 'Источник')
    const card = element(
      document,
      'div',
      { class: 'capture-source-card', title: source.name ?? null, 'data-stream-source': source.id },
      thumbnail,
      name,
      choose,
    )
    let shown = ''

    function show(url: string | null | undefined): void {
      if (!url) {
        if (!shown) thumbnail.dataset['thumbnailState'] = 'unavailable'
        return
      }
      shown = url
      picture.src = pageAddress(url)
      picture.hidden = false
      thumbnail.dataset['thumbnailState'] = 'ready'
    }

    if (source.thumbnailUrl) show(source.thumbnailUrl)
    else readSourceThumbnail(source, () => isCurrent() && list.getClientRects().length > 0).then(show, () => show(null))
    let stopLive = () => {}
    const stopMotion = observeCardMotion(thumbnail, (visible) => {
      stopLive()
      stopLive = visible ? readCaptureThumbnails(document, { ...source }, show) : () => {}
    })
    stopWatching = [
      ...stopWatching,
      () => {
        stopMotion()
        stopLive()
      },
    ]
    card.addEventListener('click', () => void select({ ...source, ...(shown && { thumbnailUrl: shown }) }, choose))
    return card
  }

  async function refresh(): Promise<void> {
    if (signal.aborted) return
    const own = (listing += 1)
    const isCurrent = () => own === listing && !signal.aborted
    endWatching()
    say('Поиск источников…')
    refreshButton.disabled = true
    try {
      const found = await listSources()
      if (!isCurrent()) return
      const sources = new Map(found.filter(({ kind }) => isOffered(kind)).map((source) => [source.id, source]))
      if (sources.size === 0) say('Доступные окна и экраны не найдены')
      else list.replaceChildren(...[...sources.values()].map((source) => createCard(source, isCurrent)))
    } catch (error) {
      if (!isCurrent()) return
      say(`Не удалось получить источники: ${errorMessage(error)}`)
      onError(error)
    } finally {
      if (isCurrent()) refreshButton.disabled = false
    }
  }

  async function select(source: CaptureSourceEntry, button: HTMLButtonElement): Promise<void> {
    if (button.disabled || signal.aborted) return
    const session = getSession()
    const isCurrent = () => !signal.aborted && session === getSession()
    button.disabled = true
    let own: Promise<unknown> | undefined
    try {
      const stamp = { commandId: idFactory(), createdAt: now() }
      own = captureCommands.handle(createCaptureAddCommand({ ...stamp, source, catalogScope: catalogScope() }))
      adding = own
      const answer = await own
      if (!isCurrent()) return
      const materialId = ownField(answer, 'materialId') ?? ownField(ownField(answer, 'material'), 'id')
      if (typeof materialId !== 'string') throw codedError('CAPTURE_MATERIAL_ID_MISSING', 'CAPTURE_MATERIAL_ID_MISSING')
      const shown = await assignPreview(materialId)
      if (shown !== undefined && isCurrent()) onSelected(materialId)
    } catch (error) {
      if (isCurrent()) onError(error)
    } finally {
      if (adding === own) adding = undefined
      button.disabled = false
    }
  }

  refreshButton.addEventListener('click', () => void refresh(), { signal })

  return Object.freeze({
    refresh,
    /** What becomes a material now. A take right after a pick means that source, and waits until it is sent to Preview. */
    picked: (): Promise<unknown> | undefined => adding,
    dispose(): void {
      bindings.abort()
      endWatching()
      list.replaceChildren()
    },
  })
}

export type StreamSourcePicker = ReturnType<typeof createStreamSourcePicker>
