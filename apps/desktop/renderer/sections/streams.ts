import { errorMessage, toError } from '#contracts/core/coded-error.ts'
import type { PageRoot, PageSection } from '../page-root.ts'
import {
  createStreamWorkspaceController,
  type StreamSettingsHost,
  type StreamWorkspaceController,
} from '../stream/stream-workspace-controller.ts'
import { pageElement } from '../toolkit/page-element.ts'
import { failureCode } from '../toolkit/user-facing-error.ts'

declare module '../page-root.ts' {
  interface PageServices {
    streamWorkspace: StreamWorkspaceController
    /** The panel of settings, for the workspace that takes it in. */
    streamSettingsHost: StreamSettingsHost
  }
}

function buildWorkspace(root: PageRoot): void {
  const { document, bridge, idFactory, now } = root
  const workspace = createStreamWorkspaceController({
    document,
    bridge,
    audioGraph: root.need('audioGraph'),
    captures: () => root.find('captures'),
    appSettings: () => root.find('streamSettingsHost'),
    importSelection: root.need('importSelection'),
    reportImportFailure: root.need('reportImportFailure'),
    underWay: root.need('materialsUnderWay'),
    getSession: root.need('projectReadModel').session,
    idFactory,
    now,
    translate: root.need('interfaceLanguage').text,
    onError: (error) =>
      root.need('journal').push({
        level: 'error',
        source: 'streamWorkspace',
        type: 'stream.workspace.failed.v1',
        message: toError(error).message,
        details: { code: failureCode(error) ?? 'STREAM_WORKSPACE_FAILED' },
      }),
  })
  root.provide('streamWorkspace', workspace)
  root.contribute('projectEdits', 4, workspace.flush)
  root.atShutdown('interface', 4, workspace.dispose)
}

/** The button in the head opens the workspace and closes it again. Only one workspace is open at a time. */
function bindButton(root: PageRoot): void {
  const button = pageElement<HTMLButtonElement>(root.document, '#streamWorkspaceBtn')
  const workspace = root.need('streamWorkspace')
  const clicks = new AbortController()

  async function toggle(): Promise<void> {
    try {
      if (workspace.snapshot().opened) return await workspace.close()
      await root.find('directionWorkspace')?.close()
      await workspace.open()
    } catch (error) {
      root.need('journal').push({
        level: 'error',
        source: 'streamWorkspace',
        type: 'stream.workspace.open.failed.v1',
        message: errorMessage(error),
      })
    }
  }
  button.disabled = false
  button.dataset['streamWorkspaceOwned'] = 'true'
  button.addEventListener('click', () => void toggle(), { signal: clicks.signal })
  root.atShutdown('interface', 4, () => clicks.abort())
}

/** Without native pictures nothing can be streamed, and the button stays off. */
const withPictures = (step: (root: PageRoot) => void) => (root: PageRoot) =>
  root.bridge.finalComposition.enabled ? step(root) : undefined

export const streamsSection: PageSection = {
  name: 'streams',
  steps: { 76: withPictures(buildWorkspace), 77: withPictures(bindButton) },
}
