import { codedError } from '#contracts/core/coded-error.ts'
import { isFilledText } from '#contracts/core/shape.ts'
import { BINDING_CANCELLED, type BindingQueue, type StillCurrent } from './binding-queue.ts'
import type { AudioGraphRuntime } from './graph/audio-graph-runtime.ts'
import { createStreamSource, type StreamSource } from './graph/stream-source.ts'
import type { GraphSources, SoundSettings } from './graph-sources.ts'

/** Where a capture stands that is a layer of a composition. */
export interface CaptureLayer {
  readonly key: string
  readonly ownerMaterialId: string
  readonly gainDb?: number
}

export interface CaptureBindingsOptions {
  readonly runtime: Pick<AudioGraphRuntime, 'bindAudioNode' | 'unbindMediaElement' | 'getProcessingContext'>
  readonly sources: GraphSources
  readonly queue: BindingQueue
  readonly isDisposed: () => boolean
  /** The node that already feeds the sound of such a stream, when it comes from a device of its own. */
  readonly nodeOf?: (stream: MediaStream) => AudioNode | null
}

/** The sound of one capture in the mixer. */
export interface CaptureSound {
  readonly sourceId: string
  stream: MediaStream
  readonly materialId: string
  readonly epoch: number
  readonly node: AudioNode
  /** What the node is the end of, where the browser brings the sound. */
  readonly own: StreamSource | undefined
  readonly ownerMaterialId?: string | undefined
}

export interface StagedCapture {
  readonly materialId: string
  readonly surface: string
  readonly key: string
  readonly layer: CaptureLayer | undefined
  readonly epoch: number
  sound?: CaptureSound
}

const keyOf = (surface: string, layer?: CaptureLayer) => (layer ? JSON.stringify([surface, layer.key]) : surface)
const isSceneSurface = (surface: string) => surface === 'program' || surface === 'stream-program'
const cancelled = () => codedError(BINDING_CANCELLED, 'Подготовка аудиовхода отменена.')

/** Brings the sound of live captures into the mixer: ready before the take, heard with it. */
export function createCaptureBindings({ runtime, sources, queue, isDisposed, nodeOf = () => null }: CaptureBindingsOptions) {
  const sounds = new Map<string, CaptureSound>()
  const staged = new Map<string, StagedCapture>()
  /** What is on air, by key. */
  const active = new Map<string, string>()
  /** What a scene brings may have been prepared before the operator moved the fader or muted it last. */
  const loudness = new Map<string, SoundSettings>()
  let epoch = 0

  const activeSound = (key: string) => sounds.get(active.get(key) ?? '')
  const isActive = (sourceId: string) => [...active.values()].includes(sourceId)
  const isStaged = (sourceId: string) => [...staged.values()].some(({ sound }) => sound?.sourceId === sourceId)

  const setLevel = (sourceId: string, materialId: string, settings: SoundSettings) =>
    sources.setLevel(sourceId, { ...settings, ...loudness.get(materialId) })

  /** Of a sound that is on air. */
  async function setLoudness({ sourceId, materialId }: CaptureSound, settings: SoundSettings): Promise<void> {
    await setLevel(sourceId, materialId, settings)
    await sources.setMuted(sourceId, { ...settings, ...loudness.get(materialId) }['muted'] === true)
  }

  async function connect(
    sourceId: string,
    capture: { readonly materialId: string; readonly stream: MediaStream; readonly settings: SoundSettings },
    place: { readonly surface: string; readonly layer?: CaptureLayer | undefined; readonly epoch: number },
    isCurrent: StillCurrent,
  ): Promise<CaptureSound | undefined> {
    const { materialId, stream, settings } = capture
    const { surface, layer } = place
    const { name } = settings
    const isPhysical = surface.startsWith('physical-audio:')
    await sources.attach(sourceId, {
      sourceKind: 'capture',
      bus: layer ? 'material' : 'capture',
      ...(isPhysical && {
        materialId,
        routeKey: `material:${materialId}:physical`,
        name: (isFilledText(name) ? name : 'Захват — отдельный выход').slice(0, 256),
      }),
    })
    let own: StreamSource | undefined
    try {
      await sources.setRoutes(sourceId, surface, settings, layer?.gainDb)
      await setLevel(sourceId, materialId, settings)
      await sources.setMuted(sourceId, true)
      if (!isCurrent()) {
        await sources.detach(sourceId)
        return undefined
      }
      const node = nodeOf(stream) ?? (own = createStreamSource(runtime.getProcessingContext(), stream)).node
      runtime.bindAudioNode(sourceId, node)
      const sound = { sourceId, stream, materialId, epoch: place.epoch, node, own, ownerMaterialId: layer?.ownerMaterialId }
      sounds.set(sourceId, sound)
      return sound
    } catch (error) {
      own?.close()
      await sources.detach(sourceId)
      throw error
    }
  }

  async function detach(sourceId: string): Promise<void> {
    const sound = sounds.get(sourceId)
    if (!sound) return
    sounds.delete(sourceId)
    for (const [key, id] of active) if (id === sourceId) active.delete(key)
    for (const [token, entry] of staged) if (entry.sound === sound) staged.delete(token)
    runtime.unbindMediaElement(sourceId, { node: sound.node })
    sound.own?.close()
    await sources.detach(sourceId)
  }

  async function detachAll(
    materialId: string | null,
    surface: string | null,
    { except, keepStaged = false, upTo = Infinity }: { except?: string; keepStaged?: boolean; upTo?: number } = {},
  ): Promise<void> {
    for (const sound of [...sounds.values()]) {
      const { sourceId } = sound
      if (sound.epoch > upTo || sourceId === except || (materialId !== null && sound.materialId !== materialId)) continue
      if (surface !== null && (sound.ownerMaterialId !== undefined || sources.role(sourceId)?.surface !== surface)) continue
      if (keepStaged && isStaged(sourceId) && !isActive(sourceId)) continue
      await detach(sourceId)
    }
  }

  async function stage(token: string, entry: StagedCapture, stream: MediaStream, settings: SoundSettings): Promise<void> {
    const { materialId, surface, key, layer } = entry
    const isCurrent = () => !isDisposed() && staged.get(token) === entry && epoch === entry.epoch
    const onAir = activeSound(key)
    const isSame = onAir?.stream === stream && onAir.materialId === materialId && onAir.epoch === entry.epoch
    const sourceId = `capture:${surface}:${materialId}:${token}`
    // The sound on air goes on unchanged when the same capture is taken again.
    const sound = isSame
      ? onAir
      : await connect(sourceId, { materialId, stream, settings }, { surface, layer, epoch: entry.epoch }, isCurrent)
    if (sound && isCurrent()) {
      entry.sound = sound
      return
    }
    if (sound && !isActive(sound.sourceId)) await detach(sound.sourceId)
    throw cancelled()
  }

  return {
    sounds: sounds as ReadonlyMap<string, CaptureSound>,
    staged: staged as ReadonlyMap<string, StagedCapture>,
    active,
    detach,
    async prepareCaptureStream(
      materialId: string,
      stream: MediaStream,
      settings: SoundSettings,
      options: { readonly surface?: string; readonly token: string; readonly compositionLayer?: CaptureLayer },
    ): Promise<{ readonly audioReady: true; readonly audioSourceToken: string }> {
      const { surface = 'program', token, compositionLayer: layer } = options
      if (!token || !isSceneSurface(surface)) throw new Error('CAPTURE_AUDIO_PREPARATION_INVALID')
      const entry: StagedCapture = { materialId, surface, key: keyOf(surface, layer), layer, epoch }
      staged.set(token, entry)
      try {
        await queue.run(`capture-stage:${token}`, () => stage(token, entry, stream, settings))
      } catch (error) {
        if (staged.get(token) === entry) staged.delete(token)
        throw error
      }
      if (!entry.sound) throw cancelled()
      return { audioReady: true, audioSourceToken: token }
    },
    async releasePreparedCapture(token: string): Promise<void> {
      const entry = staged.get(token)
      if (!entry) return
      staged.delete(token)
      await queue.run(`capture-stage-release:${token}`, async () => {
        await queue.settled(`capture-stage:${token}`)
        const sourceId = entry.sound?.sourceId
        if (sourceId !== undefined && active.get(entry.key) !== sourceId && !isStaged(sourceId)) await detach(sourceId)
      })
    },
    /** For a surface whose sound no take switches. */
    async bindCaptureStream(
      materialId: string,
      stream: MediaStream,
      settings: SoundSettings,
      { surface = 'program', audioSourceToken }: { readonly surface?: string; readonly audioSourceToken?: string } = {},
    ): Promise<void> {
      await queue.run(`capture:${surface}`, async (isCurrent) => {
        const entry = audioSourceToken ? staged.get(audioSourceToken) : undefined
        const isWrong = !entry || entry.layer || entry.materialId !== materialId || entry.surface !== surface
        if (audioSourceToken && (isWrong || entry.sound?.stream !== stream)) throw new Error('CAPTURE_PREPARED_AUDIO_MISSING')
        const known = entry?.sound ?? activeSound(surface)
        const isSame = known?.stream === stream && known.materialId === materialId && known.epoch === epoch
        const base = surface === 'program' ? `capture:${materialId}` : `capture:${surface}:${materialId}`
        const sourceId = epoch > 0 ? `${base}:epoch:${epoch}` : base
        const sound = isSame ? known : await connect(sourceId, { materialId, stream, settings }, { surface, epoch }, isCurrent)
        if (!sound || !isCurrent()) return
        await sources.setRoutes(sound.sourceId, surface, settings)
        await setLoudness(sound, settings)
        if (!isCurrent()) {
          if (active.get(surface) !== sound.sourceId) await detach(sound.sourceId)
          return
        }
        const before = active.get(surface)
        active.set(surface, sound.sourceId)
        if (before !== undefined && before !== sound.sourceId) await detach(before)
        await detachAll(null, surface, { except: sound.sourceId, keepStaged: true })
      })
    },
    async releaseCapture(
      materialId: string | null,
      { surface = 'program', all = false }: { readonly surface?: string; readonly all?: boolean } = {},
    ): Promise<void> {
      if (!all) {
        await queue.run(`capture:${surface}`, () => detachAll(materialId, surface, { keepStaged: true }))
        return
      }
      const upTo = epoch++
      for (const [token, entry] of staged) if (entry.epoch <= upTo) staged.delete(token)
      const keys = queue.supersede((key) => key.startsWith('capture:') || key.startsWith('capture-stage:'))
      await queue.run('capture:all', async () => {
        await queue.settled(...keys.filter((key) => key !== 'capture:all'))
        await detachAll(materialId, null, { upTo })
      })
    },
    setLoudness,
    /** The sound of a capture was opened anew: wherever it is heard, it goes on. */
    followCaptureStream(materialId: string, stream: MediaStream): void {
      for (const sound of sounds.values()) {
        if (sound.materialId !== materialId || !sound.own) continue
        sound.own.follow(stream)
        sound.stream = stream
      }
    },
    /** Wherever the capture is heard, and from now on. */
    async followLoudness(materialId: string, { volume, muted }: SoundSettings): Promise<void> {
      // Each step of a fader comes by here, too, and must not let a sound be heard again that a take has just silenced.
      const isSwitched = loudness.get(materialId)?.['muted'] !== muted
      loudness.set(materialId, { volume, muted })
      const own = [...sounds.values()].filter((sound) => sound.materialId === materialId)
      await Promise.all(
        own.map(async ({ sourceId }) => {
          await setLevel(sourceId, materialId, {})
          if (isSwitched && isActive(sourceId)) await sources.setMuted(sourceId, muted === true)
        }),
      )
    },
    readCompositionCaptureSource(token: string, surface: string): string | null {
      const entry = staged.get(token)
      const sourceId = entry?.sound?.sourceId
      const isHeard = entry?.layer && entry.surface === surface && active.get(entry.key) === sourceId
      return isHeard ? (sourceId ?? null) : null
    },
    dispose: (): Promise<void> => detachAll(null, null),
  }
}

export type CaptureBindings = ReturnType<typeof createCaptureBindings>
