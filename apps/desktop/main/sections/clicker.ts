import { createClickerDeviceOwner, type ClickerDeviceOwner } from '#application/clicker/clicker-device-owner.ts'
import { createClickerRequests } from '#application/clicker/clicker-requests.ts'
import { PROJECT_SHELL_CHANNELS as CHANNEL } from '#contracts/channels/project-shell-channels.ts'
import type { ClickerInput } from '#contracts/clicker/clicker-device.ts'
import type { MainSection, Root } from '../root.ts'

declare module '../root.ts' {
  interface Services {
    clicker: ClickerDeviceOwner
  }
}

const NO_CLICKERS: ClickerInput = {
  devices: () => [],
  permission: async () => 'unsupported',
  start() {
    throw new Error('Захват кликера на этой системе недоступен.')
  },
  stop() {},
}

/** The speaker's clicker turns the pages of what is on the program, whatever window has the focus. */
function buildClicker(root: Root): void {
  const { clicker: input = NO_CLICKERS } = root.shell
  const channels = root.need('operatorChannels')
  const tell = (event: object) => channels.send(CHANNEL.clickerEvent, event)
  const owner = createClickerDeviceOwner({ input, onAction: (direction) => requests.step(direction), onEvent: tell })
  const requests = createClickerRequests({
    owner,
    stepBrowser: (slot, step) => root.find('managedBrowsers')?.tell(slot, { type: 'clicker-step', direction: step }) ?? false,
    stepStudio(direction) {
      const window = root.find('operatorWindow')
      if (!window || window.isDestroyed()) return false
      tell({ direction })
      return true
    },
  })
  root.provide('clicker', owner)
  root.contribute('shellRequests', 11, { channel: CHANNEL.clickerConfigure, run: requests.configure })
  root.contribute('shellRequests', 11, { channel: CHANNEL.clickerContext, run: requests.setContext })
  root.atShutdown('clicker-device', 1, owner.dispose)
}

export const clickerSection: MainSection = { name: 'clicker', steps: { 72: buildClicker } }
