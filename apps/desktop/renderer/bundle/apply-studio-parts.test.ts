import { expect, test } from 'vitest'
import type { OverlayEvent } from '#contracts/overlay/overlay-event.ts'
import { createEmptyProject } from '#domain/project/empty-project.ts'
import { createStudioParts } from './apply-studio-parts.ts'

const player = (id: string) => ({ playlists: [{ id, name: '', trackIds: [] }], tracks: [] })
const sampler = { banks: [{ id: 'b', name: '', slots: {} }] }
const materials = createEmptyProject({ projectId: 'p', now: () => 'now' })
const ALL = ['audio', 'midi', 'physicalOutputs', 'output', 'broadcast', 'recording'] as const

/** A studio that writes down what it is told to be, and fails when it is to become what `failing` names. */
function studioWith({
  failing = [],
  confirms = true,
  onAir = false,
}: { readonly failing?: readonly string[]; readonly confirms?: boolean; readonly onAir?: boolean } = {}) {
  const told: string[] = []
  const tell = (what: string) => async (value?: unknown) => {
    const line = value === undefined ? what : `${what} ${JSON.stringify(value)}`
    told.push(line)
    if (failing.some((word) => line.startsWith(word))) throw new Error(`no ${what}`)
  }
  const parts = createStudioParts({
    preferences: {
      get: () => null,
      readFresh: async (name) => (['midi', 'externalAudio'].includes(name) ? null : { was: name, slots: [] }),
      persist: (name, value) => tell(name)(value),
      flush: tell('flush'),
    },
    profiles: [{ name: 'player', snapshot: () => ({ was: 'player' }), restoreProfile: tell('live player') }],
    overlayCommands: {
      async handle({ type, ...rest }) {
        await tell(type)('slots' in rest ? rest.slots : null)
        return { unavailable: ['Логотип'], hiddenSlots: [3] } as unknown as OverlayEvent
      },
    },
    output: { command: tell('output command') },
    isFileThere: async (path) => path !== '/gone.wav',
    listLiveOutputs: async () => (onAir ? ['main'] : []),
    listDevices: async () => ({
      displays: [
        { id: 'desk', name: 'Зал', primary: true },
        { id: 'own', name: 'Зал', primary: false },
      ],
      sounds: ['Default'],
    }),
    bundles: {
      settingsSnapshot: async () => ({ recording: { directory: 'old' } }),
      applyExtraSettings: tell('extra'),
      applyMaterials: () => tell('materials')(),
    },
    confirmReplacement: async () => confirms,
    idFactory: () => 'id',
    now: () => 'now',
  })
  return { ...parts, told }
}

const settings = {
  audio: { routes: {} },
  midi: { is: 2 },
  output: { is: 3 },
  physicalOutputs: { outputs: [{ id: 'physical-1', name: 'A', displayId: '', transform: {}, sourceMode: 'main' }] },
  recording: { directory: 'new' },
}

test('what is chosen takes its place in a fixed order, the project last', async () => {
  const { apply, told } = studioWith()
  expect(await apply({ materials, settings, sampler, player: player('a') }, ALL)).toBeTruthy()
  expect(told).toEqual([
    `live player ${JSON.stringify(player('a'))}`,
    `sampler ${JSON.stringify(sampler)}`,
    'audio {"routes":{}}',
    'midi {"is":2}',
    'output command {"type":"physical-configure","outputId":"physical-1","configuration":{"name":"A","displayId":"","transform":{}}}',
    'output {"is":3}',
    'extra {"recording":{"directory":"new"}}',
    'materials',
    'flush',
  ])
})

test('one section alone changes nothing else, and nothing at all is refused', async () => {
  const { apply, told } = studioWith()
  await apply({ settings }, ['midi'])
  expect(told).toEqual(['midi {"is":2}', 'flush'])
  await expect(apply({}, ALL)).rejects.toThrow('Неверный состав набора Студии.')
})

test.each([
  [false, ['externalAudio', 'audioInputs']],
  [true, ['audioInputs', 'externalAudio']],
])('a microphone and the inputs of a desk make room for each other (microphone: %s)', async (enabled, order) => {
  const { apply, told } = studioWith()
  const sections = ['audioInputs', 'externalAudio'] as const
  await apply({ settings: { audioInputs: { inputs: [] }, externalAudio: { microphone: { enabled } } } }, sections)
  expect(told.slice(0, 2).map((line) => line.split(' ')[0])).toEqual(order)
})

test('when a part fails, those before it are taken back', async () => {
  const { apply, told } = studioWith({ failing: ['materials'] })
  const overlays = { slots: [{ slot: 1 }] }
  const all = { materials, overlays, settings: { ...settings, externalAudio: { microphone: {} } }, player: player('a') }
  await expect(apply(all, ['audio', 'externalAudio'])).rejects.toThrow(new Error('no materials'))
  expect(told.slice(told.indexOf('materials') + 1)).toEqual([
    'externalAudio {}',
    'audio {"was":"audio","slots":[]}',
    'overlay.collection.replace.v1 []',
    'overlay.slots.show.v1 [3]',
    'live player {"was":"player"}',
  ])
  const onAir = studioWith({ failing: ['materials'], onAir: true })
  await expect(onAir.apply(all, ['audio'])).rejects.toThrow()
  expect(onAir.told).toContain('audio {"was":"audio","slots":[],"keptRoutes":["air"]}')

  const stuck = studioWith({ failing: ['materials', 'live player {"was"'] })
  await expect(stuck.apply({ materials, player: player('a') }, [])).rejects.toThrow(
    'Не удалось полностью восстановить прежний набор.',
  )
})

test('the operator who keeps his project keeps everything', async () => {
  const { apply, told } = studioWith({ confirms: false })
  expect(await apply({ materials, player: player('a') }, ALL)).toBeUndefined()
  expect(told).toEqual([])
})

test('a set from another machine finds displays by their names, leaves the hall on air alone and says what it misses', async () => {
  const { apply, told } = studioWith({ onAir: true })
  const output = (id: string, displayId: string) => ({ id, name: id, displayId, transform: {} })
  const outputs = [output('main', ''), output('physical-1', 'theirs'), output('physical-2', 'gone')]
  const phones = { enabled: true, deviceId: 'phones' }
  const audio = {
    routes: { air: { ...phones, deviceId: 'radio' }, monitor: phones, conference: { ...phones, deviceId: 'default' } },
    deviceNames: { phones: 'Наушники', radio: 'Радио', default: 'По умолчанию' },
  }
  const pads = { banks: [{ id: 'b', name: '', slots: { 1: { location: '/gone.wav' }, 2: { location: '/here.wav' } } }] }
  const parts = { overlays: { slots: [{ slot: 1 }] }, sampler: pads, settings: { audio, physicalOutputs: { outputs } } }
  expect(await apply(parts, ALL, { theirs: 'Зал', gone: 'Сцена' })).toEqual({
    hasLiveOutputs: true,
    hasKeptInputs: false,
    missingDevices: ['Сцена', 'Радио', 'Наушники'],
    missingOverlays: ['Логотип'],
    missingFiles: ['gone.wav'],
  })
  const configured = (outputId: string, displayId: string) =>
    `output command ${JSON.stringify({ type: 'physical-configure', outputId, configuration: { name: outputId, displayId, transform: {} } })}`
  expect(told.slice(2, -1)).toEqual([
    `audio ${JSON.stringify({ ...audio, keptRoutes: ['air'], sourceControls: {} })}`,
    configured('physical-1', 'own'),
    configured('physical-2', 'current'),
  ])
})
