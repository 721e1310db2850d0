// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { testMaterial, testProject } from '#contracts/project/test-project.ts'
import { normalizeShowQueueCollection, type ShowQueueCollection } from '#contracts/queue/show-queue.ts'
import { getStudioWorkspaceNavigation } from '../toolkit/studio-workspace-navigation.ts'
import { createShowQueueWorkspace } from './show-queue-workspace.ts'

async function openQueue(...ids: readonly string[]) {
  document.body.innerHTML = `<button id="materialsModeBtn"></button><button id="showQueueModeBtn"></button>
    <div id="lowerWorkspace"><section id="materialsWorkspacePane"></section></div>`
  const project = testProject()
  const step = { title: '', materialId: null, overlaySlots: [], advance: 'manual', durationMs: 3000 }
  project.workspace.showQueue = normalizeShowQueueCollection({ version: 1, steps: ids.map((id) => ({ ...step, id })) })
  let follow: (event: object) => void = () => {}
  const events = { subscribe: () => () => {} }
  const refusals: Error[] = []
  const bridge = {
    projectEvents: { subscribe: (listener: typeof follow) => ((follow = listener), () => {}) },
    projectCommands: {
      async handle({ payload }: { payload: { queue: ShowQueueCollection } }) {
        if (refusals[0]) throw refusals[0]
        project.workspace.showQueue = payload.queue
        tell()
        return { ok: true, project: structuredClone(project) }
      },
    },
    ...{ sceneEvents: events, videoEvents: events, audioMaterialEvents: events },
  }
  const workspace = createShowQueueWorkspace({
    document,
    navigation: getStudioWorkspaceNavigation(document),
    preferences: { get: () => null, set: async () => {} },
    bridge: bridge as never,
    operatorIsAnswered: async () => {},
    operatorHasTaken: async () => {},
    idFactory: () => 'id',
    now: () => 'now',
    onError: (error) => expect(error).toBe(refusals.pop()),
  })
  const tell = () => follow({ type: 'project-shell.updated.v1', sessionGeneration: 1, project: structuredClone(project) })
  const field = (name: string) => document.querySelector<HTMLInputElement>(`[aria-label="${name}"]`)
  tell()
  document.getElementById('showQueueModeBtn')?.click()
  await vi.waitFor(() => expect(field('Название')?.disabled).toBe(false))
  return { project, workspace, tell, field, refusals }
}

test('files that arrive meanwhile take nobody the field that he types into', async () => {
  const { project, workspace, tell, field } = await openQueue('step')
  const title = field('Название')
  title?.focus()
  Object.assign(title ?? {}, { value: 'Финал' })
  title?.dispatchEvent(new Event('input', { bubbles: true }))
  project.workspace.materials.push(testMaterial('new'))
  tell()
  await new Promise((resolve) => setTimeout(resolve, 10))
  expect(field('Название')).toBe(title)

  title?.dispatchEvent(new Event('change', { bubbles: true }))
  await vi.waitFor(() => expect(document.querySelector('[data-step-id]')?.textContent).toBe('1. Финал'))
  expect(field('Материал')?.textContent).toContain('new')
  await workspace.dispose()
})

test('who removes several steps in a row removes those that follow each other, also when one was refused at first', async () => {
  const { workspace, refusals } = await openQueue('1', '2', '3', '4', '5')
  const steps = () => [...document.querySelectorAll<HTMLElement>('[data-step-id]')]
  steps()[2]?.click()
  refusals.push(new Error('Не удалось изменить очередь.'))
  for (const left of [5, 4, 3]) {
    await vi.waitFor(() => expect(document.querySelector<HTMLButtonElement>('[data-field="Удалить"]')?.disabled).toBe(false))
    document.querySelector<HTMLElement>('[data-field="Удалить"]')?.click()
    await vi.waitFor(() => expect(steps()).toHaveLength(left))
  }
  expect(steps().map(({ dataset }) => dataset['stepId'])).toEqual(['1', '2', '5'])
  await workspace.dispose()
})

test('a controller can start a queue while another pane is open', async () => {
  const { workspace, tell, project } = await openQueue('step')
  document.getElementById('materialsModeBtn')?.click()
  const start = () => document.querySelector<HTMLButtonElement>('#showQueueStart')
  expect(start()?.disabled).toBe(true)
  const step = { id: 'step', title: '', materialId: null, overlaySlots: [1], advance: 'manual', durationMs: 3000 }
  project.workspace.showQueue = normalizeShowQueueCollection({ version: 1, steps: [step] })
  tell()
  await vi.waitFor(() => expect(start()?.disabled).toBe(false))
  await workspace.dispose()
})
