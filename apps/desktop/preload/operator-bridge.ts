import { DECK_LINK_CHANNELS } from '#contracts/capture/deck-link.ts'
import { pathFromFile, watchDroppedFiles } from '#platform/page/dropped-files.ts'
import { openVideoTracks, type VideoTracks } from '#platform/frames/video-tracks.ts'
import { openPageLink } from '#platform/page/page-link.ts'
import { followPageOutputs, type PageOutputs } from '#platform/sound/page-outputs.ts'
import { openPageSound, type PageSound } from '#platform/sound/page-sound.ts'
import { installRelays } from './relay.ts'
import { installSharedFrameReceiver } from './shared-frame-receiver.ts'
import { type StudioBridge, createStudioBridge } from './studio-bridge.ts'

declare global {
  interface Window {
    readonly lyrStudio2: StudioBridge
    /** Ways for sound that no busy thread can hold up. */
    readonly lyrSound: { readonly open: () => Promise<PageSound> } & PageOutputs
    /** Videos on their way between this page and the program. Absent where no picture travels natively. */
    readonly lyrVideos?: VideoTracks
  }
}

const link = openPageLink()
installSharedFrameReceiver(link)
installRelays(link, [
  { channel: DECK_LINK_CHANNELS.port, type: 'lyr2-decklink-port', fields: ['token'], ports: 'first' },
  { channel: 'lyr2:capture:frame-source', type: 'lyr2-capture-frame-source', ports: 'all' },
  { channel: 'lyr2:stream:audio-abort', type: 'lyr2-audio-source-abort', ports: 'none' },
  { channel: 'lyr2:native-source:error', type: 'lyr2-native-source-error', ports: 'none' },
  { channel: 'lyr2:process-audio:state', type: 'lyr2-process-audio-state', ports: 'all' },
  { channel: 'lyr2:process-audio:songs', type: 'lyr2-song-port', ports: 'first' },
  { channel: 'lyr2:hardware-audio:port', type: 'lyr2-hardware-audio-port', ports: 'all' },
  { channel: 'lyr2:hardware-audio:error', type: 'lyr2-hardware-audio-error', ports: 'none' },
  { channel: 'lyr2:output:frame-port', type: 'lyr2-output-frame-port', fields: [], ports: 'first' },
  {
    channel: 'lyr2:stream:audio-port',
    type: 'lyr2-audio-encoder-port',
    fields: ['destination', 'sourceId', 'preparationTimeoutMs', 'clock'],
    ports: 'first',
  },
])
watchDroppedFiles()
let sound: Promise<PageSound> | undefined
Object.defineProperty(window, 'lyrSound', {
  value: Object.freeze({ open: () => (sound ??= openPageSound(link)), ...followPageOutputs(link) }),
})
if (link.environment.capabilities.nativeFrames) Object.defineProperty(window, 'lyrVideos', { value: openVideoTracks(link) })
const post = (message: unknown) => window.postMessage(message, '*')
Object.defineProperty(window, 'lyrStudio2', { value: createStudioBridge({ link, pathFromFile, post }), enumerable: true })
