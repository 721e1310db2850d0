import { createProjectPathResolver } from '#adapters/project/project-path-resolver.ts'
import { createPlayedDecks } from '#application/presentation/played-decks.ts'
import type { UnsavedWork } from '#application/project/project-application-service.ts'
import { createRecentProjectsService } from '#application/project/recent-projects.ts'
import { createPlayedCompositor } from '#application/scene/played-studio.ts'
import { createPlayedDecoders } from '#application/video/played-decoders.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import { createOperatorChannels } from '../adapters/lifecycle/operator-channels.ts'
import { takeAtOnce } from '../adapters/compositor/take-at-once.ts'
import type { PageCompositor } from '../adapters/compositor/page-compositor.ts'
import type { DirectionProgram } from '../adapters/program-compositor/direction-program.ts'
import { build, planOf, type Section } from '../composition/composition.ts'
import { ROOT_STEPS, SHUTDOWN_STEPS, type RootStep } from '../main/plan.ts'
import { createRoot, type MainSection, type Root } from '../main/root.ts'
import { audioMaterialsSection } from '../main/sections/audio-materials.ts'
import { documentsSection } from '../main/sections/documents.ts'
import { imagesSection } from '../main/sections/images.ts'
import { materialSettingsSection } from '../main/sections/material-settings.ts'
import { outputsSection } from '../main/sections/outputs.ts'
import { overlaysSection } from '../main/sections/overlays.ts'
import { presentationsSection } from '../main/sections/presentations.ts'
import { programSection } from '../main/sections/program.ts'
import { projectShellSection } from '../main/sections/project-shell.ts'
import { projectSection } from '../main/sections/project.ts'
import { scenesSection } from '../main/sections/scenes.ts'
import { streamSceneSection } from '../main/sections/stream-scene.ts'
import { videosSection } from '../main/sections/videos.ts'
import { createStudioBridge } from '../preload/studio-bridge.ts'
import { createPlayedFiles } from './played-files.ts'
import { createPlayedShell } from './played-shell.ts'
import { playSoundProcess } from './played-sound.ts'

/** Some steps of a section. */
export const only = <Root, Step extends number>(
  { name, steps }: Section<Root, Step>,
  ...numbers: readonly NoInfer<Step>[]
): Section<Root, Step> => ({ name, steps: Object.fromEntries(numbers.map((number) => [number, steps[number]])) as typeof steps })

/** As the main process puts them together. What is left out reaches for disks, screens and processes. */
const SECTIONS: readonly MainSection[] = [
  only(projectSection, 9, 11, 13, 14),
  projectShellSection,
  scenesSection,
  outputsSection,
  only(programSection, 57),
  materialSettingsSection,
  only(overlaysSection, 43, 61),
  only(videosSection, 31, 32),
  only(audioMaterialsSection, 34),
  only(imagesSection, 18, 19),
  only(documentsSection, 21),
  presentationsSection,
  only(streamSceneSection, 44, 59),
]

/** Every answer of a program comes after a while. */
function slowly<Program extends object>(program: Program, lag: () => Promise<unknown>): Program {
  const slow = Object.entries(program).map(([name, answer]: [string, (...given: unknown[]) => unknown]) => [
    name,
    name.startsWith('is') ? answer : (...given: unknown[]) => lag().then(() => answer(...given)),
  ])
  return Object.fromEntries(slow) as Program
}

/** One picture that a hall, an encoder or the operator sees. */
function createScreen(lag: () => Promise<unknown>) {
  let isFailing = false
  const played = createPlayedCompositor(async () => {
    await lag()
    if (!isFailing) return
    isFailing = false
    throw codedError('STAGE_FAILED', 'The picture did not come.')
  })
  const { compositor } = played
  const nobody = () => () => {}
  const program: Partial<DirectionProgram & PageCompositor> = {
    ...compositor,
    lost: new Promise(() => {}),
    commit: (prepared, take) => takeAtOnce(compositor, prepared, take),
    setFrameRate: () => 30,
    resumeConsumers() {},
    attach: nobody,
    attachNative: nobody,
    prewarmOverlays: async () => true,
    setCover: async () => {},
  }
  return {
    ...played,
    program: program as DirectionProgram & PageCompositor,
    failNext: (isWanted = true) => void (isFailing = isWanted),
  }
}

/** What the studio's own files hold, from one start to the next. */
export interface PlayedDisk {
  readonly projects: Map<string, ProjectDocument>
  unsavedWork: UnsavedWork | null
}

export interface PlayedDeskOptions {
  /** How long a file, a picture or a program takes to answer. */
  readonly lag?: () => Promise<unknown>
  /** Milliseconds that a word is on its way between the studio and its page. */
  readonly delay?: () => number
  /** More of the main process. */
  readonly sections?: readonly MainSection[]
  readonly disk?: PlayedDisk
}

/**
 * The studio's main process with all its services, over files, decoders and screens that are played. `bridge` is what the
 * operator's page has of it.
 */
export async function createPlayedDesk({
  lag = async () => {},
  delay = () => 0,
  sections = [],
  disk = { projects: new Map(), unsavedWork: null },
}: PlayedDeskOptions = {}) {
  const decoders = createPlayedDecoders({ getOn: true })
  const { shell, operatorWindow, link } = createPlayedShell(delay, () => playSoundProcess(decoders.all))
  const files = createPlayedFiles(lag)
  const decks = createPlayedDecks()
  const screens = new Map<string, ReturnType<typeof createScreen>>()

  function openScreen(name: string) {
    const screen = createScreen(lag)
    screens.set(name, screen)
    return screen.program
  }

  /** What the services reach the machine by. */
  const machine: Readonly<Partial<Record<RootStep, (root: Root) => unknown>>> = {
    4: (root) => root.provide('preferences', { read: async () => null, write: async () => {} } as never),
    8: (root) =>
      root.provide('projectRepository', {
        read: async (location: string) => structuredClone(disk.projects.get(location)),
        async writeAtomic(location: string, document: ProjectDocument) {
          await lag()
          disk.projects.set(location, structuredClone(document))
          return { location, bytes: 0, revision: document.revision }
        },
        recoverPrevious: async () => ({}),
      } as never),
    10(root) {
      const fileReferenceIndex = {
        resolve: (_id: string, _print: unknown, lastKnownPath: string | null) => lastKnownPath ?? undefined,
      }
      root.provide('projectPathResolver', createProjectPathResolver({ fileReferenceIndex, exists: async () => true }))
    },
    12(root) {
      const repository = { load: async () => [], save: async () => {} }
      root.provide('recentProjects', createRecentProjectsService({ repository, now: root.now }))
      const keep = async (work: UnsavedWork | null) => {
        await lag()
        disk.unsavedWork = structuredClone(work)
      }
      root.provide('unsavedWorkFile', {
        load: async () => structuredClone(disk.unsavedWork),
        save: keep,
        remove: () => keep(null),
      })
    },
    16(root) {
      root.provide('videoSource', files.films as never)
      root.provide('mediaFiles', {
        assertReadable: files.reach,
        async locateAudio(location) {
          await files.reach(location)
          return location
        },
      })
    },
    17(root) {
      root.provide('imageSource', files.pictures)
      root.provide('imageFolderSource', files.folders)
    },
    20: (root) => root.provide('pdfDocuments', files.pdfs as never),
    24: (root) => root.provide('presentationController', slowly(decks.controller, lag)),
    27(root) {
      root.provide('decoderFrames', decoders.frames)
      root.provide('videoWorkers', decoders.pool())
    },
    52: (root) =>
      root.provide('nativeCapture', {
        async prepare() {
          await lag()
          return { width: 1920, height: 1080 }
        },
        stop: async () => {},
      } as never),
    56(root) {
      root.provide('directionCompositors', { has: () => true, get: (id) => screens.get(id)?.program ?? openScreen(id) })
      root.provide('createProgram', ({ name }) => openScreen(name))
      root.provide('createPageCompositor', ({ consumerId }) => openScreen(consumerId))
    },
    63(root) {
      root.provide('operatorWindow', operatorWindow)
      const lifecycle = root.provide('lifecycle', { pageReady: false, closing: false })
      const getWindow = () => operatorWindow
      const channels = createOperatorChannels({ channels: shell.channels, getWindow, isClosing: () => lifecycle.closing })
      root.provide('operatorChannels', channels)
    },
  }

  const root = createRoot(shell)
  await build(root, planOf(ROOT_STEPS, [{ name: 'played machine', steps: machine }, ...SECTIONS, ...sections]))

  return {
    root,
    link,
    bridge: createStudioBridge({ link, pathFromFile: ({ name }) => name, post() {} }),
    files,
    decoders,
    decks,
    screens,
    /** Everything ends in its order, as when the operator closes the studio. */
    async close(): Promise<void> {
      root.need('lifecycle').closing = true
      for (const [step] of SHUTDOWN_STEPS) await root.runShutdown(step)
    },
  }
}

export type PlayedDesk = Awaited<ReturnType<typeof createPlayedDesk>>
