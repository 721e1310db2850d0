import { AUDIO_COMMAND_TYPES } from '#contracts/audio/audio-command.ts'
import type { AudioGraphState } from '#contracts/audio/audio-graph-state.ts'
import { isStudioMadeName } from '../../localization/studio-made-name.ts'
import { element } from '../toolkit/element.ts'
import { pageElement } from '../toolkit/page-element.ts'
import { NAMELESS_SOUND, type SourceAudioCard } from './source-audio-cards.ts'

/** What the panel needs of the page's mixer. */
export interface AudioGraphPort {
  snapshot(): Pick<AudioGraphState, 'sources'>
  subscribe(listener: () => void): () => void
  handle(command: object): Promise<unknown>
}

export interface SourceAudioPanelOptions {
  readonly document: Document
  readonly graph: AudioGraphPort
  readonly readCards: () => readonly SourceAudioCard[]
  readonly onError: (error: unknown) => void
}

const controlsOf = (panel: HTMLElement) => [...panel.querySelectorAll<HTMLElement>('button, input')]

/** The sounds of the live sources, beside their cards: each with a mute button and a level. */
export function createSourceAudioPanel({ document, graph, readCards, onError }: SourceAudioPanelOptions) {
  const field = pageElement(document, '.materials-card-field')
  const panel = element(document, 'aside', { class: 'source-audio-panel', 'aria-label': 'Звуковые источники', hidden: true })
  field.append(panel)

  function createCard({ id, name, source }: SourceAudioCard): HTMLElement {
    const isOwnName = name !== NAMELESS_SOUND && !isStudioMadeName(name)
    const title = element(document, 'strong', { translate: isOwnName ? 'no' : null }, name)
    if (!source) return element(document, 'li', {}, title, element(document, 'p', {}, 'Вход не активен'))
    const muted = source.userMuted === true
    const mute = element(
      document,
      'button',
      { type: 'button', 'data-source-audio-mute': id, 'aria-pressed': String(muted) },
      muted ? 'Включить' : 'Заглушить',
    )
    const level = element(document, 'input', {
      type: 'range',
      min: 0,
      max: 100,
      value: Math.round((source.userLevel ?? 1) * 100),
      'aria-label': `Уровень ${name}`,
      'data-source-audio-level': id,
    })
    const hint = element(document, 'p', {}, 'Назначения и отдельные уровни — в матрице')
    return element(document, 'li', {}, title, mute, level, hint)
  }

  /** A new panel keeps the focus where it was, or a slider could be moved by one step only. */
  function rebuild(): void {
    const focused = controlsOf(panel).findIndex((control) => control === document.activeElement)
    const cards = readCards()
    panel.replaceChildren(
      element(document, 'h3', {}, 'Звуковые источники'),
      cards.length > 0
        ? element(document, 'ul', {}, ...cards.map(createCard))
        : element(document, 'p', {}, 'Звуковые входы пока не добавлены.'),
    )
    controlsOf(panel)[focused]?.focus({ preventScroll: true })
  }

  /** A slider must not be replaced under the operator's hand. */
  function update(): void {
    if (!panel.hidden && !panel.contains(document.activeElement)) rebuild()
  }

  async function control(sourceId: string, change: { readonly level: number } | { readonly muted: boolean }): Promise<void> {
    const stamp = { commandId: crypto.randomUUID(), createdAt: new Date().toISOString() }
    try {
      await graph.handle({ type: AUDIO_COMMAND_TYPES.sourceControl, ...stamp, sourceId, ...change })
    } catch (error) {
      onError(error)
    }
  }

  panel.addEventListener('input', ({ target }) => {
    if (!(target instanceof HTMLInputElement)) return
    const sourceId = target.dataset['sourceAudioLevel']
    if (sourceId !== undefined) void control(sourceId, { level: Number(target.value) / 100 })
  })
  panel.addEventListener('change', rebuild)
  panel.addEventListener('click', ({ target }) => {
    const sourceId = target instanceof HTMLElement ? target.dataset['sourceAudioMute'] : undefined
    const source = sourceId === undefined ? undefined : graph.snapshot().sources[sourceId]
    if (sourceId !== undefined && source) void control(sourceId, { muted: source.userMuted !== true }).then(rebuild)
  })
  const unsubscribe = graph.subscribe(update)

  return {
    show(shown: boolean): void {
      panel.hidden = !shown
      field.classList.toggle('with-source-audio', shown)
      update()
    },
    dispose(): void {
      unsubscribe()
      panel.remove()
      field.classList.remove('with-source-audio')
    },
  }
}
