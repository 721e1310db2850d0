import { bindListDrag } from '../toolkit/list-drag.ts'

export interface TrackDragOptions {
  readonly list: HTMLElement
  readonly signal: AbortSignal
  readonly canDrag: () => boolean
  /** Gives the player a command, and tells the operator when that failed. */
  readonly command: (type: string, fields: object) => void
}

const [TRACK, GROUP] = ['text/player-track', 'text/player-group']

/** Lets tracks and folders change places among their like, and tracks be put into a folder. */
export function bindTrackDrag({ list, signal, canDrag, command }: TrackDragOptions): void {
  bindListDrag({
    list,
    signal,
    canDrag,
    rowOf(target) {
      const element = target.closest<HTMLElement>('[data-track-id], [data-group-id]')
      const { trackId, groupId } = element?.dataset ?? {}
      return element ? { type: trackId ? TRACK : GROUP, id: trackId ?? groupId ?? '', element } : undefined
    },
    takes(dragged, target) {
      if (dragged.type === target.type) return 'beside'
      return target.type === GROUP ? 'inside' : undefined
    },
    onDrop({ type, id }, target, after) {
      if (target.type === TRACK) command('player.track.reorder.v1', { trackId: id, targetId: target.id, after })
      else if (type === TRACK) command('player.track.group.v1', { trackId: id, groupId: target.id })
      else command('player.group.reorder.v1', { groupId: id, targetId: target.id, after })
    },
  })
}
