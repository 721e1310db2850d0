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
  readonly element: HTMLMediaElement
  readonly settings: SoundSettings
  readonly sourceId?: string | undefined
  /** Ready, but not yet what the surface plays. */
  readonly staged?: boolean
  readonly retainPrevious?: boolean
}

export type AudioMaterialRelease = Pick<AudioMaterialBinding, 'surface' | 'materialId' | 'element' | 'sourceId'>

const videoSource = (materialId: string) => `video:${materialId}`

/** Brings the sound of the page's own players into the mixer. */
export function createElementBindings({ runtime, sources, queue }: ElementBindingsOptions) {
  const bound = new Map<string, HTMLMediaElement>()
  const staged = new Set<string>()

  function silence(sourceId: string): void {
    const element = bound.get(sourceId)
    if (!element) return
    element.pause()
    element.muted = true
  }

  async function forget(sourceId: string): Promise<void> {
    const element = bound.get(sourceId)
    bound.delete(sourceId)
    staged.delete(sourceId)
    if (element) runtime.unbindMediaElement(sourceId, { element })
    await sources.detach(sourceId)
  }

  /** Of all sources of that kind only one is heard. */
  async function forgetOthers(sourceId: string, matches: (id: string) => boolean): Promise<void> {
    for (const id of [...bound.keys()]) {
      if (id === sourceId || !matches(id)) continue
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
    await forgetOthers(sourceId, (id) => id.startsWith('video:'))
    if (isCurrent()) bind(sourceId, element)
  }

  const materialSource = ({ surface, materialId, element, sourceId }: AudioMaterialRelease) =>
    sourceId ?? element.dataset['audioSourceId'] ?? `audio:${surface}:${materialId}`

  async function bindMaterial(binding: AudioMaterialBinding, sourceId: string, isCurrent: StillCurrent): Promise<void> {
    const { surface, materialId, element, settings, staged: isStaged = false, retainPrevious = false } = binding
    if (isStaged) staged.add(sourceId)
    else staged.delete(sourceId)
    if (!isStaged && !retainPrevious) await forgetOthers(sourceId, (id) => id.startsWith(`audio:${surface}:`) && !staged.has(id))
    const bus = surface.endsWith('preview') ? 'preview' : 'material'
    await sources.attach(sourceId, { materialId, sourceKind: 'audio-material', bus })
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
