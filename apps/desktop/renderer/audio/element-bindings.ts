import type { MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { BindingQueue, StillCurrent } from './binding-queue.ts'
import type { AudioGraphRuntime } from './graph/audio-graph-runtime.ts'
import type { GraphSources, SoundSettings } from './graph-sources.ts'

export interface ElementBindingsOptions {
  readonly runtime: Pick<AudioGraphRuntime, 'bindMediaElement' | 'unbindMediaElement'>
  readonly sources: GraphSources
  readonly queue: BindingQueue
}

export interface ProgramVideoSound {
  readonly surface: string
  readonly materialId: string
  readonly element: HTMLMediaElement
  readonly settings: SoundSettings
  readonly hasAudio: boolean
}

export interface AudioMaterialBinding {
  readonly surface: MaterialSurface
  readonly materialId: string
  readonly name?: string | undefined
  readonly element: HTMLMediaElement
  readonly settings: SoundSettings
  readonly sourceId?: string | undefined
  /** Ready, but not yet what the surface plays. */
  readonly staged?: boolean
}

export type AudioMaterialRelease = Pick<AudioMaterialBinding, 'surface' | 'materialId' | 'element' | 'sourceId'>

const LONGEST_NAME = 256
const videoSource = (materialId: string) => `video:${materialId}`

/** Brings the sound of the page's own players into the mixer. */
export function createElementBindings({ runtime, sources, queue }: ElementBindingsOptions) {
  const bound = new Map<string, HTMLMediaElement>()

  function silence(sourceId: string): void {
    const element = bound.get(sourceId)
    if (!element) return
    element.pause()
    element.muted = true
  }

  async function forget(sourceId: string): Promise<void> {
    const element = bound.get(sourceId)
    bound.delete(sourceId)
    if (element) runtime.unbindMediaElement(sourceId, { element })
    await sources.detach(sourceId)
  }

  /** Of all films only one is heard. */
  async function forgetOtherVideos(sourceId: string): Promise<void> {
    for (const id of [...bound.keys()]) {
      if (id === sourceId || !id.startsWith('video:')) continue
      silence(id)
      await forget(id)
    }
  }

  function bind(sourceId: string, element: HTMLMediaElement): void {
    runtime.bindMediaElement(sourceId, element)
    bound.set(sourceId, element)
  }

  async function isSuperseded(sourceId: string, isCurrent: StillCurrent): Promise<boolean> {
    if (isCurrent()) return false
    if (!bound.has(sourceId)) await forget(sourceId)
    return true
  }

  async function bindVideo({ materialId, element, settings }: ProgramVideoSound, isCurrent: StillCurrent): Promise<void> {
    const sourceId = videoSource(materialId)
    if (bound.get(sourceId) !== element) silence(sourceId)
    await sources.attach(sourceId, { materialId, sourceKind: 'video', bus: 'material' })
    await sources.setRoutes(sourceId, 'program', settings)
    await sources.setLevel(sourceId, settings)
    await sources.setMuted(sourceId, settings['muted'] === true || settings['pingPong'] === true)
    if (await isSuperseded(sourceId, isCurrent)) return
    await forgetOtherVideos(sourceId)
    if (isCurrent()) bind(sourceId, element)
  }

  const materialSource = ({ surface, materialId, element, sourceId }: AudioMaterialRelease) =>
    sourceId ?? element.dataset['audioSourceId'] ?? `audio:${surface}:${materialId}`

  async function bindMaterial(binding: AudioMaterialBinding, sourceId: string, isCurrent: StillCurrent): Promise<void> {
    const { surface, materialId, name, element, settings } = binding
    const bus = surface.endsWith('preview') ? 'preview' : 'material'
    // Each take brings the song with another player; what is chosen for it stays.
    const about = { routeKey: `audio:${surface}:${materialId}`, ...(name && { name: name.slice(0, LONGEST_NAME) }) }
    await sources.attach(sourceId, { materialId, sourceKind: 'audio-material', bus, ...about })
    const gainDb = settings['compositionGainDb']
    await sources.setRoutes(sourceId, surface, settings, typeof gainDb === 'number' ? gainDb : undefined)
    await sources.setLevel(sourceId, settings)
    await sources.setMuted(sourceId, settings['muted'] === true)
    if (!(await isSuperseded(sourceId, isCurrent))) bind(sourceId, element)
  }

  return {
    bindProgramVideo(sound: ProgramVideoSound): void {
      if (sound.surface !== 'program' || !sound.hasAudio || !sound.materialId || !sound.element) return
      queue.run('video', (isCurrent) => bindVideo(sound, isCurrent)).catch(() => undefined)
    },
    releaseProgramVideo({ materialId, element }: Pick<ProgramVideoSound, 'materialId' | 'element'>): void {
      const sourceId = videoSource(materialId)
      queue
        .run('video', async () => {
          if (bound.get(sourceId) === element) await forget(sourceId)
        })
        .catch(() => undefined)
    },
    async bindAudioMaterial(binding: AudioMaterialBinding): Promise<void> {
      const { surface, materialId, element } = binding
      if (!surface || !materialId || !element) return
      const sourceId = materialSource(binding)
      element.dataset['audioSourceId'] = sourceId
      const key = binding.staged ? `audio:${surface}:${sourceId}` : `audio:${surface}`
      await queue.run(key, (isCurrent) => bindMaterial(binding, sourceId, isCurrent))
    },
    releaseAudioMaterial(release: AudioMaterialRelease): void {
      const { surface, element } = release
      if (!surface) return
      const sourceId = materialSource(release)
      const before = queue.settled(`audio:${surface}`, `audio:${surface}:${sourceId}`)
      queue
        .run(`audio-release:${sourceId}`, async () => {
          await before
          if (bound.get(sourceId) === element) await forget(sourceId)
        })
        .catch(() => undefined)
    },
    async removeMaterial(materialId: string, kind: 'video' | 'audio'): Promise<void> {
      const isOwn = (id: string) => (kind === 'video' ? id === videoSource(materialId) : id.endsWith(`:${materialId}`))
      for (const id of [...bound.keys()].filter(isOwn)) {
        silence(id)
        await forget(id)
      }
    },
    /** The material behind a source that a player feeds. */
    materialOf: (sourceId: string): string | undefined => bound.get(sourceId)?.dataset['materialId'],
    dispose(): void {
      for (const [sourceId, element] of bound) {
        silence(sourceId)
        runtime.unbindMediaElement(sourceId, { element })
      }
      bound.clear()
    },
  }
}

export type ElementBindings = ReturnType<typeof createElementBindings>
