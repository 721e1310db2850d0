import { createOutputMediaClock } from '#adapters/media/output-media-clock.ts'
import { createPeerVideoProfile } from '#application/media/peer-video-profile.ts'
import { loadOutputClock } from '#native/output-clock/index.ts'
import { loadVideoEncoder } from '#native/video-encoder/index.ts'
import { createMediaSourceFactory, type MediaSourceFactory } from '../../adapters/encoder/media-source-factory.ts'
import type { MainSection } from '../root.ts'

declare module '../root.ts' {
  interface Services {
    /** Makes the encoded picture and sound of an output. Throws while there is no picture to encode. */
    mediaSourceFactory: MediaSourceFactory
  }
}

export const encodersSection: MainSection = {
  name: 'encoders',
  steps: {
    46(root) {
      const { shell } = root
      const { nativeFrames } = shell.capabilities
      const clock = createOutputMediaClock(nativeFrames ? { loadOutputClock } : {})
      const peerVideoProfile = createPeerVideoProfile({
        recording() {
          const { state, configuration } = root.find('recordOutput')?.snapshot() ?? {}
          return state === undefined ? undefined : { state, profile: configuration?.profile }
        },
        stream: () => root.find('streamOutput')?.snapshot(),
        savedRecording: async () => (await root.find('recordSettings')?.read())?.profile,
        savedStream: root.need('streamSettings').publicState,
      })
      const factory = createMediaSourceFactory({
        getComposition: () => root.find('streamProgram'),
        getRenderer: () => root.find('operatorWindow')?.page,
        peerVideoProfile,
        createWindow: shell.createWindow,
        channels: shell.channels,
        createMessageChannel: shell.createMessageChannel,
        clock,
        trace: process.env['LYR_TRACE_ENCODER'] === '1',
        ...(nativeFrames && { sampleClock: clock, createVideoEncoder: loadVideoEncoder().createVideoEncoder }),
      })
      root.provide('mediaSourceFactory', factory)
    },
  },
}
