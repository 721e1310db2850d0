import { join, sep } from 'node:path'
import { resolveMaterialFileSelections } from '#adapters/material/resolve-material-file-selections.ts'
import { hasPreviousCopy } from '#adapters/project/project-repository.ts'
import { explainProjectFailure } from '#application/project/explain-project-failure.ts'
import { codedError, errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import { PROJECT_SHELL_CHANNELS as CHANNEL } from '#contracts/channels/project-shell-channels.ts'
import { ownField } from '#contracts/core/shape.ts'
import { toText } from '#contracts/core/to-text.ts'
import type { MaterialSelection } from '#contracts/material/material-selection.ts'
import { createStudioFileDialogs, type StudioFileDialogs } from '../../adapters/project-shell/file-dialogs.ts'
import { createImportsUnderWay } from '../../adapters/project-shell/imports-under-way.ts'
import { createSerialQueue, type SerialQueue } from '#application/core/serial-queue.ts'
import type { Unsubscribe } from '#platform/shell.ts'
import type { MainSection, Root } from '../root.ts'

declare module '../root.ts' {
  interface Services {
    fileDialogs: StudioFileDialogs
    /** Dialogs and listings of the desktop's windows take turns. */
    desktopInteraction: SerialQueue
  }
  interface Registries {
    /** A request of the operator page that a service answers; refused once the studio closes. */
    shellRequests: { readonly channel: string; readonly run: (...args: never[]) => unknown }
    /** Who may begin with files that the page will import next, one after another. */
    chosenMaterials: (selections: readonly MaterialSelection[]) => void
    /** A service whose every event goes to the operator page. */
    shellEvents: { readonly channel: string; readonly source: { subscribe(listener: (event: unknown) => void): Unsubscribe } }
    /** What the page is told first, when it is ready. */
    initialState: () => { readonly channel: string; readonly payload: unknown }
    /** What a page that came back must hear of the open project's materials, as the events that it missed. */
    missedEvents: { readonly channel: string; readonly list: () => readonly unknown[] }
    /** Called when a page has come back after its process ended. */
    pageReturns: () => void
  }
}

const PREFERENCES_DENIED = 'PREFERENCES_SENDER_DENIED'

function installPreferenceChannels(root: Root): void {
  const channels = root.need('operatorChannels')
  const store = root.need('preferences')
  const registrations = [
    channels.handle('lyr2:preferences:read', PREFERENCES_DENIED, (name: string) => store.read(name)),
    channels.handle('lyr2:preferences:write', PREFERENCES_DENIED, (name: string, value: unknown) => {
      // The permission history is the main process's own.
      if (name === 'macPermissions') throw new Error('PREFERENCE_NAME_INVALID')
      return name === 'interface' ? root.need('interfaceLanguage').store(value) : store.write(name, value)
    }),
  ]
  // The page writes its last settings while it closes: these two channels outlive all others.
  root.atShutdown('preferences', 1, () => {
    for (const end of registrations) end()
  })
}

const RECOVER = 'project.recover-previous.v1'

function contributeProject(root: Root): void {
  const dialogs = createStudioFileDialogs({
    dialogs: root.shell.dialogs,
    getWindow: () => root.find('operatorWindow'),
    // Projects of sets lie in the studio's own folder until they are saved elsewhere: nobody looks for a show there.
    lastLocation: () =>
      root
        .need('recentProjects')
        .snapshot()
        .find(({ location }) => !location.startsWith(join(root.shell.application.folder('userData'), sep)))?.location,
    translate: root.texts.text,
    runDialog: root.need('desktopInteraction').run,
  })
  root.provide('fileDialogs', dialogs)

  async function choose(paths: readonly string[]): Promise<readonly MaterialSelection[]> {
    const selections = await resolveMaterialFileSelections(paths)
    for (const follow of root.contributions('chosenMaterials')) follow(selections)
    return selections
  }

  const { handle } = root.need('projectCommandHandler')
  const requests: Readonly<Record<string, (...args: never[]) => unknown>> = {
    [CHANNEL.command]: (command: { readonly type: string; readonly payload?: { readonly location?: unknown } } | null) =>
      handle(command).catch(async (error: unknown) => {
        const location = command?.payload?.location
        const hasCopy = typeof location === 'string' && (await hasPreviousCopy(location))
        throw explainProjectFailure(command?.type ?? '', error, { hasCopy })
      }),
    async [CHANNEL.previousCopy](location: string) {
      const missing = codedError('ENOENT', 'ENOENT')
      if (!(await hasPreviousCopy(location))) throw explainProjectFailure(RECOVER, missing, { hasCopy: false })
    },
    [CHANNEL.openDialog]: dialogs.openProject,
    [CHANNEL.saveDialog]: dialogs.saveProject,
    [CHANNEL.materialDialog]: async () => choose(await dialogs.openMaterials()),
    [CHANNEL.materialResolve]: choose,
  }
  for (const [channel, run] of Object.entries(requests)) root.contribute('shellRequests', 1, { channel, run })
  root.contribute('shellEvents', 1, { channel: CHANNEL.projectEvent, source: root.need('projectService') })
  root.contribute('shellEvents', 2, { channel: CHANNEL.recentProjects, source: root.need('recentProjects') })
  root.contribute('initialState', 4, () => ({
    channel: CHANNEL.recentProjects,
    payload: root.need('recentProjects').snapshot(),
  }))
}

/**
 * The news of one material leave the project behind, which the page gets by itself: with thousands of materials, each
 * telling the whole project, it would be busy for minutes.
 */
function withoutProject(news: unknown): unknown {
  if (typeof news !== 'object' || news === null || !('material' in news && 'project' in news)) return news
  const { project: _project, ...rest } = news
  return rest
}

function installShellChannels(root: Root): void {
  contributeProject(root)
  const channels = root.need('operatorChannels')
  const imports = createImportsUnderWay(root.need('projectCoordinator').sessionToken)
  const registrations = [
    root.need('operatorWindow').page.on('render-process-gone', imports.leave),
    ...root
      .contributions('shellRequests')
      .map(({ channel, run }) =>
        channels.handleCommand(channel, async (...args) =>
          withoutProject(await imports.answer(args[0], async () => run(...args))),
        ),
      ),
    ...root.contributions('shellEvents').map(({ channel, source }) =>
      channels.forward(channel, {
        subscribe: (listener) => source.subscribe((event) => listener(withoutProject(event))),
      }),
    ),
  ]
  root.atShutdown('subscriptions', 9, () => {
    for (const end of registrations) end()
  })
}

function installLifecycleChannels(root: Root): void {
  const channels = root.need('operatorChannels')
  const lifecycle = root.need('lifecycle')
  const service = root.need('projectService')
  const coordinator = root.need('projectCoordinator')
  const unsavedWork = root.need('unsavedWork')

  function tellState(): void {
    for (const state of root.contributions('initialState')) {
      const { channel, payload } = state()
      channels.send(channel, payload)
    }
  }

  /** The operator's work of the last run, or a new project. */
  async function beginProject(): Promise<void> {
    let failure: unknown
    const isResumed = await unsavedWork.resume().catch((error: unknown) => {
      console.error('[LYR2 UNSAVED WORK]', error)
      failure = error
      return false
    })
    if (!isResumed) await service.create({ title: 'Новый проект' })
    if (failure) service.warn(errorCode(failure) ?? 'UNSAVED_WORK_LOST', errorMessage(failure))
  }

  async function welcomePage(): Promise<{ readonly ready: true }> {
    tellState()
    if (!coordinator.snapshot()) await beginProject()
    return { ready: true }
  }

  /** A page that came back after its process ended missed what the one before it was told. */
  function welcomeAgain() {
    tellState()
    const project = coordinator.snapshot()
    const location = service.getCurrentLocation()
    const sessionGeneration = coordinator.sessionToken()
    if (project) channels.send(CHANNEL.projectEvent, { type: 'project-shell.activated.v1', project, location, sessionGeneration })
    for (const { channel, list } of root.contributions('missedEvents')) for (const event of list()) channels.send(channel, event)
    for (const follow of root.contributions('pageReturns')) follow()
    return { ready: true, isBack: true }
  }

  // One welcome for all times: a page that loads anew must not create a second project.
  let welcomed: ReturnType<typeof welcomePage> | undefined
  const registrations = [
    channels.handle('lyr2:lifecycle:renderer-ready', 'RENDERER_READY_SENDER_DENIED', () => {
      if (lifecycle.closing) throw new Error('APPLICATION_CLOSING')
      lifecycle.pageReady = true
      if (welcomed) return welcomed.then(welcomeAgain)
      welcomed = welcomePage()
      return welcomed
    }),
    channels.handle('lyr2:lifecycle:has-unsaved-changes', 'CLOSE_STATUS_SENDER_DENIED', service.hasUnsavedChanges),
    channels.handle('lyr2:lifecycle:unfinished-work', 'UNFINISHED_WORK_SENDER_DENIED', unsavedWork.unfinished),
    channels.on('lyr2:lifecycle:keep-unfinished', (kept) =>
      unsavedWork.keepUnfinished(toText(ownField(kept, 'part')), ownField(kept, 'value') ?? null),
    ),
  ]
  root.atShutdown('subscriptions', 8, () => {
    for (const end of registrations) end()
  })
}

export const projectShellSection: MainSection = {
  name: 'project shell',
  steps: {
    67: installPreferenceChannels,
    72: (root) => root.provide('desktopInteraction', createSerialQueue()),
    73(root) {
      installShellChannels(root)
      installLifecycleChannels(root)
    },
  },
}
