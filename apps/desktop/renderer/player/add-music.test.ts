import { expect, test } from 'vitest'
import { resolvePlayerFileSelections } from '#adapters/audio/player-file-selections.ts'
import type { PlayerEvent } from '#application/player/player-event.ts'
import { addMusic } from './add-music.ts'

test('the player is asked to take a song once its file has been read: until then it can go on to the next one', async () => {
  const log: string[] = []
  await addMusic({
    paths: ['/slow.aiff'],
    playlistId: 'main',
    resolve: async ([location = '']) => [{ kind: 'file', location }],
    async send() {
      log.push('taken')
      return {} as PlayerEvent
    },
    async expect([location]) {
      await new Promise((resolve) => setTimeout(resolve))
      if (location !== undefined) log.push('read')
    },
    isOver: () => false,
  })
  expect(log).toEqual(['read', 'taken'])
})

test('all songs of a big folder can be marked and added at once', async () => {
  const paths = Array.from({ length: 1001 }, (_, number) => `/nowhere/${number}.mp3`)
  const { failures } = await addMusic({
    paths,
    playlistId: 'main',
    resolve: resolvePlayerFileSelections,
    send: async () => ({}) as PlayerEvent,
    expect: async () => undefined,
    isOver: () => false,
  })
  // None of them is there, and each is told.
  expect(failures).toHaveLength(paths.length)
})
