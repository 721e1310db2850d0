// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import type { DomainEvent } from '#contracts/core/envelopes.ts'
import { createEmptyProject } from '#domain/project/empty-project.ts'
import { createPageRoot } from '../page-root.ts'
import type { ProjectShellActions } from '../project/project-shell-controller.ts'
import { projectSection } from './project.ts'

test('the question about unsaved work says during a show that another project changes the picture', async () => {
  let send: (event: DomainEvent) => void = () => {}
  const bridge = {
    projectEvents: { subscribe: (listener: typeof send) => void (send = listener) },
    recentProjects: { subscribe() {} },
    lifecycle: { hasUnsavedChanges: async () => true },
    finalComposition: { enabled: true },
    output: { command: async () => [{ id: 'main', state: 'live' }] },
  }
  const actions = {} as ProjectShellActions
  const root = createPageRoot(window, { ...bridge, projectCommands: {}, projectDialogs: {} } as never)
  root.provide('projectView', { render() {}, bind: (bound: object) => Object.assign(actions, bound) } as never)
  root.provide('interfaceLanguage', { text: (text: string) => text } as never)
  for (const step of [12, 17] as const) await projectSection.steps[step]?.(root)
  const project = { ...createEmptyProject({ projectId: 'tonight', now: () => 'now' }), title: 'Новый год' }
  send({ type: 'project-shell.opened.v1', project, location: '/tonight', sessionGeneration: 1 } as never)

  void actions.openRecent('/last-year')
  await vi.waitFor(() => expect(document.querySelector('dialog')?.textContent).toContain('сменится и картинка'))
})
