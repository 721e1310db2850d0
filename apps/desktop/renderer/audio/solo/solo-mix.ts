import type { CompositionAudioPart } from '#domain/audio/composition-audio-parts.ts'
import { hasFileSound } from '#domain/audio/composition-audio-parts.ts'
import { materialAudioRange } from '#domain/audio/material-audio-range.ts'
import type { Material } from '#contracts/project/project-document.ts'
import type { SoloSound } from '../../capture/capture-sound.ts'
import type { AudioGraphRuntime } from '../graph/audio-graph-runtime.ts'
import { closeSoundElement, createSoundElement, knownDuration } from '../sound-element.ts'

/** The sound of something live, and how to let go of it. */
export type LiveSound = SoloSound | { readonly node: AudioNode; readonly release: () => unknown }

export type ObserveLiveAudio = (
  material: Material,
  options: { readonly signal: AbortSignal; readonly onUnavailable: () => void },
) => Promise<LiveSound>

export interface SoloMixOptions {
  readonly document: Document
  readonly runtime: Pick<AudioGraphRuntime, 'createMaterialMonitor'>
  readonly parts: readonly CompositionAudioPart[]
  readonly load: (element: HTMLMediaElement, materialId: string, signal: AbortSignal) => Promise<void>
  readonly observeLiveAudio: ObserveLiveAudio
  /** Nothing is left to be heard. */
  readonly onEnd: () => void
  readonly signal: AbortSignal
}

/** Everything that belongs to one solo, on a listening monitor of its own. It ends with its signal. */
export async function openSoloMix(options: SoloMixOptions) {
  const { document, runtime, parts, load, observeLiveAudio, onEnd, signal } = options
  const monitor = runtime.createMaterialMonitor()
  const players: HTMLMediaElement[] = []
  let left = parts.length

  /** Ends a part once, whatever it ends by. */
  function ending(): AbortController {
    const part = new AbortController()
    part.signal.addEventListener('abort', () => {
      left--
      if (left === 0 && !signal.aborted) onEnd()
    })
    signal.addEventListener('abort', () => part.abort(), { signal: part.signal })
    return part
  }

  async function openFile({ material, level, loop }: CompositionAudioPart): Promise<void> {
    const element = createSoundElement(document)
    const part = ending()
    part.signal.addEventListener('abort', () => closeSoundElement(element))
    await load(element, material.id, signal)
    const { start, end } = materialAudioRange(material, knownDuration(element))
    const input = monitor.addElement(element, level)
    part.signal.addEventListener('abort', () => input.dispose())
    input.setPlaybackEnd(loop ? null : end)
    element.loop = loop && start === 0 && end >= element.duration
    if (start > 0) element.currentTime = start

    function turn(): void {
      if (!loop) {
        part.abort()
        return
      }
      element.currentTime = start
      element.play().catch(() => part.abort())
    }
    const heard = { signal: part.signal }
    element.addEventListener('timeupdate', () => element.currentTime >= end && turn(), heard)
    element.addEventListener('ended', turn, heard)
    element.addEventListener('error', () => part.abort(), heard)
    players.push(element)
  }

  async function openLive({ material, level }: CompositionAudioPart): Promise<void> {
    const part = ending()
    const sound = await observeLiveAudio(material, { signal, onUnavailable: () => part.abort() })
    const letGo = async () => {
      try {
        await sound.release()
      } catch (error) {
        console.error('[LYR2 SOLO SOURCE RELEASE]', error)
      }
    }
    if (part.signal.aborted) {
      await letGo()
      return
    }
    const input = 'node' in sound ? monitor.addAudioNode(sound.node, level) : monitor.addStream(sound.stream, level)
    part.signal.addEventListener('abort', () => {
      input.dispose()
      void letGo()
    })
  }

  signal.addEventListener('abort', monitor.dispose)
  await Promise.all(parts.map((part) => (hasFileSound(part.material) ? openFile(part) : openLive(part))))
  signal.throwIfAborted()
  return {
    readMeter: monitor.read,
    async play(deviceId: string): Promise<void> {
      await monitor.selectOutput(deviceId)
      signal.throwIfAborted()
      await Promise.all(players.filter((element) => element.hasAttribute('src')).map((element) => element.play()))
    },
  }
}

export type SoloMix = Awaited<ReturnType<typeof openSoloMix>>
