/*
 * Runs the switch for independent sound on top of the real scene captures, with a map of claims
 * where the sound itself would be. `state` plays the project and the owner of the window; the
 * tests change it and ask `heard` which materials hold an enabled independent claim. Claims may
 * change a little after the call that caused it, so those results are polled for.
 */
import { expect, test } from 'vitest'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import { createIndependentCaptures } from './independent-captures.ts'
import type { ClaimWish } from './process-audio/process-audio-claim.ts'
import { createSceneCaptures } from './process-audio/scene-captures.ts'

const material = (id: string, captureKind: string) => ({ id, kind: 'capture', settings: {}, source: { captureKind } })

function openCaptures() {
  const claims = new Map<string, ClaimWish>()
  const state = {
    session: 1,
    owner: { pid: 7, name: 'Browser' } as { pid: number; name: string } | undefined,
    materials: ['window', 'browser', 'screen', 'device'].map((kind) => material(kind, kind)),
  }
  const scenes = createSceneCaptures({
    setClaim: async (id, wish) => void claims.set(id, wish),
    removeClaim: async (id) => void claims.delete(id),
    hasFailed: () => false,
    isOpen: () => true,
    report: (error) => expect.fail(String(error)),
  })
  const captures = createIndependentCaptures({
    audio: { prepareCapture: scenes.prepare },
    project: {
      read: (pick) => pick({ workspace: { materials: state.materials } } as unknown as ProjectDocument),
      sessionToken: () => state.session,
    },
    findOwner: async () => state.owner,
  })
  // Keeps the order in which the claims were first set, as a Map does, and the expected lists rely
  // on it.
  const heard = () =>
    [...claims.values()].flatMap(({ materialId, independent, enabled }) => (independent && enabled ? [materialId] : []))
  const turn = (materialId: string, enabled: boolean) => captures.handle({ materialId, enabled })
  return { captures, scenes, state, heard, turn }
}

test('a captured window, a web page and a screen sound by themselves until they are switched off, removed, or another project is opened', async () => {
  const { captures, scenes, state, heard, turn } = openCaptures()
  for (const kind of ['window', 'browser', 'screen']) expect(await turn(kind, true)).toEqual({ enabled: true })
  expect(heard()).toEqual(['window', 'browser', 'screen'])
  // Muted by way of the scene captures and not switched off here, yet it drops out of `heard` all
  // the same.
  scenes.remember('window', { muted: true })
  await expect.poll(heard).toEqual(['browser', 'screen'])
  expect(await turn('browser', false)).toEqual({ enabled: false })
  await expect.poll(heard).toEqual(['screen'])
  await turn('browser', true)

  state.materials = state.materials.filter(({ id }) => id !== 'screen')
  captures.followProject()
  await expect.poll(heard).toEqual(['browser'])
  // The materials stay as they are: a new session token is enough to end what plays.
  state.session++
  captures.followProject()
  await expect.poll(heard).toEqual([])
})

test('what can not sound by itself says why, and what is no longer wanted by then stays silent', async () => {
  const { captures, state, heard, turn } = openCaptures()
  await expect(turn('device', true)).rejects.toThrow('Звук камеры выбирается через аудиовход устройства.')
  await expect(turn('gone', true)).rejects.toThrow('Источник отсутствует в проекте.')
  state.owner = undefined
  // The refusal must leave no entry behind, or the next attempt would count as already playing and
  // not begin at all.
  await expect(turn('window', true)).rejects.toThrow('Приложение выбранного окна сейчас недоступно.')
  state.owner = { pid: 7, name: 'Browser' }
  // Not awaited, so `endAll` strikes while `begin` still waits for the owner.
  const beginning = turn('window', true)
  captures.endAll()
  await expect(beginning).rejects.toThrow()
  await expect.poll(heard).toEqual([])
})
