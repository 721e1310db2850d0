import { openPageLink } from '#platform/page/page-link.ts'
import { bridgeMembers } from './bridge-members.ts'
import { installRelays } from './relay.ts'
import { installSharedFrameReceiver } from './shared-frame-receiver.ts'

const link = openPageLink()
const { notice, subscription } = bridgeMembers(link)

const bridge = Object.freeze({
  finalCompositionEnabled: link.pageArguments.includes('--lyr2-final-composition'),
  nativePresentation: Object.freeze({
    enabled: link.pageArguments.includes('--lyr2-native-output'),
    layout: notice('lyr2:output:native-layout'),
    subscribe: subscription('lyr2:output:native-ready'),
  }),
  presentation: subscription('lyr2:output:presentation'),
  overlays: subscription('lyr2:output:overlays'),
  cover: subscription('lyr2:output:cover'),
  transform: subscription('lyr2:output:transform'),
  presented: (revision: unknown) => link.send('lyr2:output:presented', Number(revision) || 0),
})

declare global {
  interface Window {
    readonly lyrOutput: typeof bridge
  }
}

installSharedFrameReceiver(link)
installRelays(link, [{ channel: 'lyr2:output:frame-port', type: 'lyr2-output-frame-port', fields: [], ports: 'first' }])
Object.defineProperty(window, 'lyrOutput', { value: bridge, enumerable: true })
