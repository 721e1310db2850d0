import { errorMessage } from '#contracts/core/coded-error.ts'
import type { PlayerFileSelection } from '#contracts/player/player-files.ts'
import type { PlayerEvent } from '#application/player/player-event.ts'

export interface AddMusicOptions {
  readonly paths: readonly string[]
  readonly playlistId: string
  readonly resolve: (paths: readonly string[]) => Promise<readonly PlayerFileSelection[]>
  readonly send: (type: string, fields: object) => Promise<PlayerEvent>
  readonly isOver: () => boolean
}

export interface AddedMusic {
  /** The last track that is in the list now. */
  readonly trackId: string | undefined
  readonly failures: readonly string[]
}

/** Puts files and folders into a playlist, one after another. What can't be added keeps nothing else away. */
export async function addMusic({ paths, playlistId, resolve, send, isOver }: AddMusicOptions): Promise<AddedMusic> {
  const failures: string[] = []
  let trackId: string | undefined

  async function add(location: string, groupId: string | null): Promise<void> {
    try {
      const event = await send('player.track.add.v1', { location, playlistId, groupId })
      if ('track' in event) trackId = event.track.id
    } catch (error) {
      failures.push(errorMessage(error))
    }
  }

  for (const selection of await resolve(paths)) {
    if (selection.kind === 'error') {
      failures.push(selection.message)
      continue
    }
    let groupId: string | null = null
    if (selection.kind === 'folder') {
      const { name, location } = selection
      const event = await send('player.group.add.v1', { playlistId, name, location })
      if ('group' in event) groupId = event.group.id
    }
    for (const location of selection.kind === 'folder' ? selection.files : [selection.location]) {
      if (isOver()) return { trackId, failures }
      await add(location, groupId)
    }
  }
  return { trackId, failures }
}
