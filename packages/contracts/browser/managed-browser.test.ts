import { expect, test } from 'vitest'
import { normalizeBrowserUrl, normalizeTypedAddress } from './browser-address.ts'
import { browserPageViewport } from './managed-browser.ts'

test.each([
  [
    { width: 1280, height: 808 },
    { x: 0, y: 88, width: 1280, height: 720 },
  ],
  [
    { width: 2000, height: 888 },
    { x: 289, y: 88, width: 1422, height: 800 },
  ],
  [
    { width: 1280, height: 1000 },
    { x: 0, y: 184, width: 1280, height: 720 },
  ],
  [
    { width: 40, height: 20 },
    { x: 19, y: 88, width: 2, height: 1 },
  ],
])('a window of %j shows its page at %j', (content, page) => {
  expect(browserPageViewport(content)).toEqual(page)
})

test('an address may lack its scheme, and a source is never a file of this machine', () => {
  expect(['', ' example.org/a ', 'file:///a'].map(normalizeTypedAddress)).toEqual([
    'about:blank',
    'https://example.org/a',
    'file:///a',
  ])
  expect(['', 'about:blank', 'example.org'].map(normalizeBrowserUrl)).toEqual([
    'about:blank',
    'about:blank',
    'https://example.org/',
  ])
  expect(
    ['localhost:3000', 'scores/a', 'Scores.local/a', '192.168.1.20', 'example.org:8080/a:1'].map(normalizeBrowserUrl),
  ).toEqual([
    'http://localhost:3000/',
    'http://scores/a',
    'http://scores.local/a',
    'http://192.168.1.20/',
    'http://example.org:8080/a:1',
  ])
  for (const address of ['file:///etc/passwd', 'javascript:alert(1)', 'chrome://settings'])
    expect(() => normalizeBrowserUrl(address)).toThrow('Поддерживаются только HTTP и HTTPS.')
  expect(() => normalizeBrowserUrl('192.168.1.300')).toThrow('Такого адреса нет.')
})
