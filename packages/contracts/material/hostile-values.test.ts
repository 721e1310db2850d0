/*
 * Takes a valid input for a validator, swaps one place in it at a time for a hostile value and
 * looks at what is thrown. SAMPLES pairs the validators with their inputs, pathsOf lists the
 * places inside an input, and replaced builds the damaged copy for one place. Acceptance passes as
 * well as refusal: the test fails only on an error that reads like one of the language's own. A
 * validator therefore has to test a value before it uses it.
 */
import { expect, test } from 'vitest'
import { AUDIO_COMMAND_TYPES, validateAudioCommand } from '../audio/audio-command.ts'
import { validateStudioParts } from '../bundle/studio-parts.ts'
import { normalizeComposition } from '../composition/composition.ts'
import { normalizeStoredShowQueue } from '../queue/show-queue.ts'
import { validateSceneCommand } from '../scene/scene-command.ts'
import { validateVideoSettingsCommand } from '../video/video-command.ts'
import { validateAudioMaterialCommand } from './audio-material-command.ts'
import { validateCaptureCommand } from './capture-command.ts'
import { validateImageFolderCommand } from './image-folder-command.ts'
import { validateMaterialSettingsCommand } from './material-settings-command.ts'
import { MIDI_COMMAND_TYPES, validateMidiCommand } from './midi-command.ts'

/**
 * Spread into the command samples. Its three texts must stay filled, since a refused stamp could
 * end validation before the payload is looked at.
 */
const stamp = { commandId: 'c', correlationId: 'c', createdAt: 'now' }
const routes = { air: true, record: true, stream: true, monitor: true }
const layout = { x: 0, y: 0, width: 50, height: 50, scale: 100, crop: { top: 1 }, rotationDeg: 1 }
const step = {
  id: 's',
  title: '',
  materialId: 'm',
  overlaySlots: [1],
  transition: { type: 'cut', durationMs: 0 },
  advance: 'timed',
  durationMs: 100,
}
const entry = { group: 'air', level: 1, gainDb: 0, compositionGroup: 'c' }

/**
 * A place is tried only if a sample contains it, so a new optional field has to be added here to
 * be covered. One validator may stand here twice, because different command types carry different
 * fields.
 */
const SAMPLES: readonly [(value: unknown) => unknown, object][] = [
  [
    normalizeComposition,
    {
      windows: [{ id: 'a', ...layout, gainDb: 1 }],
      layerOrder: ['frame'],
      frameLayout: layout,
      color: '#000000',
      backgroundId: 'm',
    },
  ],
  [
    normalizeStoredShowQueue,
    { version: 2, selectedQueueId: 'a', queues: [{ id: 'a', title: '', steps: [step], nextQueueId: null, color: '#000000' }] },
  ],
  [
    validateSceneCommand,
    {
      ...stamp,
      type: 'scene.take.v1',
      payload: { expectedPreview: { materialId: 'm', sessionGeneration: 1 }, queueVideoLoop: { enabled: true, token: 't' } },
    },
  ],
  [
    validateImageFolderCommand,
    { ...stamp, type: 'image-folder.settings.update.v1', payload: { materialId: 'm', patch: { loop: true, intervalMs: 300 } } },
  ],
  [
    validateAudioMaterialCommand,
    { ...stamp, type: 'audio-material.settings.v1', version: 1, payload: { materialId: 'm', patch: { loop: true, volume: 1 } } },
  ],
  [validateCaptureCommand, { ...stamp, type: 'capture.source.add.v1', payload: { source: {}, catalogScope: 'stream' } }],
  [
    validateMaterialSettingsCommand,
    {
      ...stamp,
      type: 'material.settings.update.v1',
      version: 1,
      payload: { materialId: 'm', patch: { name: '', fit: 'cover', audioRoutes: routes, scale: 1 } },
    },
  ],
  [
    validateMidiCommand,
    {
      ...stamp,
      type: MIDI_COMMAND_TYPES.mappingSet,
      ...{ deviceIdentity: 'd', profileId: 'p', mappingId: 'm', action: 'a', control: { type: 'cc', channel: 1, number: 1 } },
    },
  ],
  [
    validateAudioCommand,
    {
      ...stamp,
      type: AUDIO_COMMAND_TYPES.sourceRoutes,
      sourceId: 's',
      routes,
      routeMix: { air: [entry], record: [], stream: [], monitor: [] },
    },
  ],
  [
    validateAudioCommand,
    {
      ...stamp,
      type: AUDIO_COMMAND_TYPES.destinationConfigure,
      destinationId: 'custom-1',
      configuration: { name: '', channels: [1], deviceId: 'd', enabled: true, sends: { a: { enabled: true, gainDb: 0 } } },
    },
  ],
  [
    validateVideoSettingsCommand,
    { ...stamp, type: 'video.settings.update.v1', version: 1, payload: { materialId: 'm', patch: { volume: 1, trimEnd: 1 } } },
  ],
  [
    validateStudioParts,
    {
      player: {
        playlists: [{ id: 'p', name: '', trackIds: ['t'], groups: [{ id: 'g', name: '' }] }],
        tracks: [{ id: 't', location: '/a.mp3' }],
      },
      sampler: { banks: [{ id: 'b', name: '', slots: { 1: { location: '/a.wav' } } }] },
      overlays: { slots: [{ slot: 1 }] },
      settings: {
        audio: { routes: { air: { channels: [1] } } },
        broadcast: { destinations: [{ id: 'd', enabled: true, endpoint: 'rtmp://a' }] },
      },
    },
  ],
]

/**
 * Plain objects inherit the name 'constructor', so a table looked up by type without an own-key
 * test would find a function. The reference to itself makes unguarded recursion and JSON.stringify
 * throw.
 */
const cyclic: Record<string, unknown> = { type: 'constructor' }
cyclic['self'] = cyclic
/**
 * The array of length 4294967295, the longest allowed, is empty but stalls code that walks its
 * indexes. An object without a prototype cannot be turned into text, 10n cannot be mixed with
 * numbers in arithmetic, and JSON.parse makes __proto__ an own key.
 */
const HOSTILE: readonly unknown[] = [
  undefined,
  null,
  NaN,
  Infinity,
  -1,
  1.5,
  10n,
  true,
  '',
  '__proto__',
  'constructor',
  'a'.repeat(2 ** 24),
  [],
  Array(2 ** 32 - 1),
  {},
  Object.create(null),
  JSON.parse('{"__proto__":{"type":"cut"}}'),
  cyclic,
]

type Path = readonly string[]

/**
 * The value itself comes first as the empty path, then its fields: { a: { b: 1 } } gives [], ['a']
 * and ['a', 'b']. Array items appear under keys such as '0'. A sample with a cycle would never end
 * here.
 */
function pathsOf(value: unknown): Path[] {
  if (typeof value !== 'object' || value === null) return [[]]
  return [[], ...Object.entries(value).flatMap(([key, field]) => pathsOf(field).map((path) => [key, ...path]))]
}

/**
 * Copies only the objects along the path and shares the rest, so the sample stays intact for the
 * next round.
 */
function replaced(value: unknown, [key, ...rest]: Path, hostile: unknown): unknown {
  if (key === undefined) return hostile
  // An array must stay an array, or a validator could refuse the container before it meets the
  // hostile item.
  const copy: Record<string, unknown> = Object.assign(Array.isArray(value) ? [] : {}, value)
  copy[key] = replaced(copy[key], rest, hostile)
  return copy
}

/** Errors of the language itself tell that a value was used before it was tested. */
const isOwnRefusal = (error: unknown) =>
  error instanceof Error && !/is not|cannot|invalid|null|undefined|exceeded|BigInt/i.test(error.message.replace(/_INVALID$/, ''))

test.each(SAMPLES)('%o refuses any value in any field in its own words', (validate, sample) => {
  // Stands outside the try so that a sample which is itself refused fails the test.
  validate(sample)
  for (const path of pathsOf(sample))
    for (const hostile of HOSTILE) {
      try {
        validate(replaced(sample, path, hostile))
      } catch (error) {
        // The message is cut because it may quote the text of 16777216 characters.
        if (!isOwnRefusal(error)) expect.fail(`${path.join('.')} as ${typeof hostile}: ${String(error).slice(0, 200)}`)
      }
    }
})
