import { expect, test } from 'vitest'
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
