import { describe, expect, test } from 'vitest'
import { validatePlayerSet } from './player-set.ts'
import { validateSamplerSet } from './sampler-set.ts'
import { validateStudioParts } from './studio-parts.ts'

const playlist = (id: string, ...trackIds: string[]) => ({ id, name: '', trackIds })
const track = (id: string, location: unknown = '/a.mp3') => ({ id, location })

describe('player set', () => {
  test.each<[unknown, string?]>([
    [{ playlists: [playlist('a', '1'), playlist('b', '2')], tracks: [track('2'), track('1')], settings: { volume: 100 } }],
    [{ playlists: [playlist('a', '1')], tracks: [track('1', 'x'.repeat(8192))], settings: null }],
    [[], 'Набор плеера повреждён.'],
    [{ playlists: [], tracks: [] }, 'Набор плеера повреждён.'],
    [{ playlists: [playlist('a'), playlist('a')], tracks: [null] }, 'Плейлисты набора повреждены.'],
    [{ playlists: [playlist('')], tracks: [] }, 'Плейлисты набора повреждены.'],
    [{ playlists: [playlist('a', '1')], tracks: [track('1', 'x'.repeat(8193))] }, 'Композиции набора повреждены.'],
    [{ playlists: [playlist('a', '1', '1')], tracks: [track('1'), track('2')] }, 'В наборе плеера нарушены связи композиций.'],
    [{ playlists: [playlist('a', '1')], tracks: [track('1'), track('2')] }, 'В наборе плеера нарушены связи композиций.'],
    [{ playlists: [{ ...playlist('a'), groups: [{ id: 'g', name: 1 }] }], tracks: [] }, 'Папки плейлиста повреждены.'],
    [{ playlists: [playlist('a')], tracks: [], settings: { volume: 101 } }, 'Некорректная громкость плеера.'],
    [{ playlists: [playlist('a')], tracks: [], settings: { volume: '50' } }, 'Некорректная громкость плеера.'],
  ])('case %#', (set, message) => {
    if (message) expect(() => validatePlayerSet(set)).toThrow(new Error(message))
    else expect(validatePlayerSet(set)).toBe(set)
  })
})

describe('sampler set', () => {
  const bank = (id: unknown, slots: unknown = {}) => ({ id, name: '', slots })
  const banks = (count: number) => Array.from({ length: count }, (_, index) => bank(`${index}`))
  const pad = { location: '/a.wav' }

  test.each<[unknown, string?]>([
    [{ banks: banks(1024), volume: 0 }],
    [{ banks: [bank('a', { '01': pad, '127': pad })] }],
    [{ banks: banks(1025) }, 'Набор сэмплера повреждён.'],
    [{ banks: [null, 1] }, 'Набор сэмплера повреждён.'],
    [{ banks: [bank('a', []), bank('b', { x: pad })] }, 'Банк сэмплера повреждён.'],
    [{ banks: [bank('a', { '128': pad }), null] }, 'Назначение пэда повреждено.'],
    [{ banks: [bank('a', { '01a': pad })] }, 'Назначение пэда повреждено.'],
    [{ banks: [bank('a', { '-1': pad })] }, 'Назначение пэда повреждено.'],
    [{ banks: [bank('a', { '1': {} })] }, 'Назначение пэда повреждено.'],
    [{ banks: banks(1), volume: Number.NaN }, 'Некорректная громкость сэмплера.'],
  ])('case %#', (set, message) => {
    if (message) expect(() => validateSamplerSet(set)).toThrow(new Error(message))
    else expect(validateSamplerSet(set)).toBe(set)
  })
})

describe('studio parts', () => {
  const destination = { id: 'destination-1', enabled: true, endpoint: 'rtmp://a', secretRef: 'r' }
  const broadcast = (fields: object) => ({ settings: { broadcast: { destinations: [{ ...destination, ...fields }] } } })
  const wrongBroadcast = 'Настройки трансляции повреждены или содержат непереносимый ключ.'

  test.each<[unknown, string?]>([
    [{ player: null, sampler: 0, overlays: '', settings: false }],
    [{ overlays: { slots: [{ slot: 8, kind: 'capture' }, { slot: 1 }] }, settings: { midi: 5, recording: { directory: '' } } }],
    [broadcast({ name: 'Main' })],
    [{}, 'Неверный состав набора Студии.'],
    [[], 'Неверный состав набора Студии.'],
    [{ player: null, scene: null }, 'Неверный состав набора Студии.'],
    [JSON.parse('{"player":null,"__proto__":{}}'), 'Неверный состав набора Студии.'],
    [{ settings: { interface: {} }, player: {} }, 'Набор плеера повреждён.'],
    [{ overlays: { slots: [{ slot: 9 }] } }, 'Набор оверлеев повреждён.'],
    [{ overlays: { slots: [{ slot: '2' }] } }, 'Набор оверлеев повреждён.'],
    [{ overlays: { slots: [{ slot: 2 }, { slot: 2 }] } }, 'Набор оверлеев повреждён.'],
    [{ settings: { interface: null } }, 'Неизвестный раздел настроек.'],
    [{ settings: { audio: { routes: { air: { channels: 'x' } } } } }, 'AUDIO_CHANNELS_INVALID'],
    [broadcast({ secret: null }), wrongBroadcast],
    [broadcast({ secretEncrypted: undefined }), wrongBroadcast],
    [broadcast({ id: 'a.b' }), wrongBroadcast],
    [broadcast({ id: 'a'.repeat(101) }), wrongBroadcast],
    [{ settings: { broadcast: { destinations: [destination, destination] } } }, wrongBroadcast],
    [{ settings: { recording: {} } }, 'Не указана папка записи.'],
  ])('case %#', (parts, message) => {
    if (message) expect(() => validateStudioParts(parts)).toThrow(new Error(message))
    else expect(validateStudioParts(parts)).toBe(parts)
  })
})
