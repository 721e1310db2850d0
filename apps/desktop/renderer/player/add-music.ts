import { errorMessage } from '#contracts/core/coded-error.ts'
import { fileNameOf } from '#contracts/material/file-names.ts'
import { MOST_CHOSEN_PATHS, type PlayerFileSelection } from '#contracts/player/player-files.ts'
import type { PlayerEvent } from '#application/player/player-event.ts'
import { element } from '../toolkit/element.ts'
import { showStudioDialog } from '../toolkit/studio-dialog.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'

export interface AddMusicOptions {
  readonly paths: readonly string[]
  readonly playlistId: string
  readonly resolve: (paths: readonly string[]) => Promise<readonly PlayerFileSelection[]>
  readonly send: (type: string, fields: object) => Promise<PlayerEvent>
  /** The files whose turn comes next. Resolves once the first of them has been read. */
  readonly expect: (locations: readonly string[]) => Promise<void>
  readonly isOver: () => boolean
}

export interface MusicFailure {
  readonly file: string
  readonly message: string
}

export interface AddedMusic {
  /** The last track that is in the list now. */
  readonly trackId: string | undefined
  readonly failures: readonly MusicFailure[]
}

/** The page has few connections, and the show needs some of them. */
const LOOKED_AT_TOGETHER = 3
const MOST_FAILURES_SHOWN = 8

/** Puts files and folders into a playlist, one after another. What can't be added keeps nothing else away. */
export async function addMusic({ paths, playlistId, resolve, send, expect, isOver }: AddMusicOptions): Promise<AddedMusic> {
  const failures: MusicFailure[] = []
  let trackId: string | undefined

  async function add(location: string, groupId: string | null): Promise<void> {
    try {
      const event = await send('player.track.add.v1', { location, playlistId, groupId })
      if ('track' in event) trackId = event.track.id
    } catch (error) {
      failures.push({ file: fileNameOf(location), message: errorMessage(error) })
    }
  }

  const selections: PlayerFileSelection[] = []
  for (let first = 0; first < paths.length; first += MOST_CHOSEN_PATHS)
    selections.push(...(await resolve(paths.slice(first, first + MOST_CHOSEN_PATHS))))
  for (const selection of selections) {
    if (selection.kind === 'error') {
      failures.push({ file: fileNameOf(selection.location), message: selection.message })
      continue
    }
    let groupId: string | null = null
    if (selection.kind === 'folder') {
      const { name, location } = selection
      const event = await send('player.group.add.v1', { playlistId, name, location })
      if ('group' in event) groupId = event.group.id
    }
    const files = selection.kind === 'folder' ? selection.files : [selection.location]
    for (const [index, location] of files.entries()) {
      if (isOver()) return { trackId, failures }
      // The player does one thing after another: if it had to wait for the file, the next song would begin late.
      await expect(files.slice(index, index + LOOKED_AT_TOGETHER))
      await add(location, groupId)
    }
  }
  await expect([])
  return { trackId, failures }
}

export function tellMusicFailures(document: Document, failures: readonly MusicFailure[]): void {
  if (failures.length === 0) return
  // Each line is translated by itself.
  const lines = failures
    .slice(0, MOST_FAILURES_SHOWN)
    .map(({ file, message }) => `\nФайл ${file} не добавлен. ${userFacingError(message)}`)
  const text = element(document, 'span', {}, 'Не удалось добавить часть файлов:', ...lines)
  void showStudioDialog(document, { title: 'Добавление музыки', text, notice: true, acceptLabel: 'Понятно' })
}
