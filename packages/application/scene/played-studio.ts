import type { OverlayLayer } from '#contracts/overlay/overlay-state.ts'
import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import { testMaterial, testProject } from '#contracts/project/test-project.ts'
import type { ProgramCompositor, ProgramRequest, StagedFrameCommit } from '#contracts/scene/program-compositor.ts'
import type { SceneEvent } from '#contracts/scene/scene-event.ts'
import type { SceneActivationPlan } from '#contracts/scene/scene-activation.ts'
import type { SceneSource, SceneSourceRequest } from '#contracts/scene/scene-source.ts'
import { createProjectStateCoordinator } from '../project/project-state-coordinator.ts'
import { createMediaSceneCommit } from './media-scene-commit.ts'
import { createPresentationSurfaceManager } from './presentation-surface-manager.ts'
import { createSceneCommits } from './scene-commits.ts'
import { createSceneCoordinator } from './scene-coordinator.ts'

/** How something outside the scene behaves: it answers after a while, or fails then. */
export interface Behaviour {
  readonly ms: number
  readonly fails?: boolean
  /** A source that answers without a picture. */
  readonly blank?: boolean
}

const PROMPT: Behaviour = { ms: 0 }

async function behave({ ms, fails = false }: Behaviour, message: string): Promise<void> {
  if (ms > 0) await new Promise((resolve) => setTimeout(resolve, ms))
  if (fails) throw new Error(message)
}

/** Counts what was given out and what came back. */
export function createPlayedLeases() {
  const open = new Set<string>()
  const twice: string[] = []
  let count = 0
  return {
    open,
    twice,
    give(label: string, behaviour = PROMPT) {
      const id = `${label}#${(count += 1)}`
      open.add(id)
      return {
        id,
        async release() {
          if (!open.delete(id)) twice.push(id)
          await behave(behaviour, 'RELEASE_FAILED')
        },
      }
    },
  }
}

/**
 * Shows one picture. Like the real one it stages one frame at a time, gives up what a newer command supersedes, and is ready for
 * the next take when its transition has ended. `lag` is how long it has to draw.
 */
export function createPlayedCompositor(lag: () => Promise<unknown> = async () => {}) {
  const behaviour = { prepare: PROMPT, stage: PROMPT }
  const waiting = new Set<(error: unknown) => void>()
  const stages = new Set<string>()
  let onAir: ProgramRequest | undefined
  let overlays: { readonly layers: readonly OverlayLayer[]; readonly revision: number } = { layers: [], revision: 0 }
  let count = 0
  let previousStage: Promise<void> = Promise.resolve()
  /** Pictures prepared for a command that a newer one has ended since, and what ended it. */
  const outdated = new Map<string, unknown>()
  const prepared = new Map<string, ProgramRequest>()

  async function preemptible(work: Promise<void>): Promise<void> {
    const cancelled = new Promise<never>((_resolve, reject) => {
      waiting.add(reject)
      void work.finally(() => waiting.delete(reject)).catch(() => {})
    })
    await Promise.race([work, cancelled])
  }

  const compositor: ProgramCompositor = {
    start: async () => true,
    async prepare(request) {
      const { materialId } = request
      await preemptible(lag().then(() => behave(behaviour.prepare, 'PREPARE_FAILED')))
      const token = `${materialId ?? 'black'}@${(count += 1)}`
      prepared.set(token, request)
      return { token, materialId }
    },
    cancelPreparation(error) {
      for (const reject of waiting) reject(error)
      for (const token of prepared.keys()) outdated.set(token, error)
    },
    async stageCommit({ token }, { transition } = {}): Promise<StagedFrameCommit> {
      const request = prepared.get(token)
      const before = previousStage
      let end = () => {}
      previousStage = new Promise((resolve) => (end = resolve))
      let isShown = false
      const finish = async () => {
        if (isShown && transition && transition.type !== 'cut') await behave({ ms: transition.durationMs }, '')
        stages.delete(token)
        end()
      }
      try {
        await before
        if (outdated.has(token)) throw outdated.get(token)
        prepared.delete(token)
        await preemptible(lag().then(() => behave(behaviour.stage, 'STAGE_FAILED')))
      } catch (error) {
        end()
        throw error
      }
      stages.add(token)
      return {
        done: previousStage,
        assertReady() {},
        commit<Result>(commitState?: () => Result) {
          const result = commitState?.() as Result
          onAir = request
          isShown = true
          return { token, result }
        },
        finalize: finish,
        rollback: finish,
      }
    },
    discard: async () => {},
    async paintOverlays(layers, { revision }) {
      overlays = { layers, revision }
      return true
    },
    diagnostics: () => ({ overlayRevision: overlays.revision }),
    dispose: async () => {},
  }
  return {
    compositor,
    behaviour,
    onAir: () => onAir?.materialId ?? null,
    picture: () => onAir?.presentation,
    overlays: () => overlays.layers,
    openStages: () => stages.size,
  }
}

export interface PlayedStudioOptions {
  readonly materials?: readonly string[]
  readonly withCompositor?: boolean
}

/** A main direction with everything around it: the project is real, sources, sound and picture are played. */
export function createPlayedStudio({ materials = ['a', 'b', 'c'], withCompositor = true }: PlayedStudioOptions = {}) {
  const project = createProjectStateCoordinator({
    repository: { read: async () => ({}), writeAtomic: async () => ({ location: '', bytes: 0, revision: 0 }) },
    migrate: (document) => document as ProjectDocument,
    now: () => '',
  })
  const document = (ids: readonly string[], scene?: ProjectDocument['workspace']['scene']): ProjectDocument => {
    const project = testProject(ids.map((id): Material => testMaterial(id)))
    if (scene) project.workspace.scene = scene
    return project
  }
  project.activateNew(document(materials))

  const leases = createPlayedLeases()
  const sources = new Map<string, Behaviour>()
  const requests: (SceneSourceRequest & { readonly materialId: string })[] = []
  const sourceResolver = {
    async resolve(materialId: string, request: SceneSourceRequest): Promise<SceneSource> {
      const session = project.sessionToken()
      requests.push({ materialId, ...request })
      const behaviour = sources.get(materialId) ?? PROMPT
      await behave(behaviour, `Источник ${materialId} недоступен.`)
      if (!project.snapshot()?.workspace.materials.some(({ id }) => id === materialId)) throw new Error('Материала нет.')
      const lease = leases.give(`${session}/${materialId}`)
      return { materialId, presentation: { kind: 'image', url: behaviour.blank ? '' : lease.id }, resourceLease: lease }
    },
  }

  const sound = { activate: PROMPT, active: 0 }
  const prepareActivation = (): SceneActivationPlan => ({
    async activate() {
      sound.active += 1
      await behave(sound.activate, 'SOUND_FAILED')
    },
    commit: (commitState) => commitState(),
    rollback: async () => void (sound.active -= 1),
    finalize: async () => void (sound.active -= 1),
  })
  const mediaSceneCommit = createMediaSceneCommit({ prepareActivation })
  const screen = createPlayedCompositor()
  const { previewCommit, programCommit } = createSceneCommits({
    directionId: 'main',
    mediaSceneCommit,
    getCompositor: () => screen.compositor,
    sessionToken: project.sessionToken,
  })
  const scene = createSceneCoordinator({
    sourceResolver,
    previewSurface: createPresentationSurfaceManager(),
    projectCoordinator: project,
    previewCommit,
    programCommit: withCompositor ? programCommit : undefined,
    cancelPreparation: screen.compositor.cancelPreparation,
  })
  const events: SceneEvent[] = []
  scene.subscribe((event) => void events.push(event))

  return { project, document, leases, sources, requests, sourceResolver, sound, mediaSceneCommit, screen, scene, events }
}
