import { expect, test, vi } from 'vitest'
import { codedError } from '#contracts/core/coded-error.ts'
import { withinReach } from './within-reach.ts'

vi.mock('node:fs', async (original) => ({
  ...(await original<object>()),
  readFileSync: () => '30 22 0:40 / /tmp rw - autofs auto.nas rw',
}))

test('a file whose own server is away says so, where the share that it lies on answers', async () => {
  const ask = vi.fn().mockRejectedValue(codedError('ENOTCONN', 'Not connected.'))
  await expect(withinReach('/tmp/nas/film.mp4', ask)).rejects.toMatchObject({ code: 'ENOTCONN' })
})
