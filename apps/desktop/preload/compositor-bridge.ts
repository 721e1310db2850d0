import { openPageLink } from '#platform/page/page-link.ts'
import { bridgeMembers } from './bridge-members.ts'
import { privateChannels } from './private-channels.ts'
import { installSharedFrameReceiver } from './shared-frame-receiver.ts'

const link = openPageLink()
const own = privateChannels(link, '--lyr2-composition-channel=', 'COMPOSITION_CHANNEL_MISSING')
const { notice, signal, subscription } = bridgeMembers(link)

const bridge = Object.freeze({
  subscribe: subscription(own('command')),
  complete: notice(own('complete')),
  ready: signal(own('ready')),
  sourceRequired: notice(own('source-required')),
  reportError: notice(own('error')),
})

declare global {
  interface Window {
    readonly lyrComposition: typeof bridge
  }
}

installSharedFrameReceiver(link)
Object.defineProperty(window, 'lyrComposition', { value: bridge, enumerable: true })
