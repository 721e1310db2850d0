import { openPageLink } from '#platform/page/page-link.ts'
import { bridgeMembers } from './bridge-members.ts'
import { privateChannels } from './private-channels.ts'

const link = openPageLink()
const own = privateChannels(link, '--lyr2-pdf=', 'PDF_CHANNEL_MISSING')
const { notice, subscription } = bridgeMembers(link)

const bridge = Object.freeze({
  complete: notice(own('done')),
  subscribe: subscription(own('job')),
})

declare global {
  interface Window {
    readonly lyrPdf: typeof bridge
  }
}

Object.defineProperty(window, 'lyrPdf', { value: bridge, enumerable: true })
