/*
 * Checks which materials of a composition sound, at what level and whether looped. A small project
 * is built in which each material stands for one reason to sound or to stay silent, and the flat
 * list of parts is compared in order, background first.
 */
import { expect, test } from 'vitest'
import { normalizeComposition } from '#contracts/composition/composition.ts'
import type { Material } from '#contracts/project/project-document.ts'
import { compositionAudioParts } from './composition-audio-parts.ts'

const material = (id: string, kind: string, fields: Partial<Material> = {}): Material => ({
  id,
  kind,
  name: id,
  source: { uri: '' },
  settings: {},
  ...fields,
})
/**
 * The index serves as window id, so a material can appear in several layers. A gain left out is
 * passed on as undefined, which the camera case depends on.
 */
const composition = (id: string, layers: readonly (readonly [materialId: string, gainDb?: number])[], background?: object) =>
  material(id, 'composition', {
    composition: normalizeComposition({
      windows: layers.map(([materialId, gainDb], index) => ({
        id: `${index}`,
        materialId,
        gainDb,
        x: 0,
        y: 0,
        width: 50,
        height: 50,
      })),
      ...background,
    }),
  })

test('of a composition sounds what has sound, is not silenced and lies above silence, nested ones included', () => {
  // The two compositions contain each other, so the walk has to stop at one it is already inside.
  const materials = [
    material('film', 'video', { metadata: { hasAudio: true }, settings: { volume: 50 } }),
    material('silent', 'video', { metadata: { hasAudio: false } }),
    material('muted', 'audio', { settings: { muted: true } }),
    material('footage', 'video', { metadata: { hasAudio: true }, settings: { pingPong: true } }),
    material('camera', 'capture', { source: { uri: '', captureKind: 'device' } }),
    material('song', 'audio'),
    composition('inner', [['song', -20], ['outer']]),
    composition('outer', [['film'], ['silent'], ['muted'], ['footage'], ['camera'], ['missing'], ['inner', -20], ['song', -90]], {
      backgroundId: 'song',
      backgroundGainDb: 0,
      loopBackground: true,
    }),
  ]
  const byId = new Map(materials.map((each) => [each.id, each]))
  const parts = compositionAudioParts(byId.get('outer')!, byId)
  // Volume 50 gives 0.5. The nested song has -20 and -20, together -40 dB, a factor of 0.01.
  // Rounding removes what the powers of ten leave behind.
  expect(parts.map(({ material: { id }, level, loop }) => [id, Number(level.toFixed(6)), loop])).toEqual([
    ['song', 1, true],
    ['film', 0.5, false],
    // A camera sounds only when its layer was given a level, the song inside at both levels together.
    ['song', 0.01, false],
  ])
})
