import { expect, test } from 'vitest'
import type { AudioSource } from '#contracts/audio/audio-graph-state.ts'
import type { Material } from '#contracts/project/project-document.ts'
import { sourceAudioCards } from './source-audio-cards.ts'

const source = (fields: Partial<AudioSource>): AudioSource => ({
  sourceKind: 'capture',
  bus: 'capture',
  level: 1,
  muted: false,
  ...fields,
})
const camera: Material = { id: 'camera', kind: 'capture', name: 'Камера', source: { uri: '' }, settings: {} }
const film: Material = { ...camera, id: 'film', kind: 'video' }

test.each([
  [true, 'second'],
  [false, 'x:camera'],
])('of two sounds of one capture the heard one gets the card; the first is muted: %s', (muted, id) => {
  const cards = sourceAudioCards(
    {
      'hardware:1': source({ sourceKind: 'microphone', bus: 'master', name: 'Пульт' }),
      'x:camera': source({ muted }),
      second: source({ materialId: 'camera' }),
      film: source({ materialId: 'film', sourceKind: 'video' }),
      program: source({ sourceKind: 'microphone' }),
    },
    [
      { id: '1', name: 'Вход 1' },
      { id: '2', name: 'Вход 2' },
    ],
    new Map([camera, film].map((material) => [material.id, material])),
  )
  expect(cards.map((card) => [card.id, card.name, card.source !== null])).toEqual([
    ['hardware:1', 'Вход 1', true],
    ['hardware:2', 'Вход 2', false],
    [id, 'Камера', true],
    ['program', 'Микрофон', true],
  ])
})
