import { openPageLink } from '#platform/page/page-link.ts'
import { bridgeMembers } from './bridge-members.ts'
import { privateChannels } from './private-channels.ts'
import { installRelays } from './relay.ts'
import { installSharedFrameReceiver } from './shared-frame-receiver.ts'

const link = openPageLink()
const own = privateChannels(link, '--lyr2-video-encoder=', 'VIDEO_ENCODER_CHANNEL_MISSING')
const { notice, signal } = bridgeMembers(link)

const bridge = Object.freeze({
  ready: signal(own('ready')),
  workerReady: signal(own('worker-ready')),
  workerStopped: signal(own('worker-stopped')),
  failed: notice(own('failed')),
  subscribeStop: (listener: () => void) => void link.on(own('stop'), () => listener()),
})

declare global {
  interface Window {
    readonly lyrVideoEncoder: typeof bridge
  }
}

installSharedFrameReceiver(link)
installRelays(link, [{ channel: own('start'), type: 'lyr2-video-encoder-start', ports: 'all' }])
Object.defineProperty(window, 'lyrVideoEncoder', { value: bridge, enumerable: true })
