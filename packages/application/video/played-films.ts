import type { VideoFiles } from '#ports/video/video-files.ts'

/** Any path is a film of ten seconds with sound, and plays forth and back. */
export const playedFilms: VideoFiles = {
  probe: (location) => playedFilms.prepare(location),
  prepare: async (location) => ({
    location,
    version: 'first',
    codedWidth: 1920,
    codedHeight: 1080,
    width: 1920,
    height: 1080,
    rotation: 0,
    frameCount: 250,
    clockStart: 0,
    firstPicture: 0,
    soundEnd: null,
    frameRate: '25/1',
    duration: 10,
    hasAudio: true,
  }),
  preparePlayback: async (location) => location,
  async preparePingPong(_, { start, end }) {
    const frames = Math.round((end - start) * 25)
    return {
      location: '/there-and-back.mp4',
      frameRate: { numerator: 25, denominator: 1 },
      forwardFrameCount: frames,
      cycleFrameCount: 2 * frames - 2,
      duration: (2 * frames - 2) / 25,
      sourceStart: start,
      sourceEnd: end,
      sourceLast: end - 1 / 25,
      release() {},
    }
  },
  hasPingPong: async () => true,
  relocate: async () => {},
  cancelPending: async () => {},
  dispose: async () => {},
}
