import { createNotices } from '#platform/notices.ts'
import type { PageLink } from '#platform/page/page-link.ts'
import type { Dialogs } from '#platform/shell.ts'
import { build, planOf } from '../composition/composition.ts'
import type { MainSection } from '../main/root.ts'
import { windowSection } from '../main/sections/window.ts'
import { createStudioBridge } from '../preload/studio-bridge.ts'
import { PAGE_STEPS } from '../renderer/page-plan.ts'
import { createPageRoot, type PageSection } from '../renderer/page-root.ts'
import type { MaterialImportFailure } from '../renderer/material/describe-material-import-failure.ts'
import type { ProjectShellActions } from '../renderer/project/project-shell-controller.ts'
import { lifecycleSection } from '../renderer/sections/lifecycle.ts'
import { materialsSection } from '../renderer/sections/materials.ts'
import { projectSection } from '../renderer/sections/project.ts'
import { createPlayedDesk, only, type PlayedDisk } from './played-desk.ts'
import { unseen } from './played-stages.ts'
import type { createPace } from './sequences.ts'

const nothing = () => {}
const never = () => new Promise<never>(nothing)
const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

/** A page as far as it keeps the operator's project. Once its process has ended it says and hears nothing more. */
async function openPage(link: PageLink, onRefused: RunOptions['onRefused']) {
  let isOver = false
  const own: PageLink = {
    ...link,
    invoke: (...asked) => (isOver ? never() : link.invoke(...asked).finally(() => (isOver ? never() : undefined))),
    send: (channel, payload) => isOver || link.send(channel, payload),
    on: (channel, listener) => link.on(channel, (...words) => isOver || listener(...words)),
  }
  const bridge = createStudioBridge({ link: own, pathFromFile: ({ name }) => name, post: nothing })
  for (const asked of [bridge.sceneAudio, bridge.audioPreparation])
    asked.subscribe((request: object) => asked.acknowledge({ ...request, ok: true, ready: true, duration: 10 }))
  let isReady = false
  const resolvePaths = async (paths: readonly string[]) => paths.map((location) => ({ location, kind: 'video' }))
  let actions: ProjectShellActions | undefined
  let drop: (files: readonly { readonly name: string }[]) => unknown = nothing
  const view = {
    render: nothing,
    bindCatalogActions: nothing,
    dispose: nothing,
    bind: (given: ProjectShellActions) => void (actions = given),
    bindMaterialImportAction: () => nothing,
    reportMaterialImportFailure: ({ location = '' }: MaterialImportFailure) => onRefused(location),
    bindMaterialDropAction: (given: typeof drop) => ((drop = given), nothing),
  }
  const played: PageSection = {
    name: 'played page',
    steps: {
      7: (root) => root.provide('interfaceLanguage', { text: (text: string) => text } as never),
      15: (root) => root.provide('projectView', view as never),
      27: (root) => root.provide('audioRuntime', { closeOutputs: nothing } as never),
      48: (root) => root.provide('journal', { push: nothing } as never),
      // Its texts and the rest of it take their time.
      83: () => sleep(200),
    },
  }
  const root = createPageRoot(unseen, {
    ...bridge,
    materialDialogs: { ...bridge.materialDialogs, resolvePaths },
  } as typeof bridge)
  const sections = [played, only(projectSection, 12, 17), only(materialsSection, 70, 71), lifecycleSection]
  build(root, planOf(PAGE_STEPS, sections)).then(
    () => (isReady = true),
    // The studio closes meanwhile.
    nothing,
  )
  return {
    isReady: () => isReady && !isOver,
    project: () => root.need('projectReadModel').snapshot(),
    isAdding: () => root.need('materialsUnderWay').isBusy(),
    press: (button: keyof ProjectShellActions) => actions?.[button as 'save'](),
    drop: (location: string) => drop([{ name: location }]),
    isOver: () => isOver,
    end: () => void (isOver = true),
  }
}

export type PlayedPage = Awaited<ReturnType<typeof openPage>>

export interface RunOptions {
  readonly disk: PlayedDisk
  readonly pace: ReturnType<typeof createPace>
  /** What the operator chooses in the system's dialogs. */
  readonly opened: () => string
  readonly savedAs: () => string
  /** He is told that a file could not be added. */
  readonly onRefused: (location: string) => void
}

/** One run of the studio, from its start until it quits or is killed. */
export async function startRun({ disk, pace, opened, savedAs, onRefused }: RunOptions) {
  /** What happens to the studio, its window and its page. */
  const { on, emit } = createNotices<Record<string, (notice: object) => void>>()
  let isOver = false
  let page: PlayedPage | undefined

  const quit = () => {
    isOver = true
    page?.end()
  }
  const isCrashed = () => page?.isOver() === true
  async function load(): Promise<void> {
    page = await openPage(desk.link, onRefused)
  }
  async function reload(): Promise<void> {
    await sleep(600)
    if (!isOver) await load()
  }
  const desktop: MainSection = {
    name: 'played desktop',
    steps: {
      16(root) {
        const source = root.need('videoSource')
        const { prepare } = source
        // A film takes its time to be read.
        Object.assign(source, { prepare: (...asked: Parameters<typeof prepare>) => sleep(3_000).then(() => prepare(...asked)) })
      },
      48: (root) => root.provide('recordOutput', { snapshot: () => ({ state: 'idle' }) } as never),
      64({ shell, need, provide }) {
        const window = need('operatorWindow')
        Object.assign(shell.application, { on, quit })
        Object.assign(window, { on, isMinimized: () => false, show: nothing, focus: nothing })
        Object.assign(window.page, { on, isCrashed, reload })
        const dialogs: Partial<Dialogs> = {
          open: async () => ({ cancelled: false, paths: [opened()] }),
          save: async () => ({ cancelled: false, path: savedAs() }),
          // A window that does not answer is closed.
          message: async () => 1,
        }
        Object.assign(shell, { dialogs })
        provide('operatorWindowRules', { leaveDisplays: nothing, dispose: nothing } as never)
      },
    },
  }
  const desk = await createPlayedDesk({
    disk,
    delay: pace.delay,
    /** What has been killed writes nothing any more. */
    async lag() {
      await pace.lag()
      if (isOver) await never()
    },
    sections: [desktop, only(windowSection, 74, 75, 76)],
  })
  await load()

  return {
    root: desk.root,
    page: () => page,
    isOver: () => isOver,
    isClosing: () => desk.root.need('lifecycle').closing,
    close: () => emit('close', { preventDefault: nothing }),
    endSession: () => emit('session-ending', { preventDefault: nothing }),
    losePage(): void {
      if (isCrashed()) return
      page?.end()
      emit('render-process-gone', { reason: 'crashed' })
    },
    kill: quit,
  }
}
