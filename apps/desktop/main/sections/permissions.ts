import type { MainSection, Root } from '../root.ts'

const DENIED = 'PERMISSION_SENDER_DENIED'

/** Where the system keeps no list of permissions there is nothing to show and nothing to ask for. */
function installChannels(root: Root): void {
  const channels = root.need('operatorChannels')
  const registrations = ['lyr2:permissions:status', 'lyr2:permissions:request'].map((channel) =>
    channels.handle(channel, DENIED, () => null),
  )
  root.atShutdown('subscriptions', 2, () => {
    for (const end of registrations) end()
  })
}

export const permissionsSection: MainSection = { name: 'permissions', steps: { 70: installChannels } }
