import type { Material } from '#contracts/project/project-document.ts'
import { createSerialQueue } from '#application/core/serial-queue.ts'
import { untilAborted } from '#application/core/until-aborted.ts'
import type { AudioGraphRuntime } from '../graph/audio-graph-runtime.ts'
import { createFileSound } from './file-sound.ts'
import { createIndependentFile } from './independent-file.ts'
import { createIndependentSource, type IndependentSourceOptions } from './independent-source.ts'
import { isMuted } from './sounding.ts'

export interface IndependentMaterialOptions extends IndependentSourceOptions {
  readonly document: Document
  readonly runtime: AudioGraphRuntime
  /** Answers where the sound of a material lies. */
  readonly prepareFile: (materialId: string) => Promise<string>
  readonly report: (error: unknown) => void
}

/** Lets a film or a song sound by itself, as long as the operator wants. Its scenes are silent meanwhile. */
export function createIndependentMaterial(options: IndependentMaterialOptions, id: string) {
  const { document, runtime, prepareFile, report } = options
  const source = createIndependentSource(options, `independent:${id}`, 'shared')
  const file = createIndependentFile({ document, runtime, source, report })
  const closing = new AbortController()
  const { signal } = closing
  const queue = createSerialQueue()
  let isOn = false
  /** It was removed meanwhile. */
  let isGone = false

  const inTurn = (job: () => Promise<void>) => queue.run(() => (signal.aborted ? undefined : job()))

  const hearScenes = () => runtime.setMaterialSuppressed(id, false)

  async function begin(material: Material): Promise<void> {
    const path = await untilAborted(prepareFile(id), signal)
    if (isGone) return
    await file.load(material, path, () => createFileSound(document, path, runtime))
    runtime.setMaterialSuppressed(id, true)
    try {
      await source.route(material)
      // After its end nobody would hear it any more, whatever scene it is taken with.
      await file.play(material, () => !isGone && !signal.aborted, hearScenes)
      isOn = true
    } catch (error) {
      hearScenes()
      await file.remove()
      throw error
    }
  }

  /** Whatever has become of its file. */
  async function end(): Promise<void> {
    await file.rest()
    hearScenes()
    isOn = false
  }

  async function remove(): Promise<void> {
    if (isOn) hearScenes()
    isOn = false
    await file.remove()
  }

  return {
    isOn: () => isOn,
    toggle(material: Material): Promise<void | undefined> {
      isGone = false
      return inTurn(() => (isOn ? end() : begin(material)))
    },
    /** Its card mutes it also where it sounds by itself. While its file is still being prepared, it is muted when it begins. */
    followMute(material: Material): void {
      inTurn(async () => {
        if (isOn) await source.mute(isMuted(material))
      }).catch(report)
    },
    remove(): void {
      isGone = true
      inTurn(remove).catch(report)
    },
    async dispose(): Promise<void> {
      closing.abort()
      file.loaded()?.sound.pause().catch(report)
      await queue.whenIdle()
      await remove()
    },
  }
}

export type IndependentMaterial = ReturnType<typeof createIndependentMaterial>
