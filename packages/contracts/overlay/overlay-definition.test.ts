import { expect, test } from 'vitest'
import { isVisualOverlay, normalizeOverlayDefinition } from './overlay-definition.ts'

test('nothing at all gives a complete text overlay in the first slot', () => {
  const overlay = normalizeOverlayDefinition()
  expect(Object.entries(overlay)).toEqual(
    Object.entries({
      id: 'overlay-slot-1',
      slot: 1,
      kind: 'text',
      name: 'Оверлей 1',
      locked: false,
      loop: false,
      trimStart: 0,
      trimEnd: null,
      duration: 0,
      hasAudio: false,
      muted: false,
      volume: 100,
      audioRoutes: null,
      exclusiveGroup: '',
      startedAt: 0,
      text: 'Текст',
      subtitle: '',
      source: null,
      sourceUrl: '',
      x: 50,
      y: 50,
      width: 56,
      height: 20,
      scale: 100,
      cropTop: 0,
      cropRight: 0,
      cropBottom: 0,
      cropLeft: 0,
      rotate: 0,
      flipX: false,
      flipY: false,
      opacity: 100,
      color: '#ffffff',
      background: '#231b38',
      backgroundOpacity: 0,
      fontSize: 48,
      fontFamily: '-apple-system',
      fontWeight: 'bold',
      italic: false,
      underline: false,
      lineHeight: 110,
      textAlign: 'center',
      imageFit: 'contain',
      borderRadius: 0,
      effect: 'none',
      effectDuration: 5,
      effectIteration: 'loop',
      effectDirection: 'normal',
      transitionDuration: 0.35,
    }),
  )
  expect(Object.isFrozen(overlay)).toBe(true)
})

const digest = 'a1'.repeat(32)

test.each([
  // The slot: the argument first, then the stored one, cut to a whole number.
  [{}, 9, { slot: 8, id: 'overlay-slot-8', name: 'Оверлей 8' }],
  [{ slot: 5 }, undefined, { slot: 5 }],
  [{ slot: 5 }, 0, { slot: 1 }],
  [{}, 2.7, { slot: 2 }],
  [{}, '3', { slot: 3, id: 'overlay-slot-3' }],
  // Defaults by kind, and what a capture never has.
  [{ kind: 'lower-third' }, 1, { text: '', backgroundOpacity: 90, fontSize: 42, width: 56, height: 20 }],
  [{ kind: 'image', exclusiveGroup: 'a' }, 1, { text: '', width: 100, height: 100, exclusiveGroup: '' }],
  [{ kind: 'video' }, 1, { exclusiveGroup: 'video-stoppers' }],
  [{ kind: 'video', exclusiveGroup: '' }, 1, { exclusiveGroup: '' }],
  [
    { kind: 'capture', muted: false, hasAudio: true, audioRoutes: { air: true }, sourceUrl: 'data:', exclusiveGroup: 'a' },
    1,
    { x: 78, y: 78, width: 36, height: 36, muted: true, hasAudio: false, audioRoutes: null, sourceUrl: '', exclusiveGroup: '' },
  ],
  // Numbers: texts count, null is 0, the rest takes the default, all are clamped.
  [{ x: null, y: '12.5', width: 0, height: null }, 1, { x: 0, y: 12.5, width: 1, height: 1 }],
  [{ x: 'left', width: {}, height: 'Infinity', scale: 5 }, 1, { x: 50, width: 56, height: 20, scale: 10 }],
  [
    { rotate: 400, effectDuration: 0.1, opacity: true, volume: false },
    1,
    { rotate: 360, effectDuration: 0.5, opacity: 1, volume: 0 },
  ],
  [{ trimEnd: null }, 1, { trimEnd: null }],
  [{ trimEnd: 'x' }, 1, { trimEnd: 0 }],
  // Words and flags.
  [
    { kind: 'song', locked: 1, flipX: 'true', fontWeight: 'thin', textAlign: 'justify' },
    1,
    { kind: 'text', locked: false, flipX: false, fontWeight: 'bold', textAlign: 'center' },
  ],
  [{ color: '#FFF', background: '#aBcDeF' }, 1, { color: '#ffffff', background: '#aBcDeF' }],
  [{ name: 'n'.repeat(600), fontFamily: 'f'.repeat(300) }, 1, { name: 'n'.repeat(512), fontFamily: 'f'.repeat(256) }],
  // Texts: cut in length, then in lines, with plain line ends.
  [{ text: 'a\r\nb\nc', subtitle: 's' }, 1, { text: 'a\nb\nc', subtitle: 's' }],
  [{ text: 'a\n'.repeat(60) }, 1, { text: 'a\n'.repeat(49) + 'a' }],
  [{ text: '-'.repeat(9999) + '\nlost' }, 1, { text: '-'.repeat(9999) + '\n' }],
  // Sources.
  [{ kind: 'image', source: '/a/b.png' }, 4, { source: { uri: 'external-file:overlay-slot-4', lastKnownPath: '/a/b.png' } }],
  [{ kind: 'image', source: { uri: 'project-file:a.png' } }, 1, { source: { uri: 'project-file:a.png' } }],
  [{ kind: 'image', source: { uri: 'external-file:a.png' } }, 1, { source: null }],
  [
    { kind: 'image', source: { uri: 'https://a/b.png', lastKnownPath: '/b.png' } },
    1,
    { source: { uri: 'external-file:overlay-slot-1', lastKnownPath: '/b.png' } },
  ],
  [
    { kind: 'image', source: { uri: 'project-file:a', assetId: digest, assetExtension: '.bmp' } },
    1,
    { source: { uri: 'project-file:a', assetId: digest, assetExtension: '.png' } },
  ],
  [
    { kind: 'image', source: { uri: 'project-file:a', assetId: digest.toUpperCase(), assetExtension: '.gif' } },
    1,
    { source: { uri: 'project-file:a' } },
  ],
  [{ kind: 'capture', source: { materialId: ' ' } }, 1, { source: null }],
  [{ kind: 'capture', source: { materialId: ' cam', uri: 'project-file:a' } }, 1, { source: { materialId: ' cam' } }],
])('%j in slot %s', (stored, slot, expected) => {
  const overlay = normalizeOverlayDefinition(stored, slot)
  expect(overlay).toMatchObject(expected)
  if ('source' in expected) expect(overlay.source).toStrictEqual(expected.source)
  expect(normalizeOverlayDefinition(overlay)).toStrictEqual(overlay)
})

test.each([null, 7, [], 'text', Object.create({ kind: 'video' }), { source: [], text: [[]], name: Object.create(null), x: 10n }])(
  'what is no overlay at all becomes the default one',
  (stored) => {
    expect(normalizeOverlayDefinition(stored)).toStrictEqual(normalizeOverlayDefinition())
  },
)

test('the routes are a copy', () => {
  const audioRoutes = { air: false }
  const overlay = normalizeOverlayDefinition({ kind: 'video', audioRoutes })
  expect(overlay.audioRoutes).toEqual(audioRoutes)
  expect(overlay.audioRoutes).not.toBe(audioRoutes)
})

test.each([
  [{ kind: 'capture' }, true],
  [{ type: 'image' }, true],
  [{ kind: 'text', type: 'image' }, false],
  [undefined, false],
])('%j shows a picture: %s', (value, expected) => {
  expect(isVisualOverlay(value)).toBe(expected)
})
