import { toError } from '#contracts/core/coded-error.ts'
import { createProjectCommand } from '#contracts/project/project-command.ts'
import type { PageRoot, PageSection } from '../page-root.ts'
import { createStreamWorkspaceController } from '../stream/stream-workspace-controller.ts'
import { pageElement } from '../toolkit/page-element.ts'
import { failureCode } from '../toolkit/user-facing-error.ts'

/** Without native pictures nothing can be streamed, and the button stays off. */
function buildWorkspace(root: PageRoot): void {
  const { document, bridge, idFactory, now } = root
  if (!bridge.finalComposition.enabled) return
  const projects = root.need('projectReadModel')
  const workspace = createStreamWorkspaceController({
    document,
    bridge,
    audioGraph: root.need('audioGraph'),
    getSession() {
      const { projectId, generation } = projects.snapshot()
      return `${projectId}:${generation}`
    },
    storeMix: (mix) =>
      bridge.projectCommands.handle(
        createProjectCommand({
          type: 'project.stream-mix.update.v1',
          commandId: idFactory(),
          createdAt: now(),
          payload: { mix },
        }),
      ),
    onError: (error) =>
      root.need('journal').push({
        level: 'error',
        source: 'streamWorkspace',
        type: 'stream.workspace.failed.v1',
        message: toError(error).message,
        details: { code: failureCode(error) ?? 'STREAM_WORKSPACE_FAILED' },
      }),
  })
  pageElement<HTMLButtonElement>(document, '#streamWorkspaceBtn').disabled = false
  root.contribute('projectEdits', 4, workspace.flush)
  root.atShutdown('interface', 76, workspace.dispose)
}

export const streamsSection: PageSection = { name: 'streams', steps: { 76: buildWorkspace } }
