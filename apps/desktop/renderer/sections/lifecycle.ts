import { createShutdownSequence } from '#application/core/shutdown-sequence.ts'
import { ownField } from '#contracts/core/shape.ts'
import { PAGE_SHUTDOWN_STEPS } from '../page-plan.ts'
import type { PageRoot, PageSection } from '../page-root.ts'
import { cancelStudioDialogs } from '../toolkit/studio-dialog.ts'
import { createEndingCover } from '../window/ending-cover.ts'

declare module '../page-root.ts' {
  interface PageServices {
    closing: {
      /** Set once the main process asked this page to prepare for its end. */
      requested: boolean
      /** Called as soon as the page knows what would be lost. */
      readonly catchUp: () => void
    }
  }
  interface PageRegistries {
    /**
     * Takes up what `keepUnfinished` was given under this name before the page or the whole studio ended too soon. Where only the
     * page has ended, the main process has gone on with what it was asked for, and answers whoever asks for it again.
     */
    unfinishedWork: { readonly part: string; readonly resume: (value: unknown) => unknown }
  }
}

interface CloseRequest {
  readonly token: string
}

function installClosing(root: PageRoot): void {
  const { lifecycle } = root.bridge
  let catchUp = () => {}
  const caughtUp = new Promise<void>((resolve) => (catchUp = resolve))
  const closing = root.provide('closing', { requested: false, catchUp })
  const sequence = createShutdownSequence({
    steps: PAGE_SHUTDOWN_STEPS.map((name) => ({ name, run: () => root.runShutdown(name) })),
    onError: (error, failure) => console.error('[LYR2 RENDERER SHUTDOWN FAILED]', failure, error),
  })
  root.atShutdown('midi', 1, () => (root.document.body.inert = true))
  root.atShutdown('dialogs', 1, () => cancelStudioDialogs(root.document))

  async function decide({ token }: CloseRequest): Promise<void> {
    let approved = false
    // A page that has only just come, or come back, has yet to hear of its project and of what it was still adding.
    await caughtUp
    try {
      approved = await root
        .need('projectShell')
        .requestClose({ onInteractive: () => lifecycle.completeCloseRequest({ token, pendingUser: true }) })
    } catch (error) {
      console.error('[LYR2 CLOSE REQUEST FAILED]', error)
    }
    lifecycle.completeCloseRequest({ token, approved })
  }

  async function prepareClose({ token }: CloseRequest): Promise<void> {
    closing.requested = true
    lifecycle.completeClose({ token, ...(await sequence.run()) })
  }

  const cover = createEndingCover(root.document)
  lifecycle.subscribeEnding(({ isRecording }: { readonly isRecording: boolean }) => {
    cancelStudioDialogs(root.document)
    cover.say(isRecording ? 'Запись завершается…' : 'Студия закрывается…')
    root.find('materialSolo')?.stop()
    root.need('audioRuntime').closeOutputs()
  })
  lifecycle.subscribeCloseRequest((request: CloseRequest) => void decide(request))
  lifecycle.subscribePrepareClose((request: CloseRequest) => void prepareClose(request))
  root.window.addEventListener('beforeunload', (event) => {
    if (closing.requested) void sequence.run()
    else event.preventDefault()
  })
}

/** Unsaved work of the last run is open already while its sources are still on their way back. */
async function untilRestored(root: PageRoot): Promise<void> {
  const { subscribe } = root.need('projectReadModel')
  let stop = () => {}
  await new Promise<void>((resolve) => {
    stop = subscribe(({ runtimeStatus }) => runtimeStatus !== 'restoring' && resolve())
  })
  stop()
}

async function resumeUnfinished(root: PageRoot): Promise<void> {
  const kept: unknown = await root.bridge.lifecycle.unfinishedWork()
  for (const { part, resume } of root.contributions('unfinishedWork')) {
    const value = ownField(kept, part)
    try {
      if (value !== undefined) resume(value)
    } catch (error) {
      console.error('[LYR2 UNFINISHED WORK]', part, error)
    }
  }
}

/**
 * Nobody may touch the machine for the length of a film or a talk: the desktop must not turn its displays off meanwhile. This holds
 * as long as the page, also while its window is minimized: the studio's pages never count as hidden.
 */
function stayAwake({ window }: PageRoot): void {
  window.navigator.wakeLock.request('screen').catch((error: unknown) => console.error('[LYR2 DISPLAYS MAY GO DARK]', error))
}

export const lifecycleSection: PageSection = {
  name: 'lifecycle',
  steps: {
    82: installClosing,
    async 84(root) {
      const welcome: unknown = await root.bridge.lifecycle.rendererReady()
      if (ownField(welcome, 'isBack') === true) root.find('player')?.goOn()
      void root.need('projectShell').announceOpening(untilRestored(root))
      await resumeUnfinished(root)
      root.need('closing').catchUp()
    },
    85(root) {
      if (!root.need('closing').requested) root.document.body.inert = false
      stayAwake(root)
    },
  },
}
