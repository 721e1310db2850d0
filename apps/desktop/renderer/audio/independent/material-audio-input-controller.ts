import { AUDIO_COMMAND_TYPES as TYPES } from '#contracts/audio/audio-command.ts'
import { materialAudioRoutes } from '#contracts/audio/material-audio-routes.ts'
import { isFilledText, ownField } from '#contracts/core/shape.ts'
import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import type { SceneEvent } from '#contracts/scene/scene-event.ts'
import type { AudioGraphCoordinator } from '#application/audio/audio-graph-coordinator.ts'
import { createSerialQueue } from '#application/core/serial-queue.ts'
import type { PhysicalAudioNotice } from '#application/output/physical-audio-notices.ts'
import { audioCommandSender } from '../audio-command-sender.ts'
import type { StudioBridge } from '../../../preload/studio-bridge.ts'
import type { AudioGraphRuntime } from '../graph/audio-graph-runtime.ts'
import type { GraphSources } from '../graph-sources.ts'

export interface MaterialAudioInputOptions {
  readonly graph: Pick<AudioGraphCoordinator, 'handle' | 'snapshot' | 'subscribe'>
  readonly sources: Pick<GraphSources, 'attach' | 'detach' | 'setRole' | 'mode'>
  readonly runtime: Pick<AudioGraphRuntime, 'forkSource' | 'getSourceToken' | 'followSounds' | 'unbindMediaElement'>
  readonly bridge: Pick<StudioBridge, 'projectEvents' | 'sceneEvents' | 'output'>
  readonly onError: (error: unknown) => void
}

const PREFIX = 'material-input:'
const UNHEARD_ROUTES = { monitor: false, conference: false }

/** Gives a material the sound of an input that the operator chose for it, heard while the material is on air. */
export function createMaterialAudioInputController({ graph, sources, runtime, bridge, onError }: MaterialAudioInputOptions) {
  /** How each linked source stands, by its key; nothing where it has to be made right. */
  const linked = new Map<string, { readonly origin: string; readonly token: number; readonly look: string } | null>()
  /** What further outputs show, by their ids as in "physical-1:1". */
  const outputs = new Map<string, string>()
  const work = createSerialQueue()
  let materials: readonly Material[] = []
  let onProgram: string | null = null
  let isWaiting = false
  let disposed = false

  const send = audioCommandSender(graph)

  async function drop(key: string): Promise<void> {
    if (!linked.has(key)) return
    runtime.unbindMediaElement(key)
    linked.delete(key)
    await sources.detach(key)
  }

  async function link({ id, name, settings }: Material, heard: ReturnType<typeof graph.snapshot>['sources']): Promise<void> {
    const key = `${PREFIX}${id}`
    const [origin, source] =
      Object.entries(heard).find(
        ([sourceId, { routeKey = sourceId }]) => !sourceId.startsWith(PREFIX) && routeKey === settings['audioInputSourceId'],
      ) ?? []
    if (origin === undefined || !source) return drop(key)
    const isIndependent = settings['audioInputIndependent'] === true
    const isActive = isIndependent || id === onProgram || [...outputs.values()].includes(id)
    // What comes with a material is not streamed with a program that lacks it.
    const surface = isIndependent || outputs.get(`${sources.mode()}:1`) === id ? 'shared' : 'program'
    const routes = materialAudioRoutes({ ...UNHEARD_ROUTES, ...(settings['audioRoutes'] as object | undefined) })
    const token = runtime.getSourceToken(origin)
    // An input is in the mixer before its sound is.
    if (token === 0) return
    const look = JSON.stringify([isActive, surface, routes])
    const before = linked.get(key)
    if (before?.origin === origin && before.token === token && before.look === look) return
    if (before === undefined) {
      const about = { sourceKind: 'linked-input', bus: source.bus, name: `${name.slice(0, 240)} — аудиовход`, routeKey: key }
      await sources.attach(key, about)
      linked.set(key, null)
      await send(TYPES.mute, key, { muted: true })
    }
    if (before?.origin !== origin || before.token !== token) runtime.forkSource(origin, key)
    await sources.setRole(key, { surface, routes })
    await send(TYPES.mute, key, { muted: !isActive })
    linked.set(key, { origin, token, look })
  }

  async function reconcile(): Promise<void> {
    isWaiting = false
    const { sources: heard } = graph.snapshot()
    const wanted = materials.filter(({ settings }) => isFilledText(settings['audioInputSourceId']))
    for (const material of wanted) await link(material, heard)
    const keys = new Set(wanted.map(({ id }) => `${PREFIX}${id}`))
    for (const key of [...linked.keys()]) if (!keys.has(key)) await drop(key)
  }

  /** Its own commands change the mixer as well: with nothing to link there is nothing to look at. */
  function reconcileSoon(): void {
    const isIdle = linked.size === 0 && !materials.some(({ settings }) => isFilledText(settings['audioInputSourceId']))
    if (isWaiting || disposed || isIdle) return
    isWaiting = true
    work.run(reconcile).catch(onError)
  }

  const unsubscribe = [
    bridge.projectEvents.subscribe(({ project }: { readonly project?: ProjectDocument }) => {
      if (!project) return
      materials = project.workspace.materials
      reconcileSoon()
    }),
    bridge.sceneEvents.subscribe((event: SceneEvent) => {
      const programMaterialId = ownField(ownField(event, 'scene'), 'programMaterialId')
      if (programMaterialId === undefined) return
      onProgram = programMaterialId as string | null
      reconcileSoon()
    }),
    bridge.output.subscribeAudio(({ id, material }: PhysicalAudioNotice) => {
      if (material) outputs.set(id, material.id)
      else outputs.delete(id)
      reconcileSoon()
    }),
    graph.subscribe(reconcileSoon),
    runtime.followSounds(reconcileSoon),
  ]

  return Object.freeze({
    async dispose(): Promise<void> {
      disposed = true
      for (const end of unsubscribe) end()
      await work.whenIdle()
      for (const key of [...linked.keys()]) await drop(key)
    },
  })
}
