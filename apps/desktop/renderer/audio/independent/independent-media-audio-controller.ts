import type { LoopPcmSource } from '#contracts/audio/loop-pcm.ts'
import { errorMessage } from '#contracts/core/coded-error.ts'
import type { AudioMaterialEvent } from '#contracts/material/audio-material-event.ts'
import { OVERLAY_SLOT_COUNT } from '#contracts/overlay/overlay-definition.ts'
import type { OverlayEvent } from '#contracts/overlay/overlay-event.ts'
import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import type { VideoEvent } from '#contracts/video/video-event.ts'
import type { PhysicalAudioNotice } from '#application/output/physical-audio-notices.ts'
import type { StudioBridge } from '../../../preload/studio-bridge.ts'
import { reportRuntimeError } from '../../toolkit/runtime-error.ts'
import type { AudioGraphRuntime } from '../graph/audio-graph-runtime.ts'
import { openFileLoop } from '../loops/open-file-loop.ts'
import { createFurtherOutputSound, type FurtherOutputSound } from './further-output-sound.ts'
import { createIndependentMaterial, type IndependentMaterial } from './independent-material.ts'
import type { IndependentSourceOptions } from './independent-source.ts'
import { createOverlaySound } from './overlay-sound.ts'

export interface IndependentMediaAudioOptions extends IndependentSourceOptions {
  readonly document: Document
  readonly window: Window
  readonly runtime: AudioGraphRuntime
  readonly bridge: Pick<
    StudioBridge,
    'overlayEvents' | 'output' | 'videoEvents' | 'audioMaterialEvents' | 'projectEvents' | 'processAudio'
  >
}

/**
 * Plays what is heard apart from Preview and Program: clips of overlays, the programs of further outputs, and materials whose
 * sound the operator lets run by itself.
 */
export function createIndependentMediaAudioController(options: IndependentMediaAudioOptions) {
  const { document, window, graph, sources, runtime, bridge } = options
  const { prepareMaterialFile, physicalFileLoop, independent } = bridge.processAudio
  const materials = new Map<string, IndependentMaterial>()
  const outputs = new Map<string, FurtherOutputSound>()
  /** Those that sound by themselves: the main process plays them. */
  const captures = new Set<string>()
  let overlayRevision = -1
  let disposed = false

  function report(error: unknown): void {
    if (disposed) return
    reportRuntimeError(document, {
      source: 'audio',
      code: 'INDEPENDENT_AUDIO_FAILED',
      message: 'Не удалось подготовить независимый звук.',
      details: { message: errorMessage(error) },
    })
  }

  const openLoop = (source: LoopPcmSource) => (signal: AbortSignal, onError: (error: unknown) => void) =>
    openFileLoop({ context: runtime.getProcessingContext(), window, request: physicalFileLoop, source, signal, onError })
  const prepareFile = prepareMaterialFile<string>
  const shared = { document, graph, sources, runtime, openLoop, prepareFile, report }
  const overlays = Array.from({ length: OVERLAY_SLOT_COUNT }, (_, index) => createOverlaySound(shared, index + 1))

  function followOverlays({ state }: OverlayEvent): void {
    if (state.revision < overlayRevision) return
    overlayRevision = state.revision
    for (const [index, layer] of state.slots.entries()) overlays[index]?.follow(layer)
  }

  function followOutput(notice: PhysicalAudioNotice): void {
    const output = outputs.get(notice.id) ?? createFurtherOutputSound(shared, notice.id)
    outputs.set(notice.id, output)
    output.follow(notice)
  }

  function followVideo(event: VideoEvent): void {
    if (event.type === 'video.position.changed.v1') outputs.get(`${event.surface}:1`)?.keepInStep(event)
    if (event.type === 'video.settings.changed.v1') materials.get(event.material.id)?.followMute(event.material)
  }

  function followSong(event: AudioMaterialEvent): void {
    if (event.type === 'audio-material.settings.changed.v1') materials.get(event.material.id)?.followMute(event.material)
  }

  function followProject({ type, project }: { readonly type: string; readonly project?: ProjectDocument }): void {
    if (!project) return
    const present = new Set(project.workspace.materials.map(({ id }) => id))
    for (const id of captures) if (type === 'project-shell.activated.v1' || !present.has(id)) captures.delete(id)
    for (const [id, material] of materials) if (!present.has(id)) material.remove()
  }

  async function toggleCapture(id: string): Promise<void> {
    const enabled = !captures.has(id)
    await independent({ materialId: id, enabled })
    if (enabled) captures.add(id)
    else captures.delete(id)
  }

  async function toggle(material: Material): Promise<void> {
    const { id, kind } = material
    if (kind === 'capture') return toggleCapture(id)
    if (kind !== 'video' && kind !== 'audio') return
    const known = materials.get(id) ?? createIndependentMaterial(shared, id)
    materials.set(id, known)
    await known.toggle(material)
  }

  const unsubscribe = [
    bridge.overlayEvents.subscribe(followOverlays),
    bridge.output.subscribeAudio(followOutput),
    bridge.videoEvents.subscribe(followVideo),
    bridge.audioMaterialEvents.subscribe(followSong),
    bridge.projectEvents.subscribe(followProject),
  ]

  return Object.freeze({
    /** Lets a material sound by itself, or ends it. */
    async toggleMaterial(material: Material): Promise<void> {
      const toggled = toggle(material)
      toggled.catch(report)
      await toggled
    },
    isEnabled: (materialId: string): boolean => captures.has(materialId) || materials.get(materialId)?.isOn() === true,
    async dispose(): Promise<void> {
      disposed = true
      for (const end of unsubscribe) end()
      await Promise.all([...overlays, ...outputs.values(), ...materials.values()].map((sound) => sound.dispose()))
    },
  })
}

export type IndependentMediaAudioController = ReturnType<typeof createIndependentMediaAudioController>
