import { element, setControlTitle } from '../toolkit/element.ts'
import type { StageRole } from './stream-catalog-read-model.ts'
import type { TransportAction } from './stream-transport-controller.ts'

export interface WorkspaceStageWords {
  readonly title: string
  readonly position: string
  readonly actions: Readonly<Record<TransportAction, string>>
}

const SIGNS: Readonly<Record<TransportAction, string>> = { restart: '↺', previous: '«', play: '▶', pause: 'Ⅱ', next: '»' }

/** One stage of a workspace: its name, its picture, and the transport of what stands there. */
export function createWorkspaceStage(
  document: Document,
  prefix: 'stream' | 'direction',
  role: StageRole,
  { title, position, actions }: WorkspaceStageWords,
  mediaId: string,
) {
  const own = `${prefix}${role === 'preview' ? 'Preview' : 'Live'}`
  const media = element(document, 'div', { id: mediaId, class: 'scene-frame' })
  const label = element(document, 'p', { id: `${own}Label` })
  const buttons = Object.entries(actions).map(([action, text]) => {
    const button = element(
      document,
      'button',
      { type: 'button', id: `${own}-${action}`, class: 'icon-button', 'data-stream-command': action },
      SIGNS[action as TransportAction],
    )
    setControlTitle(button, text)
    return button
  })
  const range = {
    id: `${own}Progress`,
    class: 'progress-bar',
    type: 'range',
    min: 0,
    max: 0,
    value: 0,
    disabled: true,
    'aria-label': position,
    'data-stream-progress': role,
  }
  const head = element(document, 'header', { class: 'workspace-stage-title' }, element(document, 'h2', {}, title), label)
  const root = element(
    document,
    'section',
    { id: `${own}Stage`, class: `workspace-stage workspace-${role}`, 'aria-label': title },
    head,
    element(document, 'div', { class: 'lyr-stage' }, media),
    element(
      document,
      'div',
      { class: 'workspace-transport', 'data-stream-transport': role },
      element(document, 'div', { role: 'group', 'aria-label': title }, ...buttons),
      element(document, 'input', range),
      element(document, 'span', { class: 'time-counter', 'data-stream-time': role }, '00:00 - 00:00'),
      element(document, 'span', { class: 'screen-counter', 'data-stream-counter': role }, '0 / 0'),
    ),
  )
  return { root, head, media, label }
}

export type WorkspaceStage = ReturnType<typeof createWorkspaceStage>
