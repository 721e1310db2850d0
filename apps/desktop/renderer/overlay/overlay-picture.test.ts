import { expect, test } from 'vitest'
import { overlayPictureAddress, resolveOverlayImageUrl } from './overlay-picture.ts'

test.each([
  ['C:\\Media\\a b.png', 'file:///C:/Media/a%20b.png'],
  ['/медиа/a#1?.png', 'file:///%D0%BC%D0%B5%D0%B4%D0%B8%D0%B0/a%231%3F.png'],
  ['/a\\b.png', 'file:///a%5Cb.png'],
  ['lyr-pdf://frame/a/1', 'lyr-pdf://frame/a/1'],
  ['data:image/png;base64,AAAA', 'data:image/png;base64,AAAA'],
])('%s is %s', (path, url) => {
  expect(resolveOverlayImageUrl(path)).toBe(url)
})

test('pages load files and pages of documents from their own origin', () => {
  expect(overlayPictureAddress({ sourceUrl: '', source: { lastKnownPath: '/a b.png' } })).toBe('/media/file//a%20b.png')
  expect(overlayPictureAddress({ sourceUrl: 'lyr-pdf://frame/a/1' })).toBe('/media/lyr-pdf/frame/a/1')
  expect(overlayPictureAddress({ source: null })).toBe('')
  expect(overlayPictureAddress({ sourceUrl: 'http://elsewhere.example/a.png' })).toBe('')
  expect(overlayPictureAddress({ source: { lastKnownPath: 'HTTPS:elsewhere.example/a.png' } })).toBe('')
})
