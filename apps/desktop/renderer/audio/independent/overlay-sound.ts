import type { LoopPcmSource } from '#contracts/audio/loop-pcm.ts'
import { overlayFilePath } from '#contracts/overlay/overlay-file-path.ts'
import type { OverlayLayer } from '#contracts/overlay/overlay-state.ts'
import type { AudioGraphRuntime } from '../graph/audio-graph-runtime.ts'
import type { SeamlessRepeatOptions } from '../loops/seamless-repeat.ts'
import { createFileSound } from './file-sound.ts'
import { createIndependentFile } from './independent-file.ts'
import { createIndependentSource, type IndependentSourceOptions } from './independent-source.ts'
import { createOrders } from './orders.ts'

export interface OverlaySoundOptions extends IndependentSourceOptions {
  readonly document: Document
  readonly runtime: AudioGraphRuntime
  readonly openLoop: (source: LoopPcmSource) => SeamlessRepeatOptions['openLoop']
  readonly report: (error: unknown) => void
}

/** Plays the sound of the clip in an overlay slot while it is seen: over the studio's program, and heard wherever that is. */
export function createOverlaySound(options: OverlaySoundOptions, slot: number) {
  const { document, runtime, openLoop, report } = options
  const source = createIndependentSource(options, `overlay:${slot}`, 'program')
  const file = createIndependentFile({ document, runtime, source, report })
  const orders = createOrders(report)

  const hush = () => void file.loaded()?.sound.pause().catch(report)

  async function play(layer: OverlayLayer, isCurrent: () => boolean): Promise<void> {
    const path = overlayFilePath(layer)
    const { duration, visible } = layer
    const open = () => createFileSound(document, path, runtime, { openLoop: openLoop({ location: path, duration }), duration })
    await file.load(layer, path, open)
    if (!isCurrent()) return
    await source.route(layer)
    await (visible ? file.play(layer, isCurrent) : file.rest())
  }

  return {
    follow(layer: OverlayLayer | null): void {
      const isHeard = layer?.kind === 'video' && layer.hasAudio
      if (!isHeard || !layer.visible) hush()
      orders.give((isCurrent) => (isHeard ? play(layer, isCurrent) : file.remove()))
    },
    async dispose(): Promise<void> {
      hush()
      await orders.end()
      await file.remove()
    },
  }
}
