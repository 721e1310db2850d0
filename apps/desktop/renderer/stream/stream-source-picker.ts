import type { CaptureSourceEntry } from '#contracts/capture/capture-source.ts'
import { codedError, errorMessage } from '#contracts/core/coded-error.ts'
import { isOneOf, ownField } from '#contracts/core/shape.ts'
import { createCaptureAddCommand } from '#contracts/material/capture-command.ts'
import type { MaterialImportScope } from '#contracts/material/material-import.ts'
import { pageAddress } from '#platform/page/media-address.ts'
import { isStudioMadeName } from '../../localization/studio-made-name.ts'
import { readCaptureThumbnails } from '../material/capture-thumbnail-reader.ts'
import { observeCardMotion } from '../material/card-visibility.ts'
import { element } from '../toolkit/element.ts'
import type { TakeDesk } from './take-desk.ts'
import type { TroubleWords } from './trouble-words.ts'
import type { WorkspaceCaptures } from './workspace-captures.ts'

export interface StreamSourcePickerOptions {
  readonly document: Document
  readonly list: HTMLElement
  readonly refreshButton: HTMLButtonElement
  /** Their owner comes later than the workspaces. */
  readonly captures: () => WorkspaceCaptures | undefined
  readonly captureCommands: { handle(command: object): Promise<unknown> }
  readonly desk: Pick<TakeDesk, 'pick'>
  readonly idFactory: () => string
  readonly now: () => string
  readonly getSession: () => unknown
  /** The catalogue that takes the new material. */
  readonly catalogScope: () => MaterialImportScope
  readonly assign: (materialId: string) => Promise<unknown>
  readonly onChosen: () => void
  readonly words: Pick<TroubleWords, 'run'>
}

const isOffered = isOneOf(['screen', 'window', 'device', 'browser'])

/** Lists what can be captured. One press makes it a material and puts it on Preview. */
export function createStreamSourcePicker({
  document,
  list,
  refreshButton,
  captures,
  captureCommands,
  desk,
  idFactory,
  now,
  getSession,
  catalogScope,
  assign,
  onChosen,
  words,
}: StreamSourcePickerOptions) {
  const bindings = new AbortController()
  const { signal } = bindings
  let listing = 0
  let stopWatching: readonly (() => void)[] = []

  const say = (text: string) => list.replaceChildren(element(document, 'p', { class: 'empty-place' }, text))

  function endWatching(): void {
    for (const stop of stopWatching) stop()
    stopWatching = []
  }

  function createCard(source: CaptureSourceEntry, readThumbnail: () => Promise<string | null | undefined>): HTMLElement {
    const picture = element(document, 'img', { alt: '', draggable: 'false', hidden: true })
    const thumbnail = element(document, 'span', { class: 'source-thumbnail', 'data-thumbnail-state': 'loading' }, picture)
    const button = element(document, 'button', { type: 'button' }, 'Выбрать')
    const isOwnName = source.name && !isStudioMadeName(source.name)
    const name = element(document, 'span', { class: 'one-line', translate: isOwnName ? 'no' : null }, source.name || 'Источник')
    const card = element(
      document,
      'div',
      { class: 'capture-source-card', title: source.name ?? null, 'data-stream-source': source.id },
      thumbnail,
      name,
      button,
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
    else readThumbnail().then(show, () => show(null))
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
    card.addEventListener('click', () => words.run(() => select({ ...source, ...(shown && { thumbnailUrl: shown }) }, button)))
    return card
  }

  async function refresh(): Promise<void> {
    const owner = captures()
    if (signal.aborted || !owner) return
    const own = (listing += 1)
    const isCurrent = () => own === listing && !signal.aborted
    const isSeen = () => isCurrent() && list.getClientRects().length > 0
    endWatching()
    say('Поиск источников…')
    refreshButton.disabled = true
    try {
      const found = await owner.listWorkspaceSources()
      if (!isCurrent()) return
      const sources = new Map(found.filter(({ kind }) => isOffered(kind)).map((source) => [source.id, source]))
      if (sources.size === 0) say('Доступные окна и экраны не найдены')
      else
        list.replaceChildren(
          ...[...sources.values()].map((source) => createCard(source, () => owner.readSourceThumbnail(source, isSeen))),
        )
    } catch (error) {
      if (!isCurrent()) return
      say(`Не удалось получить источники: ${errorMessage(error)}`)
      throw error
    } finally {
      if (isCurrent()) refreshButton.disabled = false
    }
  }

  async function select(source: CaptureSourceEntry, button: HTMLButtonElement): Promise<void> {
    if (button.disabled || signal.aborted) return
    const session = getSession()
    const isCurrent = () => !signal.aborted && session === getSession()
    async function assignAdded(answer: unknown): Promise<unknown> {
      if (!isCurrent()) return undefined
      const materialId = ownField(answer, 'materialId') ?? ownField(ownField(answer, 'material'), 'id')
      if (typeof materialId !== 'string') throw codedError('CAPTURE_MATERIAL_ID_MISSING', 'CAPTURE_MATERIAL_ID_MISSING')
      return assign(materialId)
    }
    button.disabled = true
    try {
      const stamp = { commandId: idFactory(), createdAt: now() }
      const command = createCaptureAddCommand({ ...stamp, source, catalogScope: catalogScope() })
      const shown = await desk.pick(captureCommands.handle(command), assignAdded)
      if (shown !== undefined && isCurrent()) onChosen()
    } finally {
      button.disabled = false
    }
  }

  refreshButton.addEventListener('click', () => words.run(refresh), { signal })

  return Object.freeze({
    refresh,
    dispose(): void {
      bindings.abort()
      endWatching()
      list.replaceChildren()
    },
  })
}

export type StreamSourcePicker = ReturnType<typeof createStreamSourcePicker>
