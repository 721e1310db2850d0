import { readFile } from 'node:fs/promises'
import { createStudioUpdateController } from '#adapters/update/studio-update-controller.ts'
import { createSupportTransport } from '#adapters/update/support-transport.ts'
import { embeddedUpdatePublicKey } from '#adapters/update/update-manifest.ts'
import {
  createCommercialServicesFacade,
  type CommercialServicesFacade,
} from '#application/commercial/commercial-services-facade.ts'
import { createUpdateService, normalizeError } from '#application/commercial/update-service.ts'
import { PROJECT_SHELL_CHANNELS as CHANNEL } from '#contracts/channels/project-shell-channels.ts'
import type { MainSection, Root } from '../root.ts'

declare module '../root.ts' {
  interface Services {
    /** Updates and support. */
    commercial: CommercialServicesFacade
  }
}

/** Where updates and support are found is the publisher's choice. */
const ADDRESSES = {
  feed: process.env['LYR_UPDATE_FEED'],
  key: process.env['LYR_UPDATE_KEY'],
  support: process.env['LYR_SUPPORT_ADDRESS'],
  account: process.env['LYR_ACCOUNT_ADDRESS'],
}

function buildCommercial(root: Root): void {
  const { application, desktop } = root.shell
  const { feed, key, support, account } = ADDRESSES
  const controller = createStudioUpdateController({
    version: application.version,
    packaged: application.packaged,
    userData: application.folder('userData'),
    openPath: desktop.openPath,
    feedUrl: feed,
    readPublicKey: () => (key ? readFile(key, 'utf8') : embeddedUpdatePublicKey(application.folder('application'))),
  })
  const sendTicket = createSupportTransport(support)
  const facade = createCommercialServicesFacade({
    updateService: createUpdateService(controller, application.version),
    supportService: {
      createTicket: (ticket) =>
        sendTicket(ticket).catch((error: unknown) => {
          throw normalizeError(error, 'SUPPORT_REQUEST_FAILED')
        }),
    },
    openAccount: account ? () => desktop.openExternal(account) : undefined,
    appVersion: application.version,
  })
  root.provide('commercial', facade)
}

function installChannels(root: Root): void {
  const facade = root.need('commercial')
  const channels = root.need('operatorChannels')
  const ends = [
    channels.handle(CHANNEL.commercialCommand, 'COMMERCIAL_SENDER_DENIED', facade.handle),
    channels.forward(CHANNEL.commercialEvent, facade),
  ]
  root.atShutdown('subscriptions', 10, () => {
    for (const end of ends) end()
    facade.dispose()
  })
}

export const commercialSection: MainSection = { name: 'commercial', steps: { 7: buildCommercial, 70: installChannels } }
