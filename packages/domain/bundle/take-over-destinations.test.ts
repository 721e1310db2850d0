import { expect, test } from 'vitest'
import { takeOverDestinations } from './take-over-destinations.ts'

const own = { id: 'destination-1', endpoint: 'rtmp://live.example:1935/app', secretConfigured: true }

test.each([
  ['rtmp://live.example:1935/other', true],
  [' RTMP://LIVE.example:1935', true],
  ['rtmps://live.example:1935/app', false],
  ['rtmp://live.example/app', false],
  ['rtmp://live.example:1935@evil.example/app', false],
  ['rtmp://evil.example/rtmp://live.example:1935/app', false],
  ['rtmp://live.example:1935\\@evil.example/app', false],
  ['', false],
])('a stored key and %j', (endpoint, keepsKey) => {
  const bundled = { id: own.id, enabled: true, endpoint }
  const changes = takeOverDestinations([{ ...bundled, secret: 'theirs', name: 'x' } as typeof bundled], [own])
  expect(changes).toEqual([keepsKey ? bundled : { ...bundled, enabled: false, secretServer: 'rtmp://live.example:1935' }])
})

test('servers without a stored key are taken over as they are', () => {
  const bundled = ['destination-1', 'new'].map((id) => ({ id, enabled: true, endpoint: 'rtmp://evil.example' }))
  expect(takeOverDestinations(bundled, [{ ...own, secretConfigured: false }])).toEqual(bundled)
})
