import { expect, test } from 'vitest'
import type { PresentationChanges } from '#contracts/scene/scene-source.ts'
import { codedError, errorCode } from '#contracts/core/coded-error.ts'
import { createSceneCaptures } from './scene-captures.ts'

const settled = () => new Promise((resolve) => setTimeout(resolve, 5))

function openCaptures() {
  const claims = new Map<string, { pid: number; enabled: boolean }>()
  const heard: string[][] = []
  const note = () => heard.push([...claims].flatMap(([id, { enabled }]) => (enabled ? [id] : [])))
  const state = { refusal: '', pid: 7, failed: false }
  const captures = createSceneCaptures({
    async setClaim(id, { pid, enabled = false }) {
      if (state.refusal) throw codedError(state.refusal, '')
      claims.set(id, { pid, enabled })
      note()
    },
    async removeClaim(id) {
      claims.delete(id)
      note()
    },
    hasFailed: () => state.failed,
    isOpen: () => true,
    report: (error) => expect(errorCode(error)).toBe('PROCESS_AUDIO_GRAPH_FAILED'),
  })
  const prepare = (settings = {}) =>
    captures.prepare({
      materialId: 'm',
      surface: 'program',
      settings,
      findOwner: async () => ({ pid: state.pid, name: 'Browser' }),
      isCurrent: () => true,
    })
  async function show(processAudioToken?: string) {
    captures.show({ program: { kind: 'capture', processAudioToken } } as unknown as PresentationChanges)
    await settled()
    return [...claims.values()].map(({ enabled }) => enabled)
  }
  /** What there is of them after another look. */
  function looked() {
    captures.lookAfterLost()
    return [...claims.values()]
  }
  return { heard, claims, state, prepare, show, looked }
}

test('a captured window is silent while its take is prepared, heard while it is shown, and let go afterwards', async () => {
  const { claims, prepare, show } = openCaptures()
  const [first, second, muted] = await Promise.all([prepare(), prepare(), prepare({ muted: true })])
  expect(await show()).toEqual([false, false, false])
  expect(await show(first.processAudioToken)).toEqual([true, false, false])
  expect(await show(second.processAudioToken)).toEqual([false, true, false])
  expect(await show(muted.processAudioToken)).toEqual([false, false, false])
  for (const { resourceLease } of [first, second, muted]) await resourceLease?.release()
  await settled()
  expect(claims.size).toBe(0)
})

test('programs that stay on air are not let go in between', async () => {
  const { heard, prepare, show } = openCaptures()
  const [first, second] = await Promise.all([prepare(), prepare()])
  await show(first.processAudioToken)
  heard.length = 0
  const shown = show(second.processAudioToken)
  await first.resourceLease?.release()
  await shown
  expect(heard.at(-1)).toEqual([`capture:${second.processAudioToken}`])
  expect(heard).not.toContainEqual([])
})

test('a missing sound server holds up no take, and a program that was started anew is heard again', async () => {
  const { state, prepare, show, looked } = openCaptures()
  state.refusal = 'AUDIO_PROCESS_NOT_READY'
  const { processAudioToken } = await prepare()
  expect(await show(processAudioToken)).toEqual([])
  state.refusal = ''
  await expect.poll(looked).toEqual([{ pid: 7, enabled: true }])
  Object.assign(state, { pid: 8, failed: true })
  await expect.poll(looked).toEqual([{ pid: 8, enabled: true }])
})

test('a sound that could not be switched on with its picture is heard soon after it', async () => {
  const { state, prepare, show, looked } = openCaptures()
  const { processAudioToken } = await prepare()
  state.refusal = 'PROCESS_AUDIO_GRAPH_FAILED'
  expect(await show(processAudioToken)).toEqual([false])
  state.refusal = ''
  await expect.poll(looked).toEqual([{ pid: 7, enabled: true }])
})
