import { createAudioEncoderController } from '../encoder/audio-encoder-controller.ts'
import type { EncodedMixes } from '../encoder/output-pcm-tap.ts'
import type { PageSection } from '../page-root.ts'

declare module '../page-root.ts' {
  interface PageServices {
    /** The mixer, as those see it who send its sound out of the studio. */
    encodedMixes: EncodedMixes
  }
}

export const encoderSection: PageSection = {
  name: 'encoder',
  steps: {
    63(root) {
      const mixes = root.find('encodedMixes')
      if (!mixes) return
      const controller = createAudioEncoderController({
        window: root.window,
        mixes,
        createWorker: () =>
          new Worker(new URL('./audio-encode-worker.js', import.meta.url), { type: 'module', name: 'output sound' }),
        onError: root.bridge.audioSources.reportFailure,
      })
      root.atShutdown('encoder', 1, controller.dispose)
    },
  },
}
