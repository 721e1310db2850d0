import { expect, test, vi } from 'vitest'
import type { DirectionId } from '#contracts/output/directions.ts'
import { normalizeOutputSettings, type OutputSettings } from './output-settings.ts'
import { createOutputSettingsProfile } from './output-settings-profile.ts'

type Request = { readonly type: string; readonly outputId?: DirectionId; readonly [field: string]: unknown }

const settled = () => new Promise((resolve) => setTimeout(resolve))

function openProfile({ stored = {}, state = 'detached' }: { stored?: object; state?: string } = {}) {
  let document: unknown = structuredClone(stored)
  const sent: string[] = []
  /** Answers a request; a failure refuses it. */
  let answer = async (_request: Request): Promise<unknown> => ({ state })
  const shown = new Map<DirectionId, OutputSettings>()
  const report = vi.fn()
  const devices: Record<string, string> = { air: 'default', 'custom-1': '' }
  const profile = createOutputSettingsProfile({
    preferences: {
      get: () => structuredClone(document),
      set: (_name, value) => void (document = structuredClone(value)),
      persist: async (_name, value) => void (document = structuredClone(value)),
    },
    output: {
      async command<Answer>(request: Request) {
        const { transform, configuration, displayId } = request as {
          transform?: { scale: number }
          configuration?: { displayId: string }
          displayId?: string
        } & Request
        const detail: string | number = transform?.scale ?? displayId ?? configuration?.displayId ?? ''
        sent.push([request.type, request.outputId, detail].join(' ').trim())
        return (await answer(request)) as Answer
      },
    },
    audioGraph: {
      snapshot: () => ({ routes: Object.fromEntries(Object.entries(devices).map(([id, deviceId]) => [id, { deviceId }])) }),
      selectOutputDevice: async (deviceId) => void sent.push(`device ${deviceId}`),
      listOutputDevices: async () => [{ id: 'default' }, { id: 'usb' }],
    },
    show: (directionId, settings) => void shown.set(directionId, settings),
    report,
  })
  return {
    profile,
    shown,
    report,
    stored: () => document as Record<string, unknown>,
    sent: () => sent.splice(0),
    answerWith: (next: typeof answer) => void (answer = next),
  }
}

test.each([
  [
    { scale: 'x', stretchX: 0, offsetX: 250.5, rotate: 400, videoRenderFps: '30', sceneAspect: '2:1', outputDisplayId: '' },
    'first',
  ],
  [{ videoRenderFps: 25, showCalibration: 0, audioDeviceId: 'usb' }, 'second'],
])('a stored record becomes whole settings: %j', (stored, which) => {
  const plain = { scale: 100, stretchX: 100, stretchY: 100, offsetX: 0, offsetY: 0, rotate: 0, sceneAspect: 'auto' }
  const rest = { outputDisplayId: 'current', smoothVideo: true, showCalibration: true, audioDeviceId: 'default' }
  const expected = {
    first: { ...plain, ...rest, videoRenderFps: 30, stretchX: 1, offsetX: 250.5, rotate: 360 },
    second: { ...plain, ...rest, videoRenderFps: 60, audioDeviceId: 'usb' },
  }
  expect(normalizeOutputSettings(stored)).toEqual(expected[which as 'first'])
})

test('while one change is on its way only the newest of each output waits, and none of them is lost', async () => {
  const { profile, sent, answerWith, stored } = openProfile()
  let release: (answer: unknown) => void = () => {}
  answerWith(() => new Promise((resolve) => (release = resolve)))
  profile.patch({ scale: 110 })
  for (const scale of [120, 130, 140]) profile.patch({ scale })
  profile.chooseDirection('physical-1')
  profile.patch({ scale: 50 })
  expect(sent()).toEqual(['transform main 110'])
  answerWith(async () => ({}))
  release({})
  await profile.flush()
  expect(sent()).toEqual(['transform main 140', 'transform physical-1 50'])
  expect([stored()['scale'], (stored()['directions'] as Record<string, OutputSettings>)['physical-1']?.scale]).toEqual([140, 50])
})

test.each([
  ['detached', ['transform main 100', 'list main', 'physical-configure main 7']],
  ['presenting', ['transform main 100', 'list main', 'attach main 7']],
])('another display is told to an output that is %s', async (state, requests) => {
  const { profile, sent } = openProfile({ state })
  profile.patch({ outputDisplayId: '7' })
  await profile.flush()
  expect(sent()).toEqual(requests)
})

test('what an output refuses returns to what it took last, and a save hears of it until the next success', async () => {
  const { profile, shown, report, stored, answerWith } = openProfile({ stored: { outputDisplayId: '1' } })
  answerWith(async ({ type }) => {
    if (type === 'physical-configure') throw new Error('Экран занят.')
    return { state: 'detached' }
  })
  profile.patch({ outputDisplayId: '2' })
  expect([shown.get('main')?.outputDisplayId, stored()['outputDisplayId']]).toEqual(['2', '2'])
  await expect(profile.flush()).rejects.toThrow('Экран занят.')
  expect([shown.get('main')?.outputDisplayId, stored()['outputDisplayId']]).toEqual(['1', '1'])
  expect(report).toHaveBeenCalledOnce()
  profile.patch({ scale: 110 })
  await profile.flush()
  // A set is taken over all the same.
  profile.patch({ outputDisplayId: '2' })
  await profile.restoreProfile({ scale: 200 })
  expect(stored()['scale']).toBe(200)
})

test('a refused choice returns also to somebody who looked at another output meanwhile', async () => {
  const { profile, shown, answerWith } = openProfile({ stored: { outputDisplayId: '1' } })
  answerWith(async ({ type }) => {
    await settled()
    if (type === 'physical-configure') throw new Error('Экран занят.')
    return { state: 'detached' }
  })
  profile.patch({ outputDisplayId: '2' })
  profile.chooseDirection('physical-1')
  profile.chooseDirection('main')
  await expect(profile.flush()).rejects.toThrow('Экран занят.')
  expect(shown.get('main')?.outputDisplayId).toBe('1')
})

test('a profile is taken over by all outputs or by none', async () => {
  const before = { scale: 90, directions: { 'physical-1': { scale: 80 }, 'physical-2': { scale: 70 } } }
  const { profile, sent, stored, answerWith } = openProfile({ stored: before })
  const wanted = { scale: 200, audioDeviceId: 'usb', directions: { 'physical-1': { scale: 300 } } }
  answerWith(async ({ type, outputId, transform }) => {
    if (type === 'transform' && outputId === 'physical-1' && (transform as OutputSettings).scale === 300) throw new Error('Нет.')
    return {}
  })
  await expect(profile.restoreProfile(wanted)).rejects.toThrow('Нет.')
  expect(sent()).toEqual(['transform main 200', 'transform physical-1 300', 'transform physical-1 80', 'transform main 90'])
  expect(stored()).toMatchObject(before)

  answerWith(async () => ({}))
  await profile.restoreProfile(wanted)
  await settled()
  expect(sent()).toEqual(['transform main 200', 'transform physical-1 300', 'device usb'])
  expect(stored()).toMatchObject({ scale: 200, directions: { 'physical-1': { scale: 300 }, 'physical-2': { scale: 70 } } })

  await profile.restoreProfile({ audioDeviceId: "another studio's" })
  expect(sent()).toEqual(['transform main 100'])
})
